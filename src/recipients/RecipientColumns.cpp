/*
 * Turns a person's wishes about columns into changes of the recipient list. A change of the list
 * runs inside a TListHistory::TStep, so that undo can take it back; a rename also goes through the
 * campaign, where captions serve as placeholders. Columns are passed as indexes, which hold until
 * a column is inserted or deleted before them, so after such an insertion the column is looked up
 * again by its content. Greetings are written into a copy of the list, which then replaces the
 * list in one step.
 */
#include "recipients/RecipientColumns.h"
#include "data/ChangedCopy.h"
#include "data/ColumnNames.h"
#include "data/DataContents.h"
#include "data/Folding.h"
#include "data/RowsWhere.h"
#include "recipients/ColumnRules.h"
#include "recipients/GreetingColumn.h"
#include "recipients/Placeholders.h"
#include "shared/Acts.h"
#include "shared/Greetings.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <memory>
#include <utility>

namespace {

// MissingContents returns them in this order. The user fields have to stay side by side, since it
// looks at the last entry alone to see whether one of them is already in.
constexpr ContentKind Offered[] = {ContentKind::Email,        ContentKind::Greeting,   ContentKind::FirstName,
                                   ContentKind::LastName,     ContentKind::Company,    ContentKind::Phone,
                                   ContentKind::Fax,          ContentKind::Mobile,     ContentKind::Address,
                                   ContentKind::ExtraAddress, ContentKind::City,       ContentKind::Zip,
                                   ContentKind::Country,      ContentKind::UserField1, ContentKind::UserField2,
                                   ContentKind::UserField3,   ContentKind::UserField4, ContentKind::Comments};

/// Answers to the question whether greetings are written for first names, as the campaign keeps them.
enum GreetingAnswer { AskGreetings = 0, FillGreetings = 1, LeaveGreetings = 2 };

TActQuestion GreetingQuestion() {
  const auto text = [](Greeting greeting) { return GetGreetingToWriteInQV(greeting); };
  return {.text =
              LocFormat("qsCalculGreetingMsg", text(Greeting::Man), text(Greeting::Woman), text(Greeting::ManOrWoman)),
          .caption = Loc("qsCalculGreetingTitle"),
          .acts = {"qsFillIn"},
          .enterLeaves = true};
}

} // namespace

int TRecipientColumns::ColumnInsertion(const std::string &caption, ContentKind kind, int position) {
  const TListHistory::TStep step(recipients_.History);
  const int field =
      List().InsertColumn(position, FieldType::Str, kind, caption.empty() ? GetNewColCaption(List()) : caption);
  if (kind == ContentKind::Greeting) InitEnumsGreetingColumn(List());
  return field;
}

bool TRecipientColumns::ColumnDeletion(int field) {
  const std::string caption = List().getFieldCaption(field), used = UsedPlaceholders(campaign_, {caption});
  const TActQuestion question{.text = LocFormat("qsReallyWantToDeleteCol", caption) +
                                      (used.empty() ? "" : "||" + LocFormat("qsMessageUsesCol", used)),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsdestroy"},
                              .destroys = true};
  if (!AskAct(ask_, question) || List().Fields()[field].IsOwn()) return false;
  Delete({field});
  return true;
}

// Expects the indexes in ascending order and takes them from the back: of {2, 5}, column 5 goes
// first and 2 keeps its place, whereas deleting 2 first would turn 5 into 4. One step covers them,
// so one undo brings them all back.
void TRecipientColumns::Delete(const std::vector<int> &fields) {
  const TListHistory::TStep step(recipients_.History);
  for (auto field = fields.rbegin(); field != fields.rend(); ++field) List().DeleteColumn(*field);
}

bool TRecipientColumns::DeleteAllColumns() {
  std::vector<int> fields = PlaceholderColumns(List());
  std::erase_if(fields, [this](int field) { return List().GetFieldContent(field) == ContentKind::Email; });
  if (fields.empty()) return false;
  std::vector<std::string> captions;
  for (const int field : fields) captions.push_back(List().getFieldCaption(field));
  const std::string used = UsedPlaceholders(campaign_, captions);
  const TActQuestion question{.text = LocFormat("qsConfirmDeleteAllFields", static_cast<int>(fields.size())) +
                                      (used.empty() ? "" : "||" + LocFormat("qsMessageUsesCol", used)),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsdestroy"},
                              .destroys = true};
  if (!AskAct(ask_, question)) return false;
  List().BeginUpdate();
  Delete(fields);
  List().EndUpdate();
  return true;
}

