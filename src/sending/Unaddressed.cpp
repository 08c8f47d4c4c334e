#include "sending/Unaddressed.h"
#include "data/RowsWhere.h"
#include "data/SentState.h"
#include "sending/RecipientWalk.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <unordered_set>

namespace {

constexpr int MostNames = 1000;

/// Columns that the program fills.
bool IsKept(ContentKind kind) {
  return kind == ContentKind::TrackedLink || (kind >= ContentKind::Sent && kind <= ContentKind::CrmGroup) ||
         kind >= ContentKind::AbuseDate;
}

std::string Joined(const TRow &row, const std::vector<int> &columns, size_t most) {
  std::string text;
  for (const int column : columns)
    if (const std::string_view value = TrimView(row.GetField(column)); !value.empty() && most > 0) {
      text.append(text.empty() ? "" : " ").append(value);
      --most;
    }
  return text;
}

std::string NameOf(const TRow &row, int email, const std::string &address) {
  const TCustomDataList &list = row.Table();
  std::vector<int> others;
  for (int column = 0; column < list.GetfieldCount(); ++column)
    if (column != email && !IsKept(list.GetFieldContent(column))) others.push_back(column);
  std::string name =
      Joined(row, {list.GetFieldByContent(ContentKind::FirstName), list.GetFieldByContent(ContentKind::LastName)}, 2);
  if (name.empty()) name = Joined(row, others, address.empty() ? 3 : 1);
  return name.empty() ? address : address.empty() ? name : name + " (" + address + ")";
}

} // namespace

bool IsBlank(const TRow &row) {
  for (int column = 0; column < row.Table().GetfieldCount(); ++column)
    if (!TrimView(row.GetField(column)).empty() && !IsKept(row.Table().GetFieldContent(column))) return false;
  return true;
}

std::string NameOf(const TRow &row) {
  const int email = row.Table().GetFieldByContent(ContentKind::Email);
  return NameOf(row, email, Trim(row.GetField(email)));
}

std::string ValuesOf(const TRow &row) {
  std::string text;
  for (int column = 0; column < row.Table().GetfieldCount(); ++column)
    if (const std::string_view value = TrimView(row.GetField(column));
        !value.empty() && !IsKept(row.Table().GetFieldContent(column)))
      text.append(text.empty() ? "" : ", ").append(value);
  return text;
}

TUnaddressed::TUnaddressed(const TDataList &list, const TTestAddresses &tests) {
  const int email = list.GetFieldByContent(ContentKind::Email), sent = list.GetFieldByContent(ContentKind::Sent);
  const TNotedAddresses noted(list);
  const std::vector<TRow> people = RowsWhere(list.Rows(), [&](const TRow &row) {
    return !IsSent(row, sent) && !IsUsableAddress(TrimView(row.GetField(email)), tests, noted) && !IsBlank(row);
  });
  Rows = static_cast<int>(people.size());
  std::unordered_set<std::string> named;
  for (const TRow &row : people) {
    if (!named.insert(ValuesOf(row)).second) continue; // a list that was added may bring him again
    TPeople &group = IsEmail(CorrectEmail(row.GetField(email))) ? Noted : Faulty;
    if (++group.Count > MostNames) continue;
    const std::string_view cell = TrimView(row.GetField(email)), note = noted.CellOf(cell);
    // Why he is left out may stand in another row.
    group.Names.push_back(NameOf(row, email, std::string(note.empty() ? cell : note)));
  }
}

std::string TUnaddressed::TextOfFaulty() const {
  return Faulty.Count == 0 ? "" : LocFormat("qsSendUnaddressed", Faulty.Count, NamesInLine(Faulty.Names));
}

std::string TUnaddressed::TextOfNoted() const {
  return Noted.Count == 0 ? "" : LocFormat("qsSendNoted", Noted.Count, NamesInLine(Noted.Names));
}

std::string TUnaddressed::Text() const {
  return TextOfFaulty() + (Faulty.Count > 0 && Noted.Count > 0 ? "||" : "") + TextOfNoted();
}
