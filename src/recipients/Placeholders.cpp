#include "recipients/Placeholders.h"
#include "recipients/GreetingColumn.h"
#include "recipients/RecipientRules.h"
#include "data/Folding.h"
#include <algorithm>

namespace {

void ReplaceField(TCampaignDocument &campaign, const std::string &from, const std::string &to) {
  campaign.Content.ReplaceEverywhere("{" + from + "}", "{" + to + "}");
  campaign.References.RenameDatabaseFieldInAllRules(from, to);
  if (SameCaption(campaign.Preferences.Language.Column, from)) campaign.Preferences.Language.Column = to;
}

std::string Between(size_t index) { return "¤" + std::to_string(index) + "¤"; }

} // namespace

bool ReplaceEverywhereNewNames(TCampaignDocument &campaign, const TEquivNames &names) {
  std::vector<size_t> renamed;
  for (size_t i = 0; i < names.size(); ++i) {
    const auto &[initial, modified] = names[i];
    const auto isSame = [&](const TEquivName &other) { return SameCaption(other.Initial, initial); };
    const bool isFirst = std::none_of(names.begin(), names.begin() + static_cast<std::ptrdiff_t>(i), isSame);
    if (isFirst && !initial.empty() && !modified.empty() && !SameCaption(initial, modified)) renamed.push_back(i);
  }
  for (const size_t i : renamed) ReplaceField(campaign, names[i].Initial, Between(i));
  for (const size_t i : renamed) ReplaceField(campaign, Between(i), names[i].Modified);
  return !renamed.empty();
}

bool PrepareRecipients(TCampaignDocument &campaign, TProgress *progress) {
  TDataList &list = campaign.Recipients;
  list.SetFormatFlags(list.GetFormatFlags() | ffHeader); // the columns are known without the side file too
  const TEquivNames names = NormaliseColumns(list, campaign.Content.Links);
  CorrectAddresses(list, progress);
  InitEnumsGreetingColumn(list);
  return ReplaceEverywhereNewNames(campaign, names);
}
