/*
 * Changes by hand who counts as sent to, marks and fills rows in bulk, and makes files of test
 * people. The commands that mark or change the sent state go through Confirm and stop without it;
 * filling a column and making test people don't ask. Sent states are changed through SetSent
 * alone, which tells the campaign's record of people reached and marks the campaign as changed.
 * Bulk changes to the list stand between BeginUpdate and EndUpdate.
 */
#include "recipients/ExpertCommands.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "recipients/ListImport.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <map>
#include <random>

namespace {

std::string WithCapital(const std::string &name) {
  // In UTF-8 a first byte below 0x80 is a whole character, while a letter such as "é" takes two
  // bytes, which must go to UpperText together.
  const size_t first = name.empty() ? 0 : (static_cast<unsigned char>(name[0]) < 0x80 ? 1 : 2);
  return UpperText(name.substr(0, first)) + name.substr(first);
}

/// The names of a file, one on each line.
std::vector<std::string> NamesIn(const std::string &path) {
  std::vector<std::string> names;
  for (const std::string &line : StringToList(DecodeMixed(ReadFile(path)), '\n'))
    if (std::string name = LowerText(Trim(line)); !name.empty()) names.push_back(std::move(name));
  return names;
}

} // namespace

bool TExpertCommands::Confirm() {
  return AskAct(ask_, {.text = Loc("qsExpertsOnly"),
                       .caption = Loc("qsDialogCaptionAttention"),
                       .picture = Picture::Stopped,
                       .acts = {"qsContinue"},
                       .enterLeaves = true})
      .has_value();
}

void TExpertCommands::MarkBetweenTwoEmails() {
  if (!Confirm()) return;
  const auto ask = [this](const char *text) {
    const TTextAnswer answer = ask_.AskText({.text = Loc(text), .caption = Loc("qsExpertEmail")});
    return answer.confirmed ? std::optional(Trim(answer.value)) : std::nullopt;
  };
  const std::optional<std::string> first = ask("qsExpertFirstEmail");
  // Cancelling the first question skips the second, and the marks stay as they were.
  const std::optional<std::string> last = first ? ask("qsExpertLastEmail") : std::nullopt;
  const int email = recipients_.List().GetFieldByContent(ContentKind::Email);
  if (!last || email < 0) return;
  TRowView &view = recipients_.View;
  view.MarkAll(false);
  bool isBetween = false;
  recipients_.List().BeginUpdate();
  for (const TRow row : view.Order()) {
    const std::string_view address = TrimView(row.GetField(email));
    // The row of the first address is marked before it is compared with the last one, so equal
    // addresses mark single rows. A stretch whose end isn't found runs to the end of the view's
    // order.
    isBetween |= EqualNoCase(address, *first);
    if (!isBetween) continue;
    view.Mark(row, true);
    isBetween = !EqualNoCase(address, *last);
  }
  recipients_.List().EndUpdate();
  emit recipients_.RowsMarked();
}

/// The list isn't the only one that knows who was reached.
void TExpertCommands::SetSent(const TRow &row, bool sent) {
  campaign_.Reached.SetState(row, sent ? SentState::Sent : SentState::NotSent);
  campaign_.SetDirty(true);
}

void TExpertCommands::LockMarkedRows() {
  const int sent = recipients_.List().GetFieldByContent(ContentKind::Sent);
  if (!Confirm() || sent < 0) return;
  recipients_.List().BeginUpdate();
  // Each marked row is turned round by itself, so a mixed choice stays mixed and a second run
  // restores the flags.
  for (const TRow &row : recipients_.View.MarkedRows()) SetSent(row, !IsSent(row, sent));
  recipients_.List().EndUpdate();
}

