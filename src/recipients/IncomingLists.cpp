#include "recipients/IncomingLists.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "campaign/RowAddress.h"
#include "data/ColumnNames.h"
#include "data/ColumnPairs.h"
#include "recipients/GreetingColumn.h"
#include "recipients/ListImport.h"
#include "recipients/Placeholders.h"
#include "recipients/RecipientRules.h"
#include "recipients/RenewedPeople.h"
#include "shared/Acts.h"
#include "shared/Dates.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

namespace {

constexpr int LongList = 50'000; // shorter ones take a moment only

/// The index of the column in which most of the first rows have an address.
int MostAddresses(const TDataList &list, const std::vector<int> &columns) {
  std::vector<int> counts;
  for (const int column : columns) {
    counts.push_back(0);
    for (int row = 0; row < std::min(list.GetCount(), 100); ++row)
      counts.back() += IsEmail(CorrectEmail(list.Get(row).GetField(column)));
  }
  return static_cast<int>(std::max_element(counts.begin(), counts.end()) - counts.begin());
}

/// The first ones in full: people see whether they mean the same person.
std::string TextOfCorrected(const std::vector<std::string> &corrected) {
  constexpr size_t shown = 10;
  std::string text = LocFormat("qsCorrectedAddresses", static_cast<int>(corrected.size()));
  for (size_t i = 0; i < std::min(corrected.size(), shown); ++i) text += "|" + corrected[i];
  return corrected.size() > shown ? text + "|..." : text;
}

/// Whom a database has named: the people from this row on.
std::string NamedFrom(const TDataList &list, int first) {
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  std::unordered_set<std::string> before;
  TRenewedPeople named;
  for (int i = 0; i < list.GetCount(); ++i) {
    const std::string key(list.Get(i).GetField(md5));
    if (i < first) before.insert(key);
    else if (!key.empty()) named.Add(key, before.contains(key));
  }
  return named.Text();
}

} // namespace

void TIncomingLists::RunLong(const char *caption, int rows, const std::function<void(TProgress *)> &work) {
  if (rows < LongList) return work(nullptr);
  ask_.RunWithProgress(Loc(caption), true, [&](TProgress &progress) { work(&progress); });
}

std::optional<int> TIncomingLists::AskEmailColumn(const TDataList &list) const {
  const std::vector<int> columns = PlaceholderColumns(list);
  if (columns.size() == 1 && list.GetCount() && IsEmail(CorrectEmail(list.Get(0).GetField(columns[0]))))
    return columns[0]; // nothing but addresses
  if (!Dialogs || columns.empty()) return std::nullopt;
  std::vector<std::string> captions;
  for (const int column : columns) captions.push_back(list.getFieldCaption(column));
  const std::optional<int> chosen = Dialogs->AskEmailColumn(captions, MostAddresses(list, columns));
  return chosen ? std::optional(columns.at(static_cast<size_t>(*chosen))) : std::nullopt;
}

bool TIncomingLists::IsTracked() const {
  return campaign_.Content.TrackingActive && !campaign_.Preferences.Tracking.Id.empty();
}

bool TIncomingLists::MayForgetTracking() {
  if (!List().GetCount() || !IsTracked()) return true;
  const TActQuestion question{.text = Loc("qsConfirmRAZTracking"),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsDeleteResults"},
                              .destroys = true};
  return AskAct(ask_, question).has_value();
}

int TIncomingLists::SrcSelectText(const std::string &path) {
  if (!MayForgetTracking()) return -1;
  std::optional<TImportedList> imported = ReadListFile(path, campaign_.Preferences.LastImportFile, ask_);
  return imported ? ReplaceWith(std::move(*imported)) : -1;
}

int TIncomingLists::ImportText(const std::string &text) {
  if (!MayForgetTracking()) return -1;
  try {
    return ReplaceWith(RecipientsTextImport(text, Loc("qsClipboard")));
  } catch (const ETovarelle &error) {
    TellImport(error.what(), Picture::Error);
    return -1;
  }
}

