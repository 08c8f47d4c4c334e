#include "recipients/Recipients.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "base/Utf8.h"
#include "campaign/CampaignFiles.h"
#include "data/ColumnNames.h"
#include "data/ColumnPairs.h"
#include "recipients/ColumnRules.h"
#include "recipients/GreetingColumn.h"
#include "recipients/ListImport.h"
#include "recipients/PastedRows.h"
#include "recipients/Placeholders.h"
#include "shared/ButtonTexts.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Greetings.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_map>

namespace {

constexpr int LongList = 50'000; // shorter ones take a moment only

int RowsOfFile(const std::string &path) {
  constexpr int64_t bytesOfRow = 100; // about
  return static_cast<int>(std::min<int64_t>(FileSize(path) / bytesOfRow, INT32_MAX));
}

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

/// After work that can't be stopped halfway.
void CheckStopped(TProgress *progress) {
  if (progress && !progress->Step(1, 1)) throw EAbort();
}

/// Those of the next line, which is cut off.
std::vector<std::string> TakeValues(std::string_view &lines) {
  std::string_view line = lines.substr(0, lines.find('\n'));
  lines.remove_prefix(std::min(line.size() + 1, lines.size()));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return StringToList(line, '\t');
}

/// The first ones in full: people see whether they mean the same person.
std::string TextOfCorrected(const std::vector<std::string> &corrected) {
  constexpr size_t shown = 10;
  std::string text = LocFormat("qsCorrectedAddresses", static_cast<int>(corrected.size()));
  for (size_t i = 0; i < std::min(corrected.size(), shown); ++i) text += "|" + corrected[i];
  return corrected.size() > shown ? text + "|..." : text;
}

std::string NumberToDelete(const std::vector<TRow> &rows) {
  return LocFormat("qsDeleteRecipients", static_cast<int>(rows.size()));
}

} // namespace

TRecipients::TRecipients(TCampaign &campaign, TAsk &ask) : campaign_(campaign), ask_(ask) {
  connect(&campaign, &TCampaign::Opened, this, [this] {
    SetCurrent({});
    emit DestFileChanged();
  });
  connect(&campaign, &TCampaign::ContentChanged, this, [this](unsigned changes) {
    if (!(changes & TMessageContent::LinksChanged) || !campaign_.IsOpen()) return;
    AddLinksCols(List(), campaign_.Content.Links);
    if (!campaign_.HasResults()) DropLinksCols(List(), campaign_.Content.Links);
  });
}

void TRecipients::RunLong(const char *caption, int rows, const std::function<void(TProgress *)> &work) {
  if (rows < LongList) return work(nullptr);
  ask_.RunWithProgress(Loc(caption), true, [&](TProgress &progress) { work(&progress); });
}

// Other lists

std::optional<int> TRecipients::AskEmailColumn(const TDataList &list) const {
  const std::vector<int> columns = PlaceholderColumns(list);
  if (columns.size() == 1 && list.GetCount() && IsEmail(CorrectEmail(list.Get(0).GetField(columns[0]))))
    return columns[0]; // nothing but addresses
  if (!Dialogs || columns.empty()) return std::nullopt;
  std::vector<std::string> captions;
  for (const int column : columns) captions.push_back(list.getFieldCaption(column));
  const std::optional<int> chosen = Dialogs->AskEmailColumn(captions, MostAddresses(list, columns));
  return chosen ? std::optional(columns.at(static_cast<size_t>(*chosen))) : std::nullopt;
}

bool TRecipients::IsTracked() const {
  return campaign_.Content.TrackingActive && !campaign_.Preferences.Tracking.Id.empty();
}

bool TRecipients::MayForgetTracking() {
  if (!List().GetCount() || !IsTracked()) return true;
  const TQuestion question{.text = Loc("qsConfirmRAZTracking"),
                           .caption = Loc("qsDialogCaptionAttention"),
                           .buttons = Buttons::YesNo,
                           .picture = Picture::Question,
                           .buttonCaptions = "YesBut=qsDeleteResults\r\nNoBut=qsCancel",
                           .defaultButton = Modal::No,
                           .destroys = true};
  return ask_.Ask(question).button == Modal::Yes;
}

int TRecipients::SrcSelectText(const std::string &path) {
  if (!MayForgetTracking()) return -1;
  std::optional<TImportedList> imported = ReadListFile(path, campaign_.Preferences.LastImportFile, ask_);
  return imported ? ReplaceWith(std::move(*imported)) : -1;
}

