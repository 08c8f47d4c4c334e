// Saving a campaign of 15 files: one after the other, and together as TFileSet does it. Prints the medians.
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

template <class TWork> double MedianMilliseconds(TWork work) {
  std::vector<double> times;
  for (int i = 0; i < 31; ++i) {
    const auto start = std::chrono::steady_clock::now();
    work();
    times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
  }
  std::nth_element(times.begin(), times.begin() + 15, times.end());
  return times[15];
}

int main() {
  const TTemporaryFolder folder;
  const std::string content(20'000, 'x');
  const auto name = [](int i) { return (i % 3 ? "Html/" : "") + std::to_string(i) + ".txt"; };
  ForcePath(folder / "Html");
  const double apart = MedianMilliseconds([&] {
    for (int i = 0; i < 15; ++i) WriteFile(folder / name(i), content);
  });
  const double together = MedianMilliseconds([&] {
    TFileSet set(folder.Path());
    for (int i = 0; i < 15; ++i) set.Put(name(i), content);
    set.Commit();
  });
  std::printf("15 files apart %.1f ms, together %.1f ms: %.2f of it\n", apart, together, together / apart);
}
