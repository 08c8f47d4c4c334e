// A million addresses put into a hash file, saved and loaded again, beside std::unordered_set<std::string>.
// Run: build/benchmarks/hash_file_benchmark [folder]
#include "engine/hashing/HashFile.h"
#include "support/Seconds.h"
#include <algorithm>
#include <cstdio>
#include <malloc.h>
#include <random>
#include <string>
#include <unistd.h>
#include <unordered_set>
#include <vector>

namespace {

// With five rounds the median is the third fastest time, so a single disturbed round can't shift
// the result.
constexpr int addressCount = 1000000, rounds = 5;

// Takes the times by value because sorting reorders them and the caller goes on appending to its
// own list. Five times give index 5 / 2 = 2, the middle one. An empty list has no such element and
// must not be passed.
double Median(std::vector<double> times) {
  std::sort(times.begin(), times.end());
  return times[times.size() / 2];
}

double MegabytesInUse() {
  // uordblks counts the bytes in use inside malloc's arenas, hblkhd those of blocks mapped on
  // their own. Large arrays are usually mapped, so the first number alone would miss them.
  const auto info = mallinfo2();
  return static_cast<double>(info.uordblks + info.hblkhd) / 1e6;
}

std::vector<std::string> Addresses() {
  const char *domains[] = {"example.org", "mail.example.com", "company.example", "example.net"};
  std::vector<std::string> addresses;
  // LL makes the product 64 bits wide: 999999 * 7919 is about 7.9 billion. 7919 and the modulus
  // have no common factor and i stays below the modulus, so no number comes twice. For i = 12628
  // the product 100001132 leaves 1143.
  for (int i = 0; i < addressCount; ++i)
    addresses.push_back("firstname.surname" + std::to_string(i * 7919LL % 99999989) + "@" + domains[i % 4]);
  return addresses;
}

} // namespace

int main(int argumentCount, char **arguments) {
  // The process number keeps two runs in the same folder from writing to one file.
  const std::string path =
      std::string(argumentCount > 1 ? arguments[1] : "/tmp") + "/hash_file_benchmark." + std::to_string(getpid());
  const std::vector<std::string> addresses = Addresses();
  std::vector<std::string> asked = addresses; // in another order than they came in
  // The generator has its default seed, so each run asks in the same order.
  std::shuffle(asked.begin(), asked.end(), std::minstd_rand());
  std::vector<double> fill, save, load, find, all, setFill, setFind;
  double memory = 0, setMemory = 0;
  size_t found = 0;
  for (int round = 0; round < rounds; ++round) {
    // The base for both memory figures, read before either table of this round exists.
    const double before = MegabytesInUse();
    {
      // The block destroys both tables before the set is filled, so setMemory doesn't include
      // them.
      THashFile table, loaded;
      fill.push_back(Seconds([&] {
        table.SetCapacity(5000);
        for (const std::string &address : addresses) table.InsertStr(address);
      }));
      // Read before the load, while the second table is still empty.
      memory = MegabytesInUse() - before;
      save.push_back(Seconds([&] { table.SaveToFile(path); }));
      load.push_back(Seconds([&] { loaded.LoadFromFile(path); }));
      all.push_back(fill.back() + save.back() + load.back());
      find.push_back(Seconds([&] {
        // Searches the loaded table, so a key lost in saving or loading lowers the sum.
        found += std::count_if(asked.begin(), asked.end(), [&](const std::string &a) { return loaded.Exists(a); });
      }));
    }
    std::unordered_set<std::string> set;
    setFill.push_back(Seconds([&] {
      for (const std::string &address : addresses) set.insert(address);
    }));
    setMemory = MegabytesInUse() - before;
    setFind.push_back(Seconds([&] {
      found += std::count_if(asked.begin(), asked.end(), [&](const std::string &a) { return set.count(a) > 0; });
    }));
  }
  unlink(path.c_str());
  std::printf("%d addresses, medians of %d rounds\n", addressCount, rounds);
  std::printf("fill + save + load  %.3f s  (%.3f + %.3f + %.3f)\n", Median(all), Median(fill), Median(save),
              Median(load));
  std::printf("fill    %.3f s, unordered_set %.3f s: ratio %.2f\n", Median(fill), Median(setFill),
              Median(fill) / Median(setFill));
  std::printf("find    %.3f s, unordered_set %.3f s: ratio %.2f\n", Median(find), Median(setFind),
              Median(find) / Median(setFind));
  std::printf("memory  %.0f MB, unordered_set %.0f MB: ratio %.2f\n", memory, setMemory, memory / setMemory);
  // Both containers must find each address in each round: 2 * 5 * 1000000 = 10000000 hits.
  // Anything else ends the program with 1.
  return found == size_t(2) * rounds * addressCount ? 0 : 1;
}
