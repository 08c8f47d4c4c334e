/*
 * Pairs the columns of a source list with those of a target list, and finally creates the target
 * columns that are still missing. The constructor makes a pair for each target column that the
 * program doesn't fill and matches them automatically; people then change the pairs by index.
 * Pairs for new columns are appended behind these. MakeColumns turns them into real columns and
 * returns the source for each target column.
 */
#include "data/ColumnPairs.h"
#include "data/ColumnNames.h"
#include "data/Folding.h"
#include "shared/Loc.h"
#include <algorithm>
#include <iterator>
#include <string_view>

namespace {

/// Sending, tracking and the deliverability lists fill these themselves.
bool IsFilledByProgram(const TFieldDef &column) { return column.IsOwn() || column.InContent(BlocklistKinds); }

std::string ComparedName(const TFieldDef &column) {
  std::string name;
  AppendFolded(name, column.GetCaption());
  // Separators are dropped so that spellings such as "customer_no" and "Customer-No." compare
  // equal.
  std::erase_if(name, [](char c) { return std::string_view(" _-.").find(c) != std::string_view::npos; });
  return name;
}

/// In one language; empty for others.
std::string_view WhoIsNumbered(std::string_view word) {
  constexpr std::string_view customers[] = {"customer", "cust", "client", "cliente", "kunden", "kunde", "kd"},
                             members[] = {"member", "membre", "adherent", "socio", "mitglieds", "mitglied"};
  if (std::ranges::find(customers, word) != std::end(customers)) return customers[0];
  return std::ranges::find(members, word) != std::end(members) ? members[0] : "";
}

/// "Kunden-Nr." is "Kundennummer" and "Customer ID", and "N° client" is "Client no.".
std::string WithOneWordForNumbers(const std::string &name) {
  // Gives a common form: "kundennr" and "clientno" both become "customer#". An owner that isn't in
  // the lists keeps its name, so "invoiceno" becomes "invoice#".
  const auto numbered = [](const std::string &who) {
    const std::string_view known = WhoIsNumbered(who);
    return (known.empty() ? who : std::string(known)) + "#";
  };
  constexpr std::string_view id = "id";
  // "id" counts as a number only behind a known word for customers or members, because many
  // ordinary words end with it: "paid" stays as it is.
  if (name.ends_with(id) && !WhoIsNumbered(name.substr(0, name.size() - id.size())).empty())
    return numbered(name.substr(0, name.size() - id.size()));
  // Longer words stand before those they begin with. At the start of "numeroclient", "num" would
  // otherwise match first and leave "eroclient" instead of "client".
  constexpr std::string_view words[] = {"nummer", "number", "numero", "num", "nro", "nbr", "nr", "no", "n°", "nº", "#"};
  for (const std::string_view word : words)
    if (name.ends_with(word)) return numbered(name.substr(0, name.size() - word.size()));
  for (const std::string_view word : words)
    if (name.starts_with(word)) return numbered(name.substr(word.size()));
  return name;
}

std::vector<std::string> ComparedNames(const TCustomDataList &list) {
  std::vector<std::string> names;
  for (const TFieldDef &column : list.Fields()) names.push_back(ComparedName(column));
  return names;
}

} // namespace

TColumnPairs::TColumnPairs(const TCustomDataList &target, const TCustomDataList &source)
    : target_(target), source_(source) {
  for (int field = 0; field < target.GetfieldCount(); ++field)
    if (!IsFilledByProgram(target.Fields()[field])) pairs_.push_back({field, Nothing});
  AutoMatchingSourceToTargetFields();
}

void TColumnPairs::AutoMatchingSourceToTargetFields() {
  // Pairs for new columns keep their source, and must do so before Unused is called, so that the
  // matching doesn't give these sources away a second time.
  for (TPair &pair : pairs_)
    if (pair.Target != New) pair.Source = Nothing;
  std::vector<int> unused = Unused();
  // One pass over the pairs that are still empty. A source leaves unused as soon as it is taken,
  // so it fills one pair at most, and earlier passes have precedence over later ones.
  const auto match = [&](const auto &isSame) {
    for (TPair &pair : pairs_) {
      if (pair.Target == New || pair.Source != Nothing) continue;
      const auto found =
          std::find_if(unused.begin(), unused.end(), [&](int source) { return isSame(pair.Target, source); });
      if (found == unused.end()) continue;
      pair.Source = *found;
      unused.erase(found);
    }
  };
  std::vector<std::string> targets = ComparedNames(target_), sources = ComparedNames(source_);
  // Suppose the target column holds addresses, a source column merely has its name, and another
  // source column has the address content. The name is then refused, so that the last pass can
  // pair the column with the content.
  const auto isOnlyCalledSo = [this](int target, int source) { // beside the column that really has these values
    const ContentKind kind = target_.GetFieldContent(target);
    return kind != ContentKind::None && source_.GetFieldContent(source) == ContentKind::None &&
           source_.GetFieldByContent(kind) >= 0;
  };
  const auto hasSameName = [&](int target, int source) {
    return targets[static_cast<size_t>(target)] == sources[static_cast<size_t>(source)] &&
           !isOnlyCalledSo(target, source);
  };
  match(hasSameName);
  // Rewrites the names in place for the second pass; hasSameName refers to these vectors and sees
  // the new forms. Exact names have been matched by then and win over this looser comparison.
  for (std::vector<std::string> *names : {&targets, &sources})
    std::ranges::transform(*names, names->begin(), WithOneWordForNumbers);
  match(hasSameName);
  match([this](int target, int source) {
    const ContentKind kind = target_.GetFieldContent(target);
    return kind != ContentKind::None && kind == source_.GetFieldContent(source);
  });
}