int TRecipients::ImportText(const std::string &text) {
  if (!MayForgetTracking()) return -1;
  try {
    return ReplaceWith(RecipientsTextImport(text, Loc("qsClipboard")));
  } catch (const ETovarelle &error) {
    TellImport(error.what(), Picture::Error);
    return -1;
  }
}

TRecipients::ImportMode TRecipients::AddorReplaceDests() {
  if (!List().GetCount()) return ImportMode::Replace;
  const int button = ask_.Ask({.text = Loc("qsReplaceOrAddDests"),
                               .caption = Loc("qsDialogCaptionAttention"),
                               .buttons = Buttons::YesNoCancel,
                               .picture = Picture::Question,
                               .buttonCaptions = "YesBut=qsComplete\r\nNoBut=qsReplace"})
                         .button;
  if (button == Modal::Yes) return ImportMode::Complete;
  return button == Modal::No && MayForgetTracking() ? ImportMode::Replace : ImportMode::Cancel;
}

void TRecipients::TellImport(const std::string &text, int picture) {
  ask_.Ask({.text = text, .caption = Loc("qsImportCaption"), .picture = picture});
}

int TRecipients::ReplaceWith(TImportedList imported) {
  std::vector<std::string> lost = campaign_.Captions(), corrected;
  TEquivNames names;
  try {
    if (!imported.List.GetCount()) throw ETovarelle(Loc("qsNulResultImport"));
    ReleaseForeignCaptions(imported.List, campaign_.Content.Links);
    if (!Replace(imported.List, true, &corrected, &names)) return -1;
  } catch (const EAbort &) {
    return -1;
  } catch (const ETovarelle &error) {
    TellImport(error.what(), Picture::Error);
    return -1;
  }
  RememberSource(imported, names, false);
  emit DestFileChanged();
  std::string result = LocFormat("qsResultImportText", List().GetCount());
  if (imported.HiddenRows) result += "||" + LocFormat("qsImportHiddenRows", imported.HiddenRows);
  if (imported.UnevenRows) result += "||" + LocFormat("qsImportUnevenRows", imported.UnevenRows, imported.FirstUneven);
  if (!corrected.empty()) result += "||" + TextOfCorrected(corrected);
  if (const int marked = View.MarkedCount()) result += "||" + LocFormat("qsImportMarked", marked);
  std::erase_if(lost, [this](const std::string &caption) { return List().Fields().FindByCaption(caption) >= 0; });
  if (const std::string used = UsedPlaceholders(campaign_, lost); !used.empty())
    result += "||" + LocFormat("qsMessageUsesCol", used);
  if (const int sent = campaign_.SentCount()) result += "||" + LocFormat("qsImportSentRows", sent);
  TellImport(result, Picture::Information);
  return List().GetCount();
}

int TRecipients::Complete(TImportedList imported) {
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
  Append(source, pairs);
  InitEnumsGreetingColumn(List());
  for (TEquivName &name : names) { // the column that it fills
    const int from = source.Fields().FindByCaption(name.Modified);
    name.Modified.clear();
    for (const TColumnPairs::TPair &pair : pairs.Pairs())
      if (pair.Source == from && pair.Target != TColumnPairs::New) name.Modified = List().getFieldCaption(pair.Target);
  }
  RememberSource(imported, names, true);
  campaign_.SetDirty(true);
  emit DestFileChanged();
  std::string result = imported.HiddenRows ? LocFormat("qsImportHiddenRows", imported.HiddenRows) : "";
  if (!corrected.empty()) result += (result.empty() ? "" : "||") + TextOfCorrected(corrected);
  if (!result.empty()) TellImport(result, Picture::Information);
  return source.GetCount();
}

/// `names` are those of the source's columns and of the list's.
void TRecipients::RememberSource(const TImportedList &imported, const TEquivNames &names, bool completes) {
  TAutoUpdateListInfos infos = imported.Refresh;
  if (infos.IsPresent()) {
    infos.List = FileNameOf(List().GetFileName());
    infos.Completion = completes;
    for (const auto &[initial, modified] : names)
      if (!initial.empty() && !modified.empty()) infos.Mapping.push_back({initial, modified});
  }
  campaign_.ChangePreferences([&](TCampaignPreferences &settings) {
    settings.LastImportFile = imported.Source;
    settings.AutoUpdate = infos;
  });
}