TIncomingLists::ImportMode TIncomingLists::AddorReplaceDests() {
  if (!List().GetCount()) return ImportMode::Replace;
  const TAct act = AskAct(ask_, {.text = Loc("qsReplaceOrAddDests"),
                                 .caption = Loc("qsDialogCaptionAttention"),
                                 .acts = {"qsComplete", "qsReplace"},
                                 .destroys = true});
  if (act == "qsComplete") return ImportMode::Complete;
  return act && MayForgetTracking() ? ImportMode::Replace : ImportMode::Cancel;
}

void TIncomingLists::TellImport(const std::string &text, int picture) {
  ask_.Ask({.text = text, .caption = Loc("qsImportCaption"), .picture = picture});
}

int TIncomingLists::ReplaceWith(TImportedList imported) {
  std::vector<std::string> lost = campaign_.Captions(), corrected;
  TEquivNames names;
  try {
    if (!imported.List.GetCount()) throw ETovarelle(Loc("qsNulResultImport"));
    ReleaseForeignCaptions(imported.List, campaign_.Content.Links);
    if (!Replace(imported.List, corrected, names)) return -1;
  } catch (const EAbort &) {
    return -1;
  } catch (const ETovarelle &error) {
    TellImport(error.what(), Picture::Error);
    return -1;
  }
  RememberSource(imported, names);
  emit DestFileChanged();
  std::string result = LocFormat("qsResultImportText", List().GetCount());
  if (imported.HiddenRows) result += "||" + LocFormat("qsImportHiddenRows", imported.HiddenRows);
  if (imported.UnevenRows) result += "||" + LocFormat("qsImportUnevenRows", imported.UnevenRows, imported.FirstUneven);
  if (!corrected.empty()) result += "||" + TextOfCorrected(corrected);
  if (const int marked = List().GetFlagCount(RowFlag::Marked)) result += "||" + LocFormat("qsImportMarked", marked);
  std::erase_if(lost, [this](const std::string &caption) { return List().Fields().FindByCaption(caption) >= 0; });
  if (const std::string used = UsedPlaceholders(campaign_, lost); !used.empty())
    result += "||" + LocFormat("qsMessageUsesCol", used);
  if (const int sent = campaign_.SentCount()) result += "||" + LocFormat("qsImportSentRows", sent);
  TellImport(result, Picture::Information);
  return List().GetCount();
}

int TIncomingLists::Complete(TImportedList imported) {
  TDataList &source = imported.List;
  TEquivNames names;
  std::vector<std::string> corrected;
  try {
    if (!source.GetCount()) throw ETovarelle(Loc("qsNulResultImport"));
    source.SetCodePage(List().GetCodePage());
    ReleaseForeignCaptions(source, campaign_.Content.Links);
    names = NormaliseColumns(source, campaign_.Content.Links,
                             [this](const TDataList &other) { return AskEmailColumn(other); });
    RunLong("qsCorrectingAddresses", source.GetCount(),
            [&](TProgress *progress) { CorrectAddresses(source, progress, &corrected); });
  } catch (const EAbort &) {
    return -1;
  } catch (const ETovarelle &error) {
    TellImport(error.what(), Picture::Error);
    return -1;
  }
  TColumnPairs pairs(List(), source);
  pairs.NeedsAddress = imported.NeedsAddress;
  if ((Dialogs && !Dialogs->PairColumns(pairs)) || pairs.IsEmpty()) return -1;
  const int before = List().GetCount();
  try {
    Append(source, pairs);
  } catch (const EAbort &) {
    return -1;
  }
  InitEnumsGreetingColumn(List());
  for (TEquivName &name : names) { // the column that it fills
    const int from = source.Fields().FindByCaption(name.Modified);
    name.Modified.clear();
    for (const TColumnPairs::TPair &pair : pairs.Pairs())
      if (pair.Source == from && pair.Target != TColumnPairs::New) name.Modified = List().getFieldCaption(pair.Target);
  }
  RememberSource(imported, names, before);
  campaign_.SetDirty(true);
  emit DestFileChanged();
  std::string result = imported.HiddenRows ? LocFormat("qsImportHiddenRows", imported.HiddenRows) : "";
  if (!corrected.empty()) result += (result.empty() ? "" : "||") + TextOfCorrected(corrected);
  if (!result.empty()) TellImport(result, Picture::Information);
  return source.GetCount();
}

