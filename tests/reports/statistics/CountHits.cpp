// Counts a results file as a report does and writes all numbers: count_hits FILE START EMAILS
#include "reports/statistics/HitCounter.h"
#include "shared/Strings.h"
#include <chrono>
#include <cstdio>

namespace {
struct TNoProgress : TProgress {
  // True lets the count go on to its end.
  bool Step(int64_t, int64_t) override { return true; }
  void Say(std::string_view) override {}
};
} // namespace

// The time taken goes to stderr, so that stdout holds nothing but figures and two runs can be
// compared line by line. With fewer than three arguments it ends with 1 and prints nothing.
int main(int argc, char **argv) {
  if (argc < 4) return 1;
  // The ids are fixed: a results file has to use -1 for openings, 1 and 2 for links and 3 for
  // unsubscribing. Titles and addresses are empty because they aren't printed.
  const TReportHits links{{-1, LinkKind::Opening, "", ""},
                          {1, LinkKind::Link, "", ""},
                          {2, LinkKind::Link, "", ""},
                          {3, LinkKind::Unsubscribe, "", ""}};
  TReportPeriod period(ReadStamp(argv[2]));
  TNoProgress progress;
  const auto start = std::chrono::steady_clock::now();
  const TReportCounts counts = CountHits(argv[1], links, period, converttoint(argv[3]), progress);
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  std::fprintf(stderr, "%.3f s\n", time.count());
  const TReportCounters &c = counts.Counters;
  const std::pair<const char *, int64_t> counters[] = {{"Openers", c.Openers},
                                                       {"RealOpeners", c.RealOpeners},
                                                       {"ClickersWithoutOpen", c.ClickersWithoutOpen},
                                                       {"ClickersWithOpen", c.ClickersWithOpen},
                                                       {"RealOpens", c.RealOpens},
                                                       {"VirtualOpens", c.VirtualOpens},
                                                       {"Hits", c.Hits},
                                                       {"HitsInPeriod", c.HitsInPeriod},
                                                       {"People", c.People},
                                                       {"Clickers", c.Clickers},
                                                       {"Clicks", c.Clicks},
                                                       {"Unsubscribers", c.Unsubscribers},
                                                       {"EstimatedOpeners", c.EstimatedOpeners}};
  // The cast is needed because int64_t is a plain long on some platforms, which "%lld" doesn't
  // fit.
  for (const auto &[name, value] : counters) std::printf("%s=%lld\n", name, static_cast<long long>(value));
  // Cells are read by the place of a link in the list but printed with its id, so place 0 appears
  // as -1. "26 1=3" means 3 for link 1 in hour 26, counted from 0. Empty cells are left out.
  for (int hour = 0; hour < period.Hours(); ++hour)
    for (size_t link = 0; link < links.size(); ++link)
      if (const int32_t cell = counts.Cell(hour, link)) std::printf("%d %d=%d\n", hour, links[link].LinkId, cell);
}
