/*
 * Turns a list with any columns into one that sending, tracking and the placeholders of the
 * message can use. NormaliseColumns runs the steps in a fixed order on the list itself: doubled
 * kinds and captions are sorted out, missing columns added, then captions cleaned and made unique
 * again. New columns go to the end, so an index means the same column throughout, and the returned
 * pairs of captions rest on that. ReleaseForeignCaptions isn't among these steps: they claim
 * columns by caption, so it has to run before them to keep a foreign column out.
 */
#include "recipients/ColumnRules.h"
#include "campaign/CampaignDocument.h"
#include "data/ColumnNames.h"
#include "data/DataContents.h"
#include "data/Folding.h"
#include "data/TabFields.h"
#include "recipients/GreetingColumn.h"
#include "recipients/Namesakes.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

/// The caption that the column of this kind has in every list; empty for the others.
std::string FixedCaption(ContentKind kind) {
  switch (kind) {
  case ContentKind::Email: return TDataContents::NameFromContent(kind);
  case ContentKind::Sent: return std::string(SentCaption);
  case ContentKind::Md5: return std::string(Md5Caption);
  default: return "";
  }
}

/// "Envoyé" read or written in some other charset: the "é" became one or two other characters.
bool IsSentCaption(std::string_view caption) {
  constexpr std::string_view whole = "envoy";
  // "Envoyé" leaves "é"; its UTF-8 bytes read as Latin-1 leave "Ã©", two characters; "Envoye" and
  // "Envoy?" pass too. "Envoyer" fails on its "r", and "Envoy" because nothing is left.
  const std::string lower = LowerText(TrimView(caption));
  if (!lower.starts_with(whole)) return false;
  const std::string_view rest = std::string_view(lower).substr(whole.size());
  const auto isSpoilt = [](char c) {
    return static_cast<unsigned char>(c) >= 0x80 || c == '?' || c == 'e' || c == '\'';
  };
  return !rest.empty() && CharacterCount(rest) <= 2 && std::all_of(rest.begin(), rest.end(), isSpoilt);
}

/// Spreadsheets write the flag "True" in the language of their own.
bool IsTranslatedTrue(std::string_view value) {
  for (const std::string_view word : {"VRAI", "WAHR", "VERDADERO", "Yes", "Ja", "Sí", "Si"})
    if (EqualNoCase(TrimView(value), word)) return true;
  return false;
}

/// Of a column with this caption: a single flag makes all of it flags.
bool HoldsSentFlags(const TDataList &list, int field) {
  // Without any flag, the column still passes if its values all mean no: one of "0" and blanks
  // holds flags, one with a remark among them doesn't. A list without rows passes as well.
  bool holdsOther = false;
  for (const TRow row : list.Rows()) {
    const std::string_view value = TrimView(row.GetField(field));
    if (IsSent(row, field) || IsTranslatedTrue(value)) return true;
    const auto isNo = [&](std::string_view word) { return EqualNoCase(value, word); };
    constexpr std::string_view no[] = {"", "0", "False", "Non", "No", "Nein", "FAUX", "FALSCH", "FALSO"};
    holdsOther |= std::none_of(std::begin(no), std::end(no), isNo);
  }
  return !holdsOther;
}

/// Of a column with this caption: somebody else's digests or remarks are no keys of addresses.
bool HoldsKeys(const TDataList &list, int field) {
  // Empty cells don't speak against it, so a column without any value passes.
  for (const TRow row : list.Rows())
    if (!row.IsEmptyField(field) && !IsKeyOfAddress(row.GetField(field))) return false;
  return true;
}

/// They enclose the fields of a message.
bool IsBrace(char c) { return c == '{' || c == '}'; }

int FieldCount(const TRow &row) {
  // Tabs after the last value don't count, those between values do: "a", tab, tab, "b", tab has
  // its last value at index 3 with two tabs before it, which makes 3 fields. A row of nothing but
  // tabs has 0.
  const std::string_view line = row.TabLine();
  const size_t last = line.find_last_not_of('\t');
  return last == std::string_view::npos ? 0 : 1 + static_cast<int>(std::count(line.begin(), line.begin() + last, '\t'));
}

/// The first column with the caption gets the kind; a new one is made when there is none.
bool AddOwnCol(TDataList &list, FieldType type, ContentKind kind, const std::string &caption, int width) {
  // Looks for the caption, not the kind, so a second call adds no second column. A column found
  // this way keeps its place and caption but takes on the type, kind and width given here.
  int field = list.Fields().FindByCaption(caption);
  const bool isNew = field < 0;
  if (isNew) field = list.InsertColumn(-1, type, kind, caption);
  TFieldDef &column = list.Fields()[field];
  setFieldDef(column, type, kind, caption);
  column.Width = width;
  return isNew;
}

constexpr int FlagWidth = 39, Md5Width = 80, DateWidth = 130;

} // namespace