/// `names` are those of the source's columns and of the list's. A list that was added to others came behind them: `before`
/// is their number. One that isn't renewed leaves the renewal of the others alone.
void TIncomingLists::RememberSource(const TImportedList &imported, const TEquivNames &names,
                                    std::optional<int> before) {
  TAutoUpdateListInfos infos = imported.Refresh;
  const bool isSource = infos.IsPresent() || !before;
  if (infos.IsPresent()) {
    infos.List = FileNameOf(List().GetFileName());
    infos.Completion = before.has_value();
    for (const auto &[initial, modified] : names)
      if (!initial.empty() && !modified.empty()) infos.Mapping.push_back({initial, modified});
  }
  campaign_.ChangePreferences([&](TCampaignPreferences &settings) {
    settings.LastImportFile = imported.Source;
    if (!before) settings.PeopleSince = std::to_string(UTCTimeNow().Milliseconds());
    if (isSource) settings.AutoUpdate = infos;
  });
  if (isSource) campaign_.Renewed = infos.IsPresent() ? NamedFrom(List(), before.value_or(0)) : "";
}

void TIncomingLists::Refresh(const TDataList &source) {
  const TAutoUpdateListInfos &infos = campaign_.Preferences.AutoUpdate;
  const TDataList old = List();
  const int email = old.GetFieldByContent(ContentKind::Email), md5 = old.GetFieldByContent(ContentKind::Md5);
  constexpr int notMapped = -2; // -1: a column without any value doesn't come in
  std::vector<int> sources(static_cast<size_t>(old.GetfieldCount()), notMapped);
  for (const auto &[from, to] : infos.Mapping)
    if (const int field = old.Fields().FindByCaption(to); field >= 0 && !old.Fields()[field].IsOwn())
      sources[static_cast<size_t>(field)] = source.Fields().FindByCaption(from);
  if (email < 0 || sources[static_cast<size_t>(email)] < 0 || !source.GetCount())
    throw ETovarelle(Loc("qsNulResultImport"));
  campaign_.Reached.Remember(old);
  TDataList renewed = old;
  RunLong("qsCorrectingAddresses", source.GetCount(), [&](TProgress *) {
    std::unordered_map<std::string_view, int> people; // by key
    for (int i = 0; i < old.GetCount(); ++i) people.emplace(old.Get(i).GetField(md5), i);
    std::vector<bool> met(static_cast<size_t>(old.GetCount()));
    const TRenewedPeople before(campaign_.Renewed);
    TRenewedPeople now;
    renewed.Clear();
    renewed.SetSplit('\t');
    std::string line;
    for (const TRow row : source.Rows()) {
      const std::string address = CorrectEmail(row.GetField(sources[static_cast<size_t>(email)]));
      const std::string key = address.empty() ? "" : KeyOfAddress(address, old);
      const auto found = key.empty() ? people.end() : people.find(key);
      const TRow known = found == people.end() ? TRow() : old.Get(found->second);
      if (known) met[static_cast<size_t>(found->second)] = true;
      if (!key.empty()) now.Add(key, before.IsKnown() ? before.WasInList(key, bool(known)) : infos.Completion && known);
      if (before.WasDeleted(key, bool(known))) continue;
      line.clear();
      for (int field = 0; field < old.GetfieldCount(); ++field) {
        const int from = sources[static_cast<size_t>(field)];
        if (field) line += '\t';
        if (field == email) line += address;
        else if (from != notMapped) line += row.GetField(from);
        else if (known) line += known.GetField(field);
      }
      SetAddress(campaign_.Reached, renewed, renewed.AddLine(line), address, PersonOfRow::Same);
    }
    for (int i = 0; i < old.GetCount(); ++i) {
      const std::string key(old.Get(i).GetField(md5));
      const bool stays = before.IsKnown() && !key.empty() ? !before.CameAlone(key) : infos.Completion;
      if (!met[static_cast<size_t>(i)] && stays) renewed.AddLine(old.Get(i).TabLine());
    }
    campaign_.Renewed = now.Text();
    campaign_.Reached.Restore(renewed);
  });
  static_cast<TCustomDataList &>(List()) = renewed;
  campaign_.ChangePreferences(
      [](TCampaignPreferences &settings) { settings.PeopleSince = std::to_string(UTCTimeNow().Milliseconds()); });
  campaign_.SetDirty(true);
  emit DestFileChanged();
}