void TRecipients::Refresh(const TDataList &source) {
  const TAutoUpdateListInfos &infos = campaign_.Preferences.AutoUpdate;
  const TDataList old = List();
  const int email = old.GetFieldByContent(ContentKind::Email), md5 = old.GetFieldByContent(ContentKind::Md5);
  constexpr int notMapped = -2; // -1: a column without any value doesn't come in
  std::vector<int> sources(static_cast<size_t>(old.GetfieldCount()), notMapped);
  for (const auto &[from, to] : infos.Mapping)
    if (const int field = old.Fields().FindByCaption(to); field >= 0 && !IsOwnColumn(old.Fields()[field]))
      sources[static_cast<size_t>(field)] = source.Fields().FindByCaption(from);
  if (email < 0 || sources[static_cast<size_t>(email)] < 0 || !source.GetCount())
    throw ETovarelle(Loc("qsNulResultImport"));
  campaign_.Reached.Remember(old);
  TDataList renewed = old;
  RunLong("qsCorrectingAddresses", source.GetCount(), [&](TProgress *) {
    std::unordered_map<std::string_view, int> people; // by key
    for (int i = 0; i < old.GetCount(); ++i) people.emplace(old.Get(i).GetField(md5), i);
    std::vector<bool> met(static_cast<size_t>(old.GetCount()));
    renewed.Clear();
    renewed.SetSplit('\t');
    std::string line;
    for (const TRow row : source.Rows()) {
      const std::string address = CorrectEmail(row.GetField(sources[static_cast<size_t>(email)]));
      const std::string key = address.empty() ? "" : KeyOfAddress(address, old);
      const auto found = key.empty() ? people.end() : people.find(key);
      const TRow known = found == people.end() ? TRow() : old.Get(found->second);
      if (known) met[static_cast<size_t>(found->second)] = true;
      line.clear();
      for (int field = 0; field < old.GetfieldCount(); ++field) {
        const int from = sources[static_cast<size_t>(field)];
        if (field) line += '\t';
        if (field == email) line += address;
        else if (field == md5) line += key;
        else if (from != notMapped) line += row.GetField(from);
        else if (known) line += known.GetField(field);
      }
      renewed.AddLine(line);
    }
    for (int i = 0; infos.Completion && i < old.GetCount(); ++i)
      if (!met[static_cast<size_t>(i)]) renewed.AddLine(old.Get(i).TabLine());
    campaign_.Reached.Restore(renewed);
  });
  static_cast<TCustomDataList &>(List()) = renewed;
  campaign_.SetDirty(true);
  emit DestFileChanged();
}

/// Who has received the campaign, in whatever list, has done so here too.
void TRecipients::Append(const TDataList &source, TColumnPairs &pairs) {
  TDataList &list = List();
  list.BeginUpdate();
  const char separator = list.GetSplit();
  list.SetSplit('\t');
  const std::vector<int> sources = pairs.MakeColumns(list);
  const int email = list.GetFieldByContent(ContentKind::Email), md5 = list.GetFieldByContent(ContentKind::Md5);
  std::string line;
  for (const TRow row : source.Rows()) {
    const std::string address = email < 0 ? "" : CorrectEmail(row.GetField(sources[static_cast<size_t>(email)]));
    line.clear();
    for (int field = 0; field < list.GetfieldCount(); ++field) {
      if (field) line += '\t';
      if (field == email) line += address;
      else if (field != md5) line += row.GetField(sources[static_cast<size_t>(field)]);
      else if (!address.empty()) line += KeyOfAddress(address, list);
    }
    const TRow added = list.AddLine(line);
    if (!address.empty() && !IsEmail(address)) added.SetFlag(RowFlag::Marked, true);
    campaign_.Reached.Restore(added);
  }
  list.SetSplit(separator);
  list.EndUpdate();
}

/// False when the person gave up, and then this list stays.
bool TRecipients::Replace(TDataList &list, bool isImport, std::vector<std::string> *changed, TEquivNames *names) {
  list.SetCodePage(List().GetCodePage());
  const TEquivNames made = NormaliseColumns(list, campaign_.Content.Links,
                                            isImport ? [this](const TDataList &other) { return AskEmailColumn(other); }
                                                     : TChooseEmailColumn());
  if (names) *names = made;
  RunLong("qsCorrectingAddresses", list.GetCount(), [&](TProgress *progress) {
    CorrectAddresses(list, progress, changed);
    ShareSentFlags(list);
  });
  if (isImport) MarkUnusableAddresses(list);
  if (!KeepReached(list)) return false;
  InitEnumsGreetingColumn(list);
  list.SetSplit('\t');
  static_cast<TCustomDataList &>(List()) = list; // its file stays the campaign's
  campaign_.Reached.Remember(List());
  campaign_.SetDirty(true);
  return true;
}

