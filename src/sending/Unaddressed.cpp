/*
 * Gathers the people without a usable address whom a send leaves out. The constructor does all the
 * work in one pass over the rows, and the texts are made from its two groups.
 */
#include "sending/Unaddressed.h"
#include "data/RowsWhere.h"
#include "data/SentState.h"
#include "recipients/RowTexts.h"
#include "sending/RecipientWalk.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <unordered_set>

static constexpr int MostNames = 1000;

TUnaddressed::TUnaddressed(const TDataList &list, const TTestAddresses &tests) {
  const int email = list.GetFieldByContent(ContentKind::Email), sent = list.GetFieldByContent(ContentKind::Sent);
  const TNotedAddresses noted(list);
  const std::vector<TRow> people = RowsWhere(list.Rows(), [&](const TRow &row) {
    return !IsSent(row, sent) && !IsUsableAddress(TrimView(row.GetField(email)), tests, noted) && !IsBlank(row);
  });
  // Counted before doubles are dropped, so this can exceed the people in both groups together.
  Rows = static_cast<int>(people.size());
  std::unordered_set<std::string> named;
  for (const TRow &row : people) {
    if (!named.insert(ValuesOf(row)).second) continue; // a list that was added may bring him again
    // A row that got here failed IsUsableAddress; if its own address is well formed once
    // corrected, it counts as noted.
    TPeople &group = IsEmail(CorrectEmail(row.GetField(email))) ? Noted : Faulty;
    // The count goes on where the names stop: 1500 people give a Count of 1500 and 1000 names.
    if (++group.Count > MostNames) continue;
    const std::string_view cell = TrimView(row.GetField(email)), note = noted.CellOf(cell);
    // Why he is left out may stand in another row.
    group.Names.push_back(NameOf(row, std::string(note.empty() ? cell : note)));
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