void TExpertCommands::UnlockEmailsOfFile() {
  TDataList &list = recipients_.List();
  const int sent = list.GetFieldByContent(ContentKind::Sent), email = list.GetFieldByContent(ContentKind::Email);
  if (sent < 0 || email < 0 || !Confirm()) return;
  const std::optional<std::string> path = ask_.AskFile({.start = campaign_.Folder});
  if (!path) return;
  try {
    const TImportedList file = RecipientsFileImport(*path, ask_);
    const int column =
        file.List.GetfieldCount() == 1 ? 0 : file.List.GetFieldByContent(ContentKind::Email); // nothing but addresses
    if (column < 0) throw ETovarelle(Loc("qsNoEmailColumn"));
    // Holds just the people sent to, by address in small letters. One address may stand in several
    // rows, hence a multimap.
    std::multimap<std::string, TRow> people;
    for (const TRow row : list.Rows())
      if (IsSent(row, sent)) people.emplace(LowerText(TrimView(row.GetField(email))), row);
    list.BeginUpdate();
    for (const TRow row : file.List.Rows())
      if (const auto found = people.find(LowerText(TrimView(row.GetField(column)))); found != people.end()) {
        SetSent(found->second, false);
        // Each line of the file uses up one row: an address sent to in two rows but standing once
        // in the file frees one of them, and a second line with it frees the other.
        people.erase(found);
      }
    list.EndUpdate();
  } catch (const EAbort &) {
  } catch (const ETovarelle &error) {
    ask_.Tell(error.what(), Picture::Error);
  }
}

void TExpertCommands::FillByRepetition(int field) {
  TDataList &list = recipients_.List();
  if (field < 0 || field >= list.GetfieldCount()) return;
  const TListHistory::TStep step(recipients_.History);
  int period = 0;
  list.BeginUpdate();
  for (int i = 0; i < list.GetCount(); ++i) {
    // The period reaches down to the last cell that had a value of its own. With A, B and two
    // empty cells it is 2, and rows 2 and 3 get rows 0 and 1: A, B, A, B. If a C follows, the
    // period grows to 5 and the next empty cell gets A. An empty first cell ends it, as there is
    // nothing to repeat.
    if (!list.Get(i).IsEmptyField(field)) period = i + 1;
    else if (period == 0) break;
    else recipients_.SetCell(list.Get(i), field, std::string(list.Get(i % period).GetField(field)));
  }
  list.EndUpdate();
}

std::string TExpertCommands::TestEmails(const std::vector<std::string> &lastNames,
                                        const std::vector<std::string> &firstNames, const std::string &domain,
                                        int count, const std::function<size_t(size_t)> &random) {
  std::string lines;
  for (int i = 0; i < count; ++i) {
    // random(n) must give an index below n, and neither list may be empty. Each line has last
    // name, first name, both, and address; "anne marie" and "petit" make the address begin with
    // "anne-marie.petit".
    const std::string last = lastNames[random(lastNames.size())], first = firstNames[random(firstNames.size())];
    lines += WithCapital(last) + "\t" + WithCapital(first) + "\t" + WithCapital(last) + " " + WithCapital(first) +
             "\t" + FoldText(Replace(first + "." + last + "@" + domain, " ", "-")) + "\r\n";
  }
  return lines;
}

void TExpertCommands::GenTestEmails(const std::string &domain, int count) {
  const std::optional<std::string> last = ask_.AskFile({.kinds = "txt,all", .caption = Loc("qsExpertNames")});
  const std::optional<std::string> first =
      last ? ask_.AskFile({.kinds = "txt,csv,all", .caption = Loc("qsExpertNames")}) : std::nullopt;
  if (!first) return;
  try {
    const std::vector<std::string> lastNames = NamesIn(*last), firstNames = NamesIn(*first);
    // From an empty list no name could be drawn, and bound - 1 would wrap round to the largest
    // size_t.
    if (lastNames.empty() || firstNames.empty()) return;
    std::mt19937 generator(std::random_device{}());
    const std::string lines = TestEmails(lastNames, firstNames, domain, count, [&](size_t bound) {
      return std::uniform_int_distribution<size_t>(0, bound - 1)(generator);
    });
    const std::optional<std::string> target =
        ask_.AskFile({.kinds = "txt,all", .start = "TestEmails.txt", .save = true});
    if (target) WriteFile(*target, lines);
  } catch (const EFileError &error) {
    ask_.Tell(error.what(), Picture::Error);
  }
}