void AddColsForSurplusFields(TDataList &list) {
  int count = 0;
  // The row with the most fields decides how many columns there must be; shorter rows need no
  // filling.
  for (const TRow row : list.Rows()) count = std::max(count, FieldCount(row));
  TTakenCaptions taken(list);
  while (list.GetfieldCount() < count)
    list.InsertColumn(-1, FieldType::Str, ContentKind::None, taken.TakeNumbered(Loc("qsDTL_ChampStr")));
}

void OnlyOneEmailContent(TDataList &list) {
  // The first address column wins and gets the fixed name. Later ones become plain columns and
  // keep their captions unless these equal that name: of three columns "Email", the second becomes
  // "Email_1" and the third "Email_2".
  const std::string name = FixedCaption(ContentKind::Email);
  int found = 0;
  for (TFieldDef &column : list.Fields()) {
    if (column.Content != ContentKind::Email) continue;
    if (found == 0) column.FName = name;
    else {
      column.Content = ContentKind::None;
      if (SameCaption(column.FName, name)) column.FName = name + "_" + std::to_string(found);
    }
    ++found;
  }
}

/// People see the address column as "E-mail", too. Where a list has its keys, messages may know the other one by its name.
static void NumberOtherEmails(TDataList &list) {
  const std::string shown = Loc("qsDTL_fcEmail");
  if (list.GetFieldByContent(ContentKind::Email) < 0 || list.GetFieldByContent(ContentKind::Md5) >= 0) return;
  // Counting starts at 2 because the address column itself is the first one that people see under
  // this name.
  int number = 2;
  for (TFieldDef &column : list.Fields())
    if (column.Content == ContentKind::None && SameCaption(column.FName, shown) &&
        !SameCaption(shown, FixedCaption(ContentKind::Email)))
      column.FName += "_" + std::to_string(number++);
}

void OnlyOneSentContent(TDataList &list) {
  // Kind or caption is enough to be collected. The leftmost column becomes the one with the flags,
  // whatever its caption was.
  std::vector<int> columns;
  for (int i = 0; i < list.GetfieldCount(); ++i)
    if (list.GetFieldContent(i) == ContentKind::Sent || IsSentCaption(list.getFieldCaption(i))) columns.push_back(i);
  if (columns.empty()) return;
  const int first = columns.front();
  setFieldDef(list.Fields()[first], FieldType::Int, ContentKind::Sent, SentCaption);
  // Must come before the flags are joined: the joining asks IsSent, not IsTranslatedTrue.
  for (const TRow row : list.Rows())
    for (const int column : columns)
      if (!row.IsEmptyField(column) && IsTranslatedTrue(row.GetField(column))) row.SetField(column, "1");
  // A row already sent by the first column keeps its value there; otherwise a flag from a later
  // column is copied over. The later column then stays as plain text with its old caption, and
  // OnlyOneSameCaption has to rename it if that is a double.
  for (size_t i = 1; i < columns.size(); ++i) {
    for (const TRow row : list.Rows())
      if (!IsSent(row, first) && IsSent(row, columns[i])) row.SetField(first, std::string(row.GetField(columns[i])));
    setFieldDef(list.Fields()[columns[i]], FieldType::Str, ContentKind::None, list.getFieldCaption(columns[i]));
  }
}

void OnlyOneSameCaption(TDataList &list) {
  const auto bearsFixed = [&](int field) {
    return SameCaption(list.getFieldCaption(field), FixedCaption(list.GetFieldContent(field)));
  };
  TTakenCaptions taken;
  // Captions that columns bear by their kind are taken first, so in a clash the other column is
  // renamed, even if it stands further left. "Email" is taken even when there is no address column
  // yet: AddEmailCol can then give it out without making a double.
  taken.Take(FixedCaption(ContentKind::Email));
  std::vector<int> free;
  for (int i = 0; i < list.GetfieldCount(); ++i)
    bearsFixed(i) ? void(taken.Take(list.getFieldCaption(i))) : free.push_back(i);
  for (const int i : free)
    if (const std::string own = list.getFieldCaption(i); !taken.Take(own))
      list.Fields()[i].FName = taken.TakeNumbered(own, 0);
}

void NoSpaceInColumns(TDataList &list) {
  for (TFieldDef &column : list.Fields()) {
    // "{Code postal}" becomes "Code_postal". Different captions can become equal here, so
    // uniqueness has to be restored afterwards.
    column.FName = Replace(column.GetCaption(), " ", "_");
    std::erase_if(column.FName, IsBrace);
  }
  // Built from the cleaned captions, not the old ones. A caption of nothing but braces is empty by
  // now and gets a numbered one.
  TTakenCaptions taken(list);
  for (TFieldDef &column : list.Fields())
    if (column.FName.empty()) column.FName = taken.TakeNumbered(Loc("qsDTL_ChampStr"));
}

bool AddSentCol(TDataList &list) {
  return AddOwnCol(list, FieldType::Int, ContentKind::Sent, std::string(SentCaption), FlagWidth);
}

bool AddMD5Col(TDataList &list) {
  return AddOwnCol(list, FieldType::Str, ContentKind::Md5, std::string(Md5Caption), Md5Width);
}

