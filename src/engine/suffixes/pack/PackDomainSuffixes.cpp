// Writes the list of domain suffixes as the bytes of a hash file, for the compiler to read.
#include "base/Files.h"
#include "engine/hashing/HashFile.h"
#include <cstdio>
#include <string>

namespace {

/// "2023-02-09" as a packed date: years since 1980, month and day in the upper 16 bits, no time.
uint32_t PackedDate(std::string_view text) {
  int year = 0, month = 0, day = 0;
  if (std::sscanf(std::string(text).c_str(), "%4d-%2d-%2d", &year, &month, &day) != 3) return 0;
  return static_cast<uint32_t>((year - 1980) << 9 | month << 5 | day) << 16;
}

/// Just large enough, and read without regard to letter case.
std::string Pack(std::string_view list) {
  THashFile suffixes(THashFile::LowerKeys);
  while (!list.empty()) {
    const std::string_view line = list.substr(0, list.find('\n'));
    const size_t tab = line.find('\t');
    const uint32_t added = tab == std::string_view::npos ? 0 : PackedDate(line.substr(tab + 1));
    if (added == 0) throw std::runtime_error("not a suffix and its date: " + std::string(line));
    suffixes.Insert(line.substr(0, tab), added);
    list.remove_prefix(std::min(line.size() + 1, list.size()));
  }
  suffixes.Compress();
  std::string image;
  suffixes.SaveToStream(image);
  return image;
}

} // namespace

int main(int argc, char **argv) {
  if (argc != 3) return 2;
  try {
    std::string source = "const unsigned char HashTldData[] = {";
    for (char c : Pack(ReadFile(argv[1]))) source += std::to_string(static_cast<unsigned char>(c)) + ",";
    WriteFile(argv[2], source + "};\n");
    return 0;
  } catch (const std::exception &error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