std::vector<ContentKind> TRecipientColumns::MissingContents() const {
  std::vector<ContentKind> missing;
  for (const ContentKind kind : Offered) {
    // If UserField1 has a column and the others have none, UserField2 gets in; UserField3 and
    // UserField4 then find it at the end of `missing` and are left out. Comments can still follow.
    const bool isAnother = IsUserField(kind) && !missing.empty() && IsUserField(missing.back());
    if (!isAnother && List().GetFieldByContent(kind) < 0) missing.push_back(kind);
  }
  return missing;
}

int TRecipientColumns::AddContent(ContentKind kind) {
  const auto joined = [](const std::string &words) { return ::Replace(words, " ", "_"); };
  std::string caption = joined(TDataContents::NameFromContent(kind));
  if (IsUserField(kind)) {
    // The number is the first free one and doesn't depend on the kind: UserField3 gets 1 when no
    // column has that caption yet.
    const std::string word = joined(Loc("qsUserField")) + "_";
    int number = 1;
    while (!CanMakeColWithCaption(word + std::to_string(number), List())) ++number;
    caption = word + std::to_string(number);
  } else if (!CanMakeColWithCaption(caption, List())) {
    caption.clear(); // a free one
  }
  return ColumnInsertion(caption, kind, -1);
}

/// The first "Champ_<n>" that is free, from 0.
std::string TRecipientColumns::FreeFieldWord() const {
  for (int number = 0;; ++number)
    if (std::string word = Loc("qsDTL_ChampStr") + "_" + std::to_string(number); CanMakeColWithCaption(word, List()))
      return word;
}

// An existing column is returned before a step is opened, so asking again changes nothing. A new
// one goes in at 0 and moves the others by one; indexes fetched earlier no longer fit, and its own
// is looked up after NormaliseColumns.
int TRecipientColumns::CreateDataField(ContentKind kind) {
  if (const int field = List().GetFieldByContent(kind); field >= 0) return field;
  TFieldDef column;
  column.Content = kind;
  const std::string caption = ::Replace(column.GetCaption(), " ", "_");
  const TListHistory::TStep step(recipients_.History);
  List().InsertColumn(0, FieldType::Str, kind, CanMakeColWithCaption(caption, List()) ? caption : FreeFieldWord());
  NormaliseColumns(List(), campaign_.Content.Links);
  return List().GetFieldByContent(kind);
}

// Naming

bool TRecipientColumns::ColumnProperties(int field) {
  if (!recipients_.Dialogs || List().Fields()[field].IsOwn()) return false;
  const std::optional<TColumnNaming> naming = AskNaming(field);
  if (!naming) return false;
  Rename(field, *naming);
  return true;
}

/// Until the answer can be used; none when nothing is to change.
std::optional<TColumnNaming> TRecipientColumns::AskNaming(int field) {
  const TColumnNaming old{List().getFieldCaption(field), List().GetFieldContent(field)};
  const auto goesOn = [&](const std::string &text, const char *act) {
    return AskAct(ask_, {.text = text, .caption = Loc("qsDialogCaptionAttention"), .acts = {act}}).has_value();
  };
  const auto refuse = [&](const std::string &text) {
    ask_.Ask({.text = text, .caption = Loc("qsDialogCaptionAttention"), .picture = Picture::Error});
  };
  const std::string email = TDataContents::NameFromContent(ContentKind::Email), shown = Loc("qsDTL_fcEmail");
  // Keeps the last answer, so that after a refusal the dialog opens with what was typed, not with
  // the old name.
  TColumnNaming naming = old;
  for (;;) {
    const std::optional<TColumnNaming> answer = recipients_.Dialogs->NameColumn(naming);
    if (!answer) return std::nullopt;
    // Outer spaces go and inner ones become underscores: " First name " is tested and kept as
    // "First_name".
    naming = {::Replace(Trim(answer->Name), " ", "_"), answer->Kind};
    const bool toEmail = naming.Kind == ContentKind::Email;
    // The address column has a fixed caption, so the typed name is dropped. If the column holds
    // the addresses already, nothing is to change; otherwise a yes is needed, because ChangeNames
    // takes the role away from the column that has it.
    if (toEmail) {
      if (old.Kind == ContentKind::Email || !goesOn(LocFormat("qsNamingColToEmail", shown), "qsContinue"))
        return std::nullopt;
      naming.Name = email;
      return naming;
    }
    if (naming.Name.empty() || IsReservedCaption(naming.Name)) {
      refuse(LocFormat("qsColnameError", naming.Name));
    } else if (SameCaption(naming.Name, email) || SameCaption(naming.Name, shown)) {
      refuse(LocFormat("qsNamingColEmailForEmail", naming.Name));
    } else if (naming.Name == old.Name) {
      return naming.Kind != old.Kind ? std::optional(naming) : std::nullopt;
    } else {
      const int taken = List().Fields().FindByCaption(naming.Name);
      // The search may find this very column, and then nobody else has the name. If another has
      // it, a yes leads to the next round and anything else gives up.
      if (taken < 0 || taken == field) return naming;
      if (!goesOn(Loc("qsNamingColExists"), "qsChooseOtherName")) return std::nullopt;
    }
  }
}

