// A million blacklisted addresses and a million look-ups. Run by hand: build/benchmarks/lookups_benchmark
#include "base/Files.h"
#include "deliverability/lists/Rowlists.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <cstdio>

int main() {
  constexpr int count = 1'000'000;
  TTemporaryFolder folder;
  std::string text = "Email\r\n";
  std::vector<std::string> asked;
  for (int i = 0; i < count; ++i) {
    const std::string address = "person" + std::to_string(i * 7919LL) + "@example" + std::to_string(i % 5000) + ".com";
    text += address + "\r\n";
    asked.push_back((i % 2 ? " No" : "") + address);
  }
  WriteFile(folder / "Large.dbe", text);
  auto start = std::chrono::steady_clock::now();
  const auto passed = [&start] {
    const auto now = std::chrono::steady_clock::now();
    return std::chrono::duration<double>(now - std::exchange(start, now)).count();
  };
  const TRowlistsAnswer answer = ReadRowlists(folder.Path(), {folder / "Large.dbe"});
  const double load = passed();
  int blocked = 0;
  for (const std::string &address : asked)
    blocked += answer.Lists->IsInBlackList(address) + answer.Lists->IsInBounceList(address) +
               answer.Lists->IsInAbusesList(address);
  std::printf("load %.3f s, look up %.3f s, %d blocked\n", load, passed(), blocked);
}
