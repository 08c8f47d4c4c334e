// How long it takes to find, among a million people with two million hits, who did something, and to tell in an exported
// list when. Run by hand: build/benchmarks/criteria_benchmark [people]
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "reports/EventRule.h"
#include "reports/ManyHits.h"
#include "reports/ResultCriteria.h"
#include "reports/ResultsMerge.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <cstdio>
#include <cstdlib>

int main(int argc, char **argv) {
  const int people = argc > 1 ? std::atoi(argv[1]) : 1'000'000;
  const TTemporaryFolder folder(MemoryDisk());
  const std::string campaign = folder / "Campaign/";
  for (const char *part : {"Html/", "Tracking/", "Recipients/"}) ForcePath(campaign + part);
  {
    // The braces free these large strings before anything is timed.
    const TFilesOfCampaign files = MakeFiles(people * 2, people);
    WriteFile(campaign + CampaignFile::Recipients, files.recipients);
    // The definitions must follow the order of the header that MakeFiles writes: Email, Envoyé,
    // MD5, then the four links.
    std::string columns =
        "#TABDEF\t1\t9\t5\r\nEmail\tStr\t12\t0\t0\t25\t135\t\r\nEnvoyé\tBool\t4096\t0\t0\t25\t135\t\r\n"
        "MD5\tStr\t4098\t0\t0\t25\t135\t\r\n";
    for (const char *link : {"-1", "1", "2", "3"}) columns += std::string(link) + "\tBool\t4097\t0\t0\t25\t135\t\r\n";
    WriteFile(campaign + "Recipients/Recipients.tabdeftvl", columns + "#END\r\n");
    WriteFile(campaign + ResultsFile::Delivered, files.delivered);
  }
  // Merging prepares the stored results and is not timed.
  MergeNewResults(campaign, {folder / "Lists/"});
  TDataList list;
  list.LoadFromFile(campaign + CampaignFile::Recipients);

  // Prints the seconds together with the result of the work, which shows whether two runs found
  // the same and keeps the work from being optimised away.
  const auto time = [](const char *what, auto work) {
    const auto start = std::chrono::steady_clock::now();
    const int64_t found = work();
    std::printf("%-12s %6.2f s, %lld\n", what,
                std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
                static_cast<long long>(found));
  };
  time("marks", [&] {
    // Built inside the timed work, so reading the hits counts as part of the search.
    const THitIndex hits(campaign);
    // Finds who clicked link 1 at least twice or never opened; false means that one criterion is
    // enough.
    TCriteriaCheck check(list, hits, {{{1, CriterionKind::AtLeast, 2}, {-1, CriterionKind::Never}}, false}, {{}});
    int64_t found = 0;
    list.SetFlags(RowFlag::Marked, [&](const TRow &row) {
      const bool meets = check.CheckThisRow(row);
      found += meets;
      return meets;
    });
    return found;
  });
  time("first dates", [&] {
    const THitIndex hits(campaign);
    TDataRuleExportEvt rule(hits, {EventMode::FirstDate, ""});
    rule.Initialize(list);
    int64_t length = 0;
    std::string text;
    for (const TRow row : list.Rows()) {
      rule.SetCurrentRow(row);
      // Columns 3 to 6 are the links -1, 1, 2 and 3.
      for (int column = 3; column < 7; ++column) {
        // One string serves for every cell, so it is emptied first, or the length would count
        // earlier cells again.
        text.clear();
        rule.CalculateField(column, text);
        length += std::ssize(text);
      }
    }
    return length;
  });
}