/// Who has received the campaign, in whatever list, has done so here too.
void TIncomingLists::Append(const TDataList &source, TColumnPairs &pairs) {
  TDataList list = List(); // windows go on showing the other one
  TReachedPeople reached = campaign_.Reached;
  RunLong("qsCorrectingAddresses", source.GetCount(),
          [&](TProgress *progress) { AppendTo(list, reached, source, pairs, progress); });
  static_cast<TCustomDataList &>(List()) = std::move(list); // its file stays the campaign's
  campaign_.Reached = std::move(reached);
}

void TIncomingLists::AppendTo(TDataList &list, TReachedPeople &reached, const TDataList &source, TColumnPairs &pairs,
                              TProgress *progress) {
  list.BeginUpdate();
  const char separator = list.GetSplit();
  list.SetSplit('\t');
  const std::vector<int> sources = pairs.MakeColumns(list);
  const int email = list.GetFieldByContent(ContentKind::Email);
  std::string line;
  int done = 0;
  for (const TRow row : source.Rows()) {
    StepRow(progress, done++, source.GetCount());
    const std::string address = email < 0 ? "" : CorrectEmail(row.GetField(sources[static_cast<size_t>(email)]));
    line.clear();
    for (int field = 0; field < list.GetfieldCount(); ++field) {
      if (field) line += '\t';
      line += field == email ? address : row.GetField(sources[static_cast<size_t>(field)]);
    }
    const TRow added = list.AddLine(line);
    if (!address.empty() && !IsEmail(address)) added.SetFlag(RowFlag::Marked, true);
    SetAddress(reached, list, added, address, PersonOfRow::Same);
  }
  list.SetSplit(separator);
  list.EndUpdate();
}

bool TIncomingLists::Replace(TDataList &list, std::vector<std::string> &changed, TEquivNames &names) {
  list.SetCodePage(List().GetCodePage());
  names =
      NormaliseColumns(list, campaign_.Content.Links, [this](const TDataList &other) { return AskEmailColumn(other); });
  RunLong("qsCorrectingAddresses", list.GetCount(), [&](TProgress *progress) {
    CorrectAddresses(list, progress, &changed);
    ShareSentFlags(list);
    MarkUnusableAddresses(list);
  });
  if (!KeepReached(list)) return false;
  InitEnumsGreetingColumn(list);
  list.SetSplit('\t');
  static_cast<TCustomDataList &>(List()) = list; // its file stays the campaign's
  campaign_.Reached.Remember(List());
  campaign_.SetDirty(true);
  return true;
}

/// Who has received the campaign may be in the new list without its saying so.
bool TIncomingLists::KeepReached(TDataList &list) {
  TReachedPeople reached = campaign_.Reached;
  TDataList restored; // the list in which they have their flags
  int forgotten = 0;
  RunLong("qsCorrectingAddresses", list.GetCount(), [&, before = List()](TProgress *) {
    reached.Remember(before);
    forgotten = reached.CountForgotten(list);
    if (!forgotten) return;
    restored = list;
    reached.Restore(restored);
  });
  campaign_.Reached = reached;
  if (!forgotten) return true;
  const TAct act = AskAct(ask_, {.text = LocFormat("qsKeepReached", forgotten),
                                 .caption = Loc("qsDialogCaptionAttention"),
                                 .acts = {"qsKeepReachedYes", "qsKeepReachedNo"}});
  if (act == "qsKeepReachedYes") list = restored;
  if (act == "qsKeepReachedNo") campaign_.Reached.Clear();
  return act.has_value();
}