bool AddEmailCol(TDataList &list, const TChooseEmailColumn &choose) {
  const std::string name = FixedCaption(ContentKind::Email);
  int field = list.Fields().FindByCaption(name);
  const bool isNew = field < 0;
  // Asked just when no column is called "Email" and there are columns to choose from. No answer
  // leads to a new, empty column. The result is true even if an existing column was chosen, since
  // none had the name before.
  if (isNew && choose && list.GetfieldCount() > 0) field = choose(list).value_or(-1);
  if (field < 0) field = list.InsertColumn(-1, FieldType::Str, ContentKind::Email, name);
  setFieldDef(list.Fields()[field], FieldType::Str, ContentKind::Email, name);
  return isNew;
}

bool AddLinksCols(TDataList &list, const TTrackedLinks &links) {
  constexpr int most = 151; // no send follows more
  // Above the limit no link gets columns at all, not just the surplus ones.
  if (links.GetTrackedLinksActiveCount(false) > most) return false;
  bool added = false;
  for (const TTrackedLink &link : links.Items()) {
    // A link that is no longer tracked keeps its columns as long as it has hits, and the one for
    // openings gets them in any case.
    if (!link.Tracked && link.Hits == 0 && link.LinkId != TTrackedLinks::OpeningId) continue;
    const std::string id = std::to_string(link.LinkId);
    // Written with |= so that each call runs even when a column was added before. Link 12 gets
    // "12", "FirstDate[12]" and "LastDate[12]".
    added |= AddOwnCol(list, FieldType::Bool, ContentKind::TrackedLink, id, FlagWidth);
    added |= AddOwnCol(list, FieldType::Str, ContentKind::FirstHitDate, "FirstDate[" + id + "]", DateWidth);
    added |= AddOwnCol(list, FieldType::Str, ContentKind::LastHitDate, "LastDate[" + id + "]", DateWidth);
  }
  return added;
}

void ReleaseForeignCaptions(TDataList &list, const TTrackedLinks &links) {
  for (int field = 0; field < list.GetfieldCount(); ++field) {
    TFieldDef &column = list.Fields()[field];
    // A number is the caption of a hit column, so it is foreign just when no link has that id.
    const bool isNumber = IsMinusDigit(column.FName) && !links.FindId(static_cast<int32_t>(converttoint(column.FName)));
    if (column.Content == ContentKind::Greeting && IsColumnOfJobTitles(list, field)) column.Content = ContentKind::None;
    // The old caption stays readable behind the new beginning: "2024" now ends in "_2024" and is
    // no bare number any more, so the steps that look for captions pass it by.
    if (isNumber || (IsSentCaption(column.FName) && !HoldsSentFlags(list, field)) ||
        (SameCaption(column.FName, Md5Caption) && !HoldsKeys(list, field)))
      setFieldDef(column, FieldType::Str, ContentKind::None, Loc("qsDTL_ChampStr") + "_" + column.FName);
  }
}

TEquivNames NormaliseColumns(TDataList &list, const TTrackedLinks &links, const TChooseEmailColumn &choose) {
  list.BeginUpdate();
  AddColsForSurplusFields(list);
  TEquivNames names;
  // Noted after the surplus columns were made, so these count with the captions just given to
  // them. Columns added further down get an empty Initial when the vector is enlarged to the final
  // count.
  for (const TFieldDef &column : list.Fields()) names.push_back({column.GetCaption(), ""});
  OnlyOneEmailContent(list);
  NumberOtherEmails(list);
  OnlyOneSentContent(list);
  OnlyOneSameCaption(list);
  AddSentCol(list);
  AddLinksCols(list, links);
  AddMD5Col(list);
  NoSpaceInColumns(list);
  OnlyOneSameCaption(list); // "Code postal" and "Code_postal" are one now
  // Comes when the other captions are final, so that whoever is asked chooses among those that
  // stay. The chosen column's new name still gets into the pairs, which are completed after this.
  AddEmailCol(list, choose);
  NoteNames(list);
  names.resize(static_cast<size_t>(list.GetfieldCount()));
  for (int i = 0; i < list.GetfieldCount(); ++i) names[static_cast<size_t>(i)].Modified = list.getFieldCaption(i);
  list.EndUpdate();
  return names;
}

bool IsReservedCaption(std::string_view caption) {
  // These are the forms that AddLinksCols, AddSentCol and AddMD5Col look for: a column that a
  // person named "12" or "LastDate[12]" would be taken for that of a link.
  return std::any_of(caption.begin(), caption.end(), IsBrace) || IsMinusDigit(caption) ||
         BeginsNoCase(caption, "ref_") || IsSentCaption(caption) || SameCaption(caption, Md5Caption) ||
         BeginsNoCase(caption, "FirstDate[") || BeginsNoCase(caption, "LastDate[");
}

std::vector<int> PlaceholderColumns(const TCustomDataList &list) {
  std::vector<int> columns;
  // A column with the caption of the sent flag is left out even when its kind doesn't mark it as
  // the program's own.
  for (int i = 0; i < list.GetfieldCount(); ++i)
    if (!list.Fields()[i].IsOwn() && !SameCaption(list.getFieldCaption(i), SentCaption)) columns.push_back(i);
  return columns;
}
