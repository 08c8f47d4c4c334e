#include "recipients/Placeholders.h"
#include "campaign/ElsewherePeople.h"
#include "campaign/FirstSending.h"
#include "campaign/LetterPeople.h"
#include "campaign/OldJournal.h"
#include "campaign/Record.h"
#include "data/Folding.h"
#include "message/MergeFields.h"
#include "message/ReferenceFiles.h"
#include "recipients/GreetingColumn.h"
#include "recipients/RecipientRules.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_set>

namespace {

void ReplaceField(TCampaignDocument &campaign, const std::string &from, const std::string &to) {
  campaign.Content.ReplaceEverywhere("{" + from + "}", "{" + to + "}");
  campaign.References.RenameDatabaseFieldInAllRules(from, to, campaign.UsedTexts());
  if (SameCaption(campaign.Preferences.Language.Column, from)) campaign.Preferences.Language.Column = to;
}

/// Archives come without the record, and older campaigns have none.
std::vector<TLetterPerson> PeopleBeforeRecord(const TCampaignDocument &campaign) {
  std::vector<TLetterPerson> people = ReadLetterPeople(campaign.Folder);
  const TDateTime sent = FirstSending(campaign.Preferences);
  if (!people.empty() || !sent || (campaign.Preferences.Tracking.ReachedBefore && campaign.Record->LetterCount()))
    return people;
  const auto minute = static_cast<int32_t>(LocalToUTC(sent).Milliseconds() / 60'000);
  const std::unordered_set<std::string> elsewhere = // the other campaign may be canceled
      KeysOfElsewherePeople(campaign.Folder, campaign.Recipients);
  for (const std::string &key : campaign.Reached.UnknownTo(*campaign.Record))
    if (!elsewhere.contains(key))
      std::ranges::copy(key, people.emplace_back(TLetterPerson{.Minute = minute}).Key.begin());
  return people;
}

std::string Between(size_t index) { return "¤" + std::to_string(index) + "¤"; }

} // namespace

bool ReplaceEverywhereNewNames(TCampaignDocument &campaign, const TEquivNames &names) {
  std::vector<size_t> renamed;
  std::unordered_set<std::string> seen;
  for (size_t i = 0; i < names.size(); ++i) {
    const std::string &initial = names[i].Initial, &modified = names[i].Modified;
    const bool isFirst = seen.insert(LowerText(initial)).second;
    if (isFirst && !initial.empty() && !modified.empty() && !SameCaption(initial, modified)) renamed.push_back(i);
  }
  for (const size_t i : renamed) ReplaceField(campaign, names[i].Initial, Between(i));
  for (const size_t i : renamed) ReplaceField(campaign, Between(i), names[i].Modified);
  for (TAutoUpdateListInfos &table : campaign.Preferences.AutoUpdate)
    for (TAutoUpdateListMapEntry &entry : table.Mapping)
      for (std::string &target : entry.Targets)
        for (const size_t i : renamed)
          if (SameCaption(target, names[i].Initial)) {
            target = names[i].Modified;
            break;
          }
  return !renamed.empty();
}

std::string UsedPlaceholders(const TCampaignDocument &campaign, const std::vector<std::string> &captions) {
  const TMessageContent &content = campaign.Content;
  const std::string texts =
      content.GetSource() + content.GetText() + content.HeaderInfos.Subject + content.HeaderInfos.ToName;
  std::vector<std::string_view> fields = FieldsOf(texts);
  // The texts for some that stand in the message use the columns of their rules as well.
  for (size_t i = 0, written = fields.size(); i < written; ++i)
    if (const TReference *reference = campaign.References.GetReferenceWithID(fields[i]))
      for (const TContenu &text : reference->Contents) {
        for (const TRegle &rule : text.Rules) fields.push_back(rule.Field);
        for (const std::string_view field : FieldsOf(text.Text)) fields.push_back(field);
      }
  std::string used;
  for (const std::string &caption : captions)
    if (std::any_of(fields.begin(), fields.end(), [&](std::string_view field) { return SameCaption(field, caption); }))
      used += (used.empty() ? "{" : ", {") + caption + "}";
  return used;
}

bool PrepareRecipients(TCampaignDocument &campaign, TProgress *progress) {
  TDataList &list = campaign.Recipients;
  list.SetFormatFlags(list.GetFormatFlags() | ffHeader); // the columns are known without the side file too
  const TEquivNames names = NormaliseColumns(list, campaign.Content.Links);
  CorrectAddresses(list, progress);
  campaign.Reached.Remember(list);
  if (!campaign.Folder.empty()) {
    if (!campaign.Record) campaign.Record = std::make_shared<TRecord>(campaign.RecordPlaces());
    campaign.Record->Follow(campaign.Preferences.Letter());
    campaign.Reached.AddText(TakeOldJournal(campaign.Folder, list, *campaign.Record));
    campaign.Reached.Restore(list);
    campaign.Reached.MeetRecord(*campaign.Record, list);
    campaign.Record->AddEarlier(PeopleBeforeRecord(campaign));
  }
  InitEnumsGreetingColumn(list);
  return ReplaceEverywhereNewNames(campaign, names);
}