/// Who has received the campaign may be in the new list without its saying so.
bool TRecipients::KeepReached(TDataList &list) {
  campaign_.Reached.Remember(List());
  const int forgotten = campaign_.Reached.CountForgotten(list);
  if (!forgotten) return true;
  const TAnswer answer = ask_.Ask({.text = LocFormat("qsKeepReached", forgotten),
                                   .caption = Loc("qsDialogCaptionAttention"),
                                   .buttons = Buttons::YesNoCancel,
                                   .picture = Picture::Question,
                                   .buttonCaptions = "YesBut=qsKeepReachedYes\r\nNoBut=qsKeepReachedNo",
                                   .defaultButton = Modal::Yes});
  if (answer.button == Modal::Yes) campaign_.Reached.Restore(list);
  else if (answer.button == Modal::No) campaign_.Reached.Clear();
  return answer.button == Modal::Yes || answer.button == Modal::No;
}

void TRecipients::OfferToClean() {
  const TQuestion question{.text = Loc("qsMarkDupesAndInvalidsRecipients"),
                           .caption = Loc("qsDialogCaptionAttention"),
                           .buttons = Buttons::YesNo,
                           .picture = Picture::Question,
                           .buttonCaptions = "YesBut=RecipientsPage.BtnSeek.Caption\r\nNoBut=qsNotNow"};
  if (ask_.Ask(question).button != Modal::Yes) return;
  const int listed = MarkDest(View, MarkRule::All);
  const std::vector<TRow> marked = View.MarkedRows();
  std::string found = LocFormat("qsDeleteMarkedLines", static_cast<int>(marked.size()) - listed);
  if (listed) found += "||" + LocFormat("qsDeleteListedLines", listed);
  if (marked.empty() || !MayDelete(found, marked, "qsDeleteSentFromMarked")) return;
  Delete(marked);
  emit RowsMarked(); // none is any more
}

/// None, after a word about why, when it can't be read.
std::optional<TDataList> TRecipients::ReadFromDisk() {
  TDataList list;
  list.SetCodePage(List().GetCodePage());
  list.SetFormatFlags(ffHeader | ffSideFile);
  const std::string path = List().GetFileName();
  try {
    RunLong("qsImportReading", RowsOfFile(path), [&](TProgress *progress) {
      list.LoadFromFile(path);
      CheckStopped(progress);
    });
    if (!list.LastError().empty()) throw ETovarelle(list.LastError());
    return list;
  } catch (const EAbort &) {
  } catch (const ETovarelle &error) {
    ask_.Tell(error.what(), Picture::Error);
  }
  return std::nullopt;
}

bool TRecipients::TakeReachedFromDisk() {
  if (!campaign_.IsOpen() || !List().GetChangedFromDisk()) return true;
  if (!TakeFlags()) return false;
  List().ClearChangedFromDisk();
  return true;
}

bool TRecipients::TakeFlags() {
  std::optional<TDataList> list = ReadFromDisk();
  if (!list) return false;
  NormaliseColumns(*list, campaign_.Content.Links);
  CorrectAddresses(*list);
  TReachedPeople &reached = campaign_.Reached;
  reached.Remember(*list);
  reached.AddText(ReadFileIfExists(campaign_.Folder + CampaignFile::Reached).value_or(""));
  if (!reached.EmailsDbMerge(List(), campaign_.Folder)) reached.Restore(List());
  return true;
}

// Marks

void TRecipients::MarkLostLetters(TRowView &view) {
  TDataList &list = List();
  const int codePage = campaign_.CodePage();
  list.BeginUpdate();
  view.MarkAll(false);
  for (int i = 0; i < list.GetCount() && codePage != Utf8CodePage; ++i) {
    bool lost = false;
    const TRow row = list.Get(i);
    if (const std::string line = row.Getline(); !IsAscii(line)) EncodeText(line, codePage, &lost);
    if (lost) view.Mark(row, true);
  }
  list.EndUpdate();
  emit RowsMarked();
}