void TColumnPairs::Choose(int pair, int source) {
  pairs_.at(static_cast<size_t>(pair)).Source = source;
  // Removes the new column that was to take the same source. New pairs stand behind the others, so
  // the index of this pair stays valid. Nothing is excluded, or new columns that are still empty
  // would vanish.
  if (pairs_[static_cast<size_t>(pair)].Target != New && source != Nothing) std::erase(pairs_, TPair{New, source});
}

std::vector<int> TColumnPairs::Choices(int pair, bool all) const {
  const int own = pairs_.at(static_cast<size_t>(pair)).Source;
  const std::vector<int> unused = Unused();
  std::vector<int> choices;
  // The binary search works because Unused lists the places in ascending order. The pair's own
  // source is offered too, although it counts as used.
  for (int field = 0; field < source_.GetfieldCount(); ++field)
    if (!IsFilledByProgram(source_.Fields()[field]) &&
        (all || field == own || std::binary_search(unused.begin(), unused.end(), field)))
      choices.push_back(field);
  return choices;
}

std::vector<int> TColumnPairs::Unused() const {
  std::vector<int> unused;
  for (int field = 0; field < source_.GetfieldCount(); ++field)
    if (!IsFilledByProgram(source_.Fields()[field]) &&
        std::none_of(pairs_.begin(), pairs_.end(), [field](const TPair &pair) { return pair.Source == field; }))
      unused.push_back(field);
  return unused;
}

int TColumnPairs::AddOneCol() {
  pairs_.push_back({});
  return static_cast<int>(pairs_.size()) - 1;
}

int TColumnPairs::AddAllCols() {
  const std::vector<int> unused = Unused();
  for (const int source : unused) pairs_.push_back({New, source});
  return static_cast<int>(unused.size());
}

bool TColumnPairs::DelDestCol(int pair) {
  // The index must be that of an existing pair. Later pairs move down by one after the removal.
  const auto place = pairs_.begin() + pair;
  if (place->Target != New) return false;
  pairs_.erase(place);
  return true;
}

bool TColumnPairs::IsEmpty() const {
  return std::all_of(pairs_.begin(), pairs_.end(), [](const TPair &pair) { return pair.Source == Nothing; });
}

bool TColumnPairs::AllNeededFieldsAssociated() const {
  const int address = target_.GetFieldByContent(ContentKind::Email);
  return !NeedsAddress || std::any_of(pairs_.begin(), pairs_.end(), [&](const TPair &pair) {
    if (pair.Source == Nothing) return false;
    // If the target has an address column, that very column must be filled. If it has none, it is
    // enough that some pair brings the source's address column along.
    return address >= 0 ? pair.Target == address : source_.GetFieldContent(pair.Source) == ContentKind::Email;
  });
}

// Expects the list that the pairs were made for, since their targets are places in it. Each pair
// gets the place of its new column and is no longer New, so a second call doesn't create it again.
std::vector<int> TColumnPairs::MakeColumns(TCustomDataList &target) {
  const bool hasEmail = target.GetFieldByContent(ContentKind::Email) >= 0;
  // Also takes in the captions made in this loop, so two new columns can't get the same one.
  TTakenCaptions taken(target);
  target.BeginUpdate();
  for (TPair &pair : pairs_) {
    if (pair.Target != New || pair.Source == Nothing) continue;
    const TFieldDef &source = source_.Fields()[pair.Source];
    std::string caption = source.GetCaption();
    std::replace(caption.begin(), caption.end(), ' ', '_');
    const bool looksLikeEmail = hasEmail && SameCaption(caption, Loc("qsDTL_fcEmail")); // so people see the other
    const bool isSecondEmail = hasEmail && source.Content == ContentKind::Email;
    // A caption like that of the existing address column is numbered from 2, such as "Email_2" for
    // "Email". Others keep theirs if it is free, and get a general numbered one if not. A second
    // address column loses its content kind, so the list keeps the address column it had.
    pair.Target = target.InsertColumn(-1, source.Type, isSecondEmail ? ContentKind::None : source.Content,
                                      looksLikeEmail        ? taken.TakeNumbered(caption, 2)
                                      : taken.Take(caption) ? caption
                                                            : taken.TakeNumbered(Loc("qsDTL_ChampStr")));
    TFieldDef &made = target.Fields()[pair.Target];
    made.Width = source.Width;
    made.ContentOption = source.ContentOption;
    made.HasNames = source.HasNames;
  }
  target.EndUpdate();
  // Sized after the insertions, so the new columns have their places too. Target columns without a
  // source, and those that no pair covers, stay Nothing; new pairs that were never filled made no
  // column and are skipped.
  std::vector<int> sources(static_cast<size_t>(target.GetfieldCount()), Nothing);
  for (const TPair &pair : pairs_)
    if (pair.Target != New) sources[static_cast<size_t>(pair.Target)] = pair.Source;
  return sources;
}
