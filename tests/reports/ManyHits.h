// The list of a large campaign and the hits that its people left within a month, for benchmarks.
#pragma once
#include "shared/Ciphers.h"
#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

// Contents of the two files, ready to be written as they are.
struct TFilesOfCampaign {
  std::string recipients, delivered;
};

inline TFilesOfCampaign MakeFiles(int hits, int people) {
  TFilesOfCampaign files;
  files.recipients = "Email\tEnvoyé\tMD5\t-1\t1\t2\t3\r\n";
  std::vector<std::string> keys;
  for (int i = 0; i < people; ++i) {
    const std::string address = "person" + std::to_string(i) + "@example" + std::to_string(i % 5000) + ".com";
    keys.push_back(lowercaseStringToMd5(address));
    files.recipients += address + "\t1\t" + keys.back() + "\t\t\t\t\r\n";
  }
  // A fixed start gives the same pseudo-random sequence at each run; the shift drops the low bits,
  // which vary least in such a generator.
  uint32_t random = 7;
  const auto next = [&random] { return random = random * 1664525 + 1013904223, random >> 8; };
  for (int i = 0; i < hits; ++i) {
    char stamp[48];
    // Spreads the hits in order over 40000 minutes, not quite 28 days, so the day never leaves
    // November. The product needs 64 bits: two million hits reach 80 billion.
    const int minute = static_cast<int>(int64_t(i) * 40000 / hits);
    std::snprintf(stamp, sizeof stamp, "202411%02d%02d%02d", 1 + minute / 1440, minute / 60 % 24, minute % 60);
    // About two thirds are openings, the rest clicks on links 1 to 3.
    files.delivered += std::string(stamp) + "\t" + keys[next() % keys.size()] + "\t" +
                       (next() % 3 ? "-1" : std::to_string(1 + next() % 3)) + "\r\n";
  }
  return files;
}
