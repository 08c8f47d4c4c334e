// The program's version: major, minor, release and build.
#pragma once

struct TVersion {
  int Major, Minor, Release, Build;
};
constexpr TVersion ProgramVersion{3, 0, 0, 1};