int TRecipients::MarkDest(TRowView &view, unsigned rules) {
  rules &= AddressLists.UsableRules() | MarkRule::Correct;
  TDataList &list = List();
  TMarks marks;
  constexpr unsigned needLists = MarkRule::Blacklist | MarkRule::Bounces | MarkRule::Abuses;
  const std::shared_ptr<const void> lists =
      rules & needLists && AddressLists.Prepare ? AddressLists.Prepare() : nullptr;
  try {
    RunLong("qsCheckingAddresses", list.GetCount(),
            [&, copy = list](TProgress *progress) { marks = FindMarks(copy, rules, AddressLists, progress); });
  } catch (const EAbort &) {
    return 0;
  }
  const int email = list.GetFieldByContent(ContentKind::Email), md5 = list.GetFieldByContent(ContentKind::Md5);
  list.BeginUpdate();
  if (rules & MarkRule::All) view.MarkAll(false);
  for (const TRowId id : marks.Rows) view.Mark(TRow(list, id), true);
  for (const auto &[id, address] : marks.Corrections) { // the same person: who was reached under it stays so
    const TRow row(list, id);
    row.SetField(email, address);
    row.SetField(md5, KeyOfAddress(address, list));
    campaign_.Reached.Remember(row);
  }
  if (!marks.Corrections.empty()) campaign_.Reached.Restore(list);
  list.EndUpdate();
  emit RowsMarked();
  if (rules & MarkRule::Correct)
    ask_.Ask({.text = LocFormat("qsCorrectedAddresses", static_cast<int>(marks.Corrections.size())),
              .caption = Loc("qsDialogCaptionAttention"),
              .picture = Picture::Information});
  return marks.Listed;
}

bool TRecipients::DeleteMarked(const TRowView &view) {
  const std::vector<TRow> rows = view.MarkedRows();
  if (rows.empty() || !MayDelete(NumberToDelete(rows), rows, "qsDeleteSentFromMarked")) return false;
  Delete(rows);
  return true;
}

bool TRecipients::DeleteRows(const std::vector<TRow> &rows, Asking asking) {
  if (rows.empty()) return false;
  const bool matters = rows.size() > 1 || IsSent(rows[0]) || IsTracked();
  if ((matters || asking == Asking::Always) && !MayDelete(NumberToDelete(rows), rows, "qsDeleteSentFromSelection"))
    return false;
  Delete(rows);
  return true;
}

/// `which` tells whom it is about. There is no way back, so Enter means No.
bool TRecipients::MayDelete(const std::string &which, const std::vector<TRow> &rows, const char *questionIfSent) {
  const int sent = List().GetFieldByContent(ContentKind::Sent);
  const bool hasSent = std::any_of(rows.begin(), rows.end(), [&](const TRow &row) { return IsSent(row, sent); });
  const char *question = IsTracked() ? "qsConfirmDeleteDest" : hasSent ? questionIfSent : "qsDeleteThem";
  return ask_.Ask({.text = which + "|" + Loc(question),
                   .caption = Loc("qsDialogCaptionAttention"),
                   .buttons = Buttons::YesNo,
                   .picture = Picture::Question,
                   .buttonCaptions = ButtonTexts::Delete,
                   .defaultButton = Modal::No,
                   .destroys = true})
             .button == Modal::Yes;
}

void TRecipients::Delete(const std::vector<TRow> &rows) {
  TDataList &list = List();
  list.BeginUpdate();
  for (const TRow &row : rows) {
    campaign_.Reached.Remember(row);
    row.SetFlag(RowFlag::ToDelete, true);
  }
  list.Rows().PackToDelete();
  list.EndUpdate();
}

// Rows

void TRecipients::SetCell(const TRow &row, int field, std::string_view text) {
  std::string value = Trim(text);
  const ContentKind kind = List().GetFieldContent(field);
  if (kind == ContentKind::Greeting) {
    const Greeting greeting = GetTCiviliteWithGreetingQV(value);
    if (greeting != Greeting::None || value == GreetingChoices()[0]) value = GetGreetingToWriteInQV(greeting);
  }
  row.SetField(field, value);
  if (kind == ContentKind::Email) AddressChanged(row);
}

void TRecipients::SetCells(const std::vector<TRow> &rows, std::vector<int> fields, std::string_view cells) {
  TDataList &list = List();
  list.BeginUpdate();
  for (size_t i = 0; !cells.empty(); ++i) {
    const std::vector<std::string> values = TakeValues(cells);
    AddColumnsFor(values, fields);
    const TRow row = i < rows.size() ? rows[i] : list.AddLine("");
    for (size_t field = 0; field < values.size(); ++field) SetCell(row, fields[field], values[field]);
  }
  list.EndUpdate();
}

