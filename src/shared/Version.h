// The program's version: major, minor, release and build.
#pragma once
#include <string>

struct TVersion {
  int Major, Minor, Release, Build;
};
constexpr TVersion ProgramVersion{3, 0, 0, 1};

/// As people read it: "3.0.0".
inline std::string ProductVersion() {
  return std::to_string(ProgramVersion.Major) + "." + std::to_string(ProgramVersion.Minor) + "." +
         std::to_string(ProgramVersion.Release);
}

/// Its four numbers one after the other, as services know it.
inline std::string VersionDigits() {
  return std::to_string(ProgramVersion.Major) + std::to_string(ProgramVersion.Minor) +
         std::to_string(ProgramVersion.Release) + std::to_string(ProgramVersion.Build);
}
