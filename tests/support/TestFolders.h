// Where a test finds things. ctest sets both; a test run by hand needs them in its environment.
#pragma once
#include <cstdlib>
#include <stdexcept>
#include <string>

inline std::string TestFolder(const char *variable) {
  const char *value = std::getenv(variable);
  if (!value) throw std::runtime_error(std::string("run this test with ctest, or set ") + variable);
  return value;
}

/// The fixture `name` of the folder data/ beside the test's own CMakeLists.txt.
inline std::string TestData(const std::string &name) { return TestFolder("TEST_DATA") + name; }

/// The folder of the built program, with its assets/ inside.
inline std::string ProgramFolderOfBuild() { return TestFolder("PROGRAM_FOLDER"); }