void TRecipients::AddColumnsFor(const std::vector<std::string> &values, std::vector<int> &fields) const {
  while (fields.size() < values.size())
    fields.push_back(List().InsertColumn(-1, FieldType::Str, ContentKind::None, GetNewColCaption(List())));
}

void TRecipients::AddressesChanged() {
  TDataList &list = List();
  list.BeginUpdate();
  for (const TRow row : list.Rows()) AddressChanged(row);
  list.EndUpdate();
}

void TRecipients::AddressChanged(const TRow &row) {
  TDataList &list = List();
  const int sent = list.GetFieldByContent(ContentKind::Sent), md5 = list.GetFieldByContent(ContentKind::Md5);
  const std::string_view address = row.GetField(list.GetFieldByContent(ContentKind::Email));
  const std::string key = TrimView(address).empty() ? "" : KeyOfAddress(address, list);
  if (key == row.GetField(md5)) return;
  campaign_.Reached.Remember(row);
  if (!row.GetField(md5).empty()) row.SetField(sent, "");
  row.SetField(md5, key);
  campaign_.Reached.Restore(row);
}

TRow TRecipients::InsertLines(int index, TPastedRows rows) {
  TDataList &list = List();
  TRow last;
  list.BeginUpdate();
  for (std::string_view lines = rows.Lines; !lines.empty();) {
    const std::vector<std::string> values = TakeValues(lines);
    AddColumnsFor(values, rows.Columns);
    last = list.InsertLine(index < 0 ? -1 : index++, "");
    for (size_t i = 0; i < values.size(); ++i) last.SetField(rows.Columns[i], Trim(values[i]));
    const std::string_view address = last.GetField(list.GetFieldByContent(ContentKind::Email));
    last.SetField(list.GetFieldByContent(ContentKind::Md5), address.empty() ? "" : KeyOfAddress(address, list));
    campaign_.Reached.Remember(last);
    campaign_.Reached.Restore(last);
  }
  list.EndUpdate();
  return last;
}

TRow TRecipients::InsertPerson(const TRow &behind) {
  return List().InsertLine(behind ? List().IndexOf(behind) + 1 : -1, "");
}

void TRecipients::DropIfEmpty(const TRow &row) {
  if (row && row.IsEmpty()) Delete({row});
}

void TRecipients::SetCurrent(const TRow &row) {
  if (row == current_) return;
  current_ = row;
  emit CurrentChanged();
}

void TRecipients::SetSeenView(const TRowView &view) {
  seen_ = &view;
  SetCurrent(view.Chosen);
}

bool TRecipients::EmailsDbMerge(std::span<const std::string> unwritten) {
  const std::shared_ptr<const void> lists = AddressLists.Prepare ? AddressLists.Prepare() : nullptr;
  const TReachedPeople::TStateOf stateOf = [this](std::string_view address) {
    const auto isListed = [&](const TAddressLists::THas &has) { return has && has(address); };
    return isListed(AddressLists.IsInAbusesList)   ? SentState::Abuse
           : isListed(AddressLists.IsInBounceList) ? SentState::Bounced
                                                   : SentState::Sent;
  };
  const bool wasDirty = campaign_.IsDirty();
  try {
    if (!campaign_.Reached.EmailsDbMerge(List(), campaign_.Folder, unwritten, stateOf)) return true;
  } catch (const EFileError &error) {
    ask_.Tell(error.what(), Picture::Error);
    return false;
  }
  return SaveList(wasDirty);
}

bool TRecipients::FreePeople(std::span<const std::string> addresses) {
  const bool wasDirty = campaign_.IsDirty();
  campaign_.Reached.Free(List(), addresses);
  return SaveList(wasDirty);
}

bool TRecipients::SaveList(bool wasDirty) {
  if (!TakeReachedFromDisk()) return false;
  bool saved = false;
  RunLong("qsSavingCampaign", List().GetCount(),
          [&, document = campaign_.Copy()](TProgress *) { saved = document.SaveRecipients(ask_); });
  if (!saved) {
    campaign_.SetDirty(true);
    return false;
  }
  campaign_.RecipientsSaved();
  if (!wasDirty) campaign_.SetDirty(false);
  return true;
}

int TRecipients::UnlockedDestCount() const {
  const int sent = List().GetFieldByContent(ContentKind::Sent);
  int count = 0;
  if (sent >= 0)
    for (const TRow row : List().Rows()) count += row.IsEmptyField(sent);
  return count;
}