void TRecipientColumns::Rename(int field, const TColumnNaming &naming) {
  // Pending edits are flushed before the names are replaced, or a text still being edited could
  // bring the old name back.
  emit campaign_.FlushEdits();
  ChangeNames(field, naming);
  campaign_.SetDirty(true);
  emit recipients_.DestFileChanged();
}

void TRecipientColumns::ChangeNames(int field, const TColumnNaming &naming) {
  // From the names that the message has now to the others, with each undo and redo.
  const auto others = std::make_shared<TEquivNames>();
  // `others` is empty here and filled at the end; the shared pointer lets the action see the pairs
  // later. After a rename from A to B it holds (B, A): undo replaces B with A and turns the pair
  // round, so that redo replaces A with B. The campaign is held by reference and has to outlive
  // the history.
  const TListHistory::TStep step(recipients_.History, [&campaign = campaign_, others] {
    return [&campaign, others] {
      ReplaceEverywhereNewNames(campaign, *others);
      for (auto &[initial, modified] : *others) std::swap(initial, modified);
    };
  });
  TDataList &list = List();
  // All captions are noted before and after, matched by index, because a former address column is
  // renamed along with `field`. No column may be added, removed or moved in between.
  TEquivNames names(static_cast<size_t>(list.GetfieldCount()));
  for (int i = 0; i < list.GetfieldCount(); ++i) names[static_cast<size_t>(i)].Initial = list.getFieldCaption(i);
  const bool changesAddresses = naming.Kind == ContentKind::Email;
  const ContentKind oldKind = list.GetFieldContent(field);

  // A content belongs to one column, so the former holder gives it up first. None is exempt: many
  // columns may have it.
  const int same = naming.Kind == ContentKind::None ? -1 : list.GetFieldByContent(naming.Kind);
  if (same >= 0 && same != field) {
    TFieldDef &other = list.Fields()[same];
    // The caption of the addresses passes to the new column. The old one gets a free word before
    // that, or two columns would have one name.
    if (changesAddresses) other.FName = FreeFieldWord();
    other.Content = ContentKind::None;
    ClearEnum(other);
  }
  TFieldDef &column = list.Fields()[field];
  column.FName = naming.Name;
  column.Content = naming.Kind;
  // Has to come before InitEnumsGreetingColumn: if the content stays Greeting, clearing afterwards
  // would wipe the values just set.
  if (oldKind == ContentKind::Greeting) ClearEnum(column);
  InitEnumsGreetingColumn(list);

  for (int i = 0; i < list.GetfieldCount(); ++i) names[static_cast<size_t>(i)].Modified = list.getFieldCaption(i);
  ReplaceEverywhereNewNames(campaign_, names);
  for (const auto &[initial, modified] : names) others->push_back({modified, initial});
  // Passes on which column held the addresses before, or -1 when there was none or it is still the
  // same.
  if (changesAddresses) recipients_.AddressesChanged(same == field ? -1 : same);
}

// Greetings

bool TRecipientColumns::AskToFillGreetings() { return AskAct(ask_, GreetingQuestion()).has_value(); }

