// Cuts the power at every call of a merge and merges again: each hit must count once.
#include "reports/ClickedCampaign.h"
#include "reports/ResultsMerge.h"
#include "shared/Ciphers.h"
#include "support/PowerCut.h"

namespace {

/// What the merge is to leave. The names in the archive have the time in them.
TFiles Outcome(const TClickedCampaign &clicked) {
  TFiles files = FilesBelow(clicked.folder.Path()), named;
  int archived = 0;
  for (auto &[name, content] : files)
    if (!IsSaveLeftover(name))
      named[name.find("/DNL/") == std::string::npos ? name : "archived " + std::to_string(archived++)] = content;
  return named;
}

} // namespace

TEST(InterruptedMerge, CountsEachHitOnceWhenDoneAgain) {
  const std::string bob = lowercaseStringToMd5("bob@x.example");
  const std::string delivered = "202412240830\t" + bob + "\t1\r\n202412240831\t" + bob + "\t2\r\n";
  const auto deliver = [&](const TClickedCampaign &to) {
    WriteFile(to.campaign + ResultsFile::Delivered, "202412230830\t" + bob + "\t-1\r\n");
    MergeNewResults(to.campaign, {to.lists});
    WriteFile(to.campaign + ResultsFile::Delivered, delivered);
  };
  const TClickedCampaign whole;
  deliver(whole);
  MergeNewResults(whole.campaign, {whole.lists});
  const TFiles expected = Outcome(whole);
  int cuts = 0;
  for (;; ++cuts) {
    const TClickedCampaign cut;
    deliver(cut);
    if (!CutPowerAt(cuts, cut.folder.Path(), [&] { MergeNewResults(cut.campaign, {cut.lists}); })) break;
    MergeNewResults(cut.campaign, {cut.lists});
    ASSERT_EQ(Outcome(cut), expected) << "cut at call " << cuts;
  }
  EXPECT_GT(cuts, 40);
}
