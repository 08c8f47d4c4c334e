// A merge of two million hits of half a million people, beside GNU sort putting the same lines in order.
// Run by hand: build/benchmarks/results_benchmark [hits]
#include "base/Files.h"
#include "reports/CampaignResults.h"
#include "reports/ManyHits.h"
#include "reports/ResultsMerge.h"
#include "shared/Ciphers.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <sys/resource.h>
#include <vector>

namespace {

double SecondsSince(std::chrono::steady_clock::time_point start) {
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

} // namespace

int main(int argc, char **argv) {
  const int hits = argc > 1 ? std::atoi(argv[1]) : 2'000'000;
  const TTemporaryFolder folder(MemoryDisk());
  const std::string campaign = folder / "Campaign/", last = campaign + "Tracking/Results.last";
  for (const char *part : {"Html/", "Tracking/", "Recipients/"}) ForcePath(campaign + part);
  {
    const TFilesOfCampaign files = MakeFiles(hits, hits / 4);
    WriteFile(campaign + "Recipients/Recipients.txt", files.recipients);
    std::string columns =
        "#TABDEF\t1\t9\t5\r\nEmail\tStr\t12\t0\t0\t25\t135\t\r\nEnvoyé\tBool\t4096\t0\t0\t25\t135\t\r\n"
        "MD5\tStr\t4098\t0\t0\t25\t135\t\r\n";
    for (const char *link : {"-1", "1", "2", "3"}) columns += std::string(link) + "\tBool\t4097\t0\t0\t25\t135\t\r\n";
    WriteFile(campaign + "Recipients/Recipients.tabdeftvl", columns + "#END\r\n");
    WriteFile(last, files.delivered);
    WriteFile(folder / "hits", files.delivered);
  }
  const std::string command = "LC_ALL=C sort -k2,2 -k1,1 -k3,3 " + folder.Path() + "hits > " + folder.Path() + "sorted";
  auto start = std::chrono::steady_clock::now();
  if (std::system(command.c_str())) return 1;
  std::printf("GNU sort          %6.2f s\n", SecondsSince(start));
  for (const char *name : {"first merge", "the same again"}) {
    WriteFile(last, ReadFile(folder / "hits"));
    start = std::chrono::steady_clock::now();
    const TMergeCounters counters = MergeNewResults(campaign, {folder / "Lists/"});
    std::printf("%-17s %6.2f s, %d hits\n", name, SecondsSince(start), counters.Hits);
  }
  start = std::chrono::steady_clock::now();
  TCampaignResults results;
  results.Load(campaign);
  std::printf("read the results  %6.2f s\n", SecondsSince(start));
  start = std::chrono::steady_clock::now();
  constexpr int Hints = 1000;
  for (int i = 0; i < Hints; ++i)
    results.Hint(lowercaseStringToMd5("person" + std::to_string(i) + "@example" + std::to_string(i) + ".com"), -1);
  std::printf("a hint            %6.3f ms\n", SecondsSince(start) * 1000 / Hints);
  TDataList list;
  list.SetFormatFlags(ffHeader | ffSideFile);
  list.LoadFromFile(campaign + "Recipients/Recipients.txt", {.Separator = '\t'});
  for (const char *link : {"-1", "1", "2", "3"})
    for (const auto &[kind, name] :
         {std::pair(ContentKind::FirstHitDate, "FirstDate["), {ContentKind::LastHitDate, "LastDate["}})
      list.InsertColumn(-1, FieldType::Str, kind, std::string(name) + link + "]");
  start = std::chrono::steady_clock::now();
  results.CalculTrackingDate(list);
  std::printf("columns of dates  %6.2f s, %d people\n", SecondsSince(start), list.GetCount());
  rusage used{};
  getrusage(RUSAGE_SELF, &used);
  std::printf("memory at most    %6ld MB\n", used.ru_maxrss >> 10);
}