/// The campaign remembers the answer when the person wants it to.
bool TRecipientColumns::MayFillGreetings() {
  // A remembered answer settles the matter without a question. A fresh one, yes or no, is stored
  // only if `noMore` comes back true.
  const int kept = campaign_.Preferences.NoMoreGreeting;
  if (kept != AskGreetings) return kept == FillGreetings;
  TActQuestion question = GreetingQuestion();
  question.leave = "qsKeepTitles"; // the list is grouped by them in any case
  question.noMoreText = Loc("NoMoreCaption4Greetings");
  bool noMore = false;
  question.noMore = &noMore;
  const bool fills = AskAct(ask_, question).has_value();
  if (noMore)
    campaign_.ChangePreferences(
        [&](TCampaignPreferences &settings) { settings.NoMoreGreeting = fills ? FillGreetings : LeaveGreetings; });
  return fills;
}

int TRecipientColumns::ChooseFirstNameColumn() {
  std::vector<std::string> captions;
  std::vector<int> columns = PlaceholderColumns(List());
  std::erase(columns, List().GetFieldByContent(ContentKind::Email)); // or nobody would have an address any more
  // The dialog answers with an index into `captions`, so both vectors must run in parallel. Of
  // columns 1, 2 and 4 with the address in 1, the person sees two, and choice 1 means column 4.
  for (const int column : columns) captions.push_back(List().getFieldCaption(column));
  if (!recipients_.Dialogs) return -1;
  const auto chosen =
      recipients_.Dialogs->ShowSelectColmunDest(captions, Loc("qsSelectColumnDestMsg"), Loc("qsSelectColumnDestTitle"));
  if (!chosen) return -1;
  const int field = columns.at(static_cast<size_t>(*chosen));
  const TListHistory::TStep step(recipients_.History);
  List().Fields()[field].Content = ContentKind::FirstName;
  return field;
}

std::optional<TRecipientColumns::TNewColumn> TRecipientColumns::PlaceForGreetings() {
  int firstName = List().GetFieldByContent(ContentKind::FirstName);
  if (firstName < 0) firstName = ChooseFirstNameColumn();
  if (firstName < 0) return std::nullopt;
  std::string caption = ::Replace(Loc("qsDTL_fcGreeting"), " ", "_");
  if (ExistColumnWithThisName(List(), caption)) {
    caption = GetNextFreeColumnNameFrom(List(), caption);
    const TActQuestion question{.text = LocFormat("qsNewColumnNameGreetingMsg", caption),
                                .caption = Loc("qsNewColumnNameGreetingTitle"),
                                .acts = {"qsCreate"}};
    if (!AskAct(ask_, question)) return std::nullopt;
  }
  return TNewColumn{caption, firstName};
}

int TRecipientColumns::UpdateGreetingColumn(bool force, const TRowList &rows) {
  std::optional<TNewColumn> column;
  const int known = List().GetFieldByContent(ContentKind::Greeting);
  const bool hasTitles = known >= 0 && IsColumnOfJobTitles(List(), known);
  if (known < 0 || hasTitles) {
    if (!force && !AskToFillGreetings()) return -1;
    // The column with the titles stays in the list but gives up its content, which the new column
    // is to carry.
    if (hasTitles) {
      const TListHistory::TStep step(recipients_.History);
      List().Fields()[known].Content = ContentKind::None;
      ClearEnum(List().Fields()[known]);
    }
    column = PlaceForGreetings();
    if (!column) return -1;
  } else if (List().GetFieldByContent(ContentKind::FirstName) < 0 || (!force && !MayFillGreetings())) {
    return known;
  }
  TRowList meant(List());
  meant.Assign(rows); // a window's may change meanwhile
  // The new column and the greetings go into the copy first, so the list gets them together or not
  // at all.
  const auto filled = ChangedCopy(List(), ask_, [&](TDataList &copy) {
    if (column) {
      copy.InsertColumn(column->Place, FieldType::Str, ContentKind::Greeting, column->Caption);
      InitEnumsGreetingColumn(copy);
    }
    TRowList same(copy);
    // A TRow is tied to its table, so the same rows are found in the copy by their Id.
    for (const TRow row : meant) same.Append(TRow(copy, row.Id()));
    UpdateGreetingColumnWithFirstName(copy, same);
  });
  // A refill that changes no line opens no step. A new column is taken over in any case.
  if (filled && (column || !HasSameLines(List(), *filled))) {
    const TListHistory::TStep step(recipients_.History);
    List().ReturnTo(*filled);
  }
  return List().GetFieldByContent(ContentKind::Greeting);
}
