/*
 * Changes the list of recipients for a person at work and for sends: it cleans, deletes, fills,
 * pastes, undoes and saves. Deletions and pastes first ask what they need to, then check that the
 * same people are still meant, and only then change rows inside a step of History. What lies
 * beside the rows, such as who is left out, is put back with the step. Retyped addresses gather in
 * moved_ until TakeMoved reports them. What a send or the platform brings runs in History.Follow
 * instead, and SaveList writes it when nothing else was waiting to be saved.
 */
#include "recipients/Recipients.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Utf8.h"
#include "campaign/CampaignFiles.h"
#include "campaign/DeletedPeople.h"
#include "campaign/FolderState.h"
#include "campaign/RecordFile.h"
#include "campaign/RowAddress.h"
#include "campaign/SendHistory.h"
#include "data/ColumnNames.h"
#include "data/RowsWhere.h"
#include "data/SentState.h"
#include "recipients/ColumnRules.h"
#include "recipients/FilledColumns.h"
#include "recipients/GoneLinks.h"
#include "recipients/Namesakes.h"
#include "recipients/PastedRows.h"
#include "recipients/PersonNumbers.h"
#include "recipients/RenewedPeople.h"
#include "recipients/RowTexts.h"
#include "recipients/SameValues.h"
#include "recipients/WordsToRead.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Dates.h"
#include "shared/Emails.h"
#include "shared/Greetings.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <iterator>
#include <set>
#include <unordered_set>

namespace {

/// Those of the next line, which is cut off.
std::vector<std::string> TakeValues(std::string_view &lines) {
  // Without a line break the rest is the line, and std::min keeps remove_prefix within the text.
  // "a\tb\r\nc" gives "a" and "b" and leaves "c" for the next call, so that callers loop until
  // nothing is left.
  std::string_view line = lines.substr(0, lines.find('\n'));
  lines.remove_prefix(std::min(line.size() + 1, lines.size()));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return StringToList(line, '\t');
}

/// The cell gets the address alone when somebody has read the words beside it: these, else null.
const TWordsBeside *TakeRead(std::string &cell, const TReadWords &read) {
  // The words are looked up by the trimmed cell. The result points into `read`, which has to
  // outlive it.
  const auto person = read.empty() ? read.end() : read.find(Trim(cell));
  if (person == read.end()) return nullptr;
  cell = person->second.Address;
  return &person->second;
}

/// Beside a note, too, and with a slip that the next correction mends.
std::vector<std::string> AddressesIn(std::string_view cell) {
  // The order counts: one address that can be mended wins, then several in a row, and only then
  // those beside a note. The cell itself isn't changed, as the mended text is a copy.
  if (std::string address = CorrectEmail(cell); IsEmail(address)) return {std::move(address)};
  std::vector<std::string> several = SeveralEmails(cell);
  return several.empty() ? EmailsBesideNote(cell) : several;
}

/// Also those to which nothing is sent.
std::vector<std::string> AddressesOf(const TRow &row) {
  std::vector<std::string> addresses = AddressesIn(row.GetField(row.Table().GetFieldByContent(ContentKind::Email)));
  std::ranges::move(OtherAddressesOf(row, ColumnOfOthers(row.Table())), std::back_inserter(addresses));
  return addresses;
}

} // namespace

std::vector<TRow> UnnamedRows(const TDataList &list, const TRenewedPeople &people,
                              const std::vector<std::string> &named) {
  const int md5 = list.GetFieldByContent(ContentKind::Md5), email = list.GetFieldByContent(ContentKind::Email);
  std::unordered_set<std::string> keys;
  // People are named as the text stands and also by the address found among words beside it, so
  // that a note in the source doesn't make somebody look unnamed.
  for (const std::string &address : named) keys.insert(KeyOfAddress(address, list));
  for (const auto &[cell, person] : TWordsToRead(named, list).Read()) keys.insert(KeyOfAddress(person.Address, list));
  std::vector<TRow> rows;
  for (const TRow row : list.Rows()) {
    const std::string key(row.GetField(md5));
    // The stored key is tried first, and the one of the present address is only worked out when
    // that fails. A row goes only if it has a key, came alone and neither key is named.
    const auto isNamed = [&] { return keys.contains(key) || keys.contains(KeyOfAddress(row.GetField(email), list)); };
    if (!key.empty() && people.CameAlone(key) && !isNamed()) rows.push_back(row); // he may have moved
  }
  return rows;
}

TRecipients::TRecipients(TCampaign &campaign, TAsk &ask) : TIncomingLists(campaign, ask) {
  // What was noted for the former campaign ends here: moves, steps to undo and the chosen row mean
  // nothing in the next one.
  connect(&campaign, &TCampaign::Opened, this, [this] {
    moved_.clear();
    History.Clear();
    SetCurrent({});
    emit DestFileChanged();
  });
  // Both are kept by the numbers of rows, and another list may use the same numbers for other
  // people.
  connect(this, &TRecipients::DestFileChanged, this, [this] {
    emptied_.clear();
    typedOver_.clear();
  });
  connect(&campaign, &TCampaign::ContentChanged, this, [this](unsigned changes) {
    if (!(changes & TMessageContent::LinksChanged) || !campaign_.IsOpen()) return;
    History.Follow([this] { FollowLinks(); });
  });
}

void TRecipients::FollowLinks() {
  // Columns are added at once, but those of links that are gone are dropped only while the
  // campaign has no results, which stand in them.
  AddLinksCols(List(), campaign_.Content.Links);
  if (!campaign_.HasResults()) DropLinksCols(List(), campaign_.Content.Links);
}

void TRecipients::OfferToClean() {
  const TActQuestion question{.text = Loc("qsMarkDupesAndInvalidsRecipients"),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"RecipientsPage.BtnSeek.Caption"},
                              .leave = "qsNotNow"};
  // This comes before the search, so that a cell with several addresses is judged by its first one
  // and isn't counted as invalid.
  UseFirstOfSeveral();
  const unsigned rules = AddressLists.UsableRules() | MarkRule::KeepNoted;
  if (const std::optional<TMarks> marks = MarksBy(rules); !marks || marks->Rows.empty() || !AskAct(ask_, question))
    return;
  const int listed = MarkDest(View, rules); // another list may have come in meanwhile
  const std::vector<TRow> marked = View.MarkedRows();
  // Of 12 marked rows with 3 on a list of people not to write to, 9 are told as unusable and the 3
  // in a sentence of their own.
  const int unusable = static_cast<int>(marked.size()) - listed;
  std::string found = unusable ? LocFormat("qsDeleteMarkedLines", unusable) : "";
  const int email = List().GetFieldByContent(ContentKind::Email);
  const auto unaddressed =
      std::ranges::count_if(marked, [email](const TRow &row) { return TrimView(row.GetField(email)).empty(); });
  if (unaddressed) found += "||" + LocFormat("qsDeleteUnaddressed", static_cast<int>(unaddressed));
  found += AboutCopies(marked);
  if (listed) found += (found.empty() ? "" : "||") + LocFormat("qsDeleteListedLines", listed);
  const bool isWanted = !marked.empty() && MayDelete(found, marked, "qsDeleteSentFromMarked", false);
  // Whoever declines keeps the rows, and the marks are then set anew for those that can't be
  // written to.
  isWanted ? DeleteFound(marked, false) : MarkUnusable();
  emit RowsMarked();
}

/// For questions: how many go, and who of them seems to be somebody else than the one who stays.
std::string TRecipients::AboutCopies(const std::vector<TRow> &marked) const {
  // The number is set by MarkDest and goes back to 0 with each deletion or undo, so that rows
  // marked for another reason bring no sentence about copies.
  if (!markedCopies_) return "";
  std::vector<std::string> others;
  for (const TRow &row : OthersAmongCopies(List(), marked)) others.push_back(NameOf(row));
  return "||" + LocFormat("qsDeleteCopies", markedCopies_) +
         (others.empty() ? "" : "||" + LocFormat("qsDeleteOthersAtAddress", others.size(), NamesOf(others)));
}

/// Also those beside notes, which nobody has looked at yet.
void TRecipients::MarkUnusable() {
  const TListHistory::TStep step(History);
  MarkUnusableAddresses(List());
}

/// Of rows that were pasted. Whoever cuts some and pastes them here again knows them.
void TRecipients::ShowUnusable(std::span<const TRow> added, bool areFromHere) {
  const int email = List().GetFieldByContent(ContentKind::Email);
  const auto isUsable = [email](const TRow &row) { return CanBeWrittenTo(row.GetField(email)); };
  if (email < 0 || std::ranges::all_of(added, isUsable)) return;
  // The copy is taken before the marks are set, as AboutMarked compares with it to tell only what
  // is new.
  const TDataList former = List();
  MarkUnusableAddresses(List(), added);
  emit RowsMarked();
  if (const std::string marked = AboutMarked(former); !marked.empty() && !areFromHere)
    TellImport(marked, Picture::Information);
}

/// By a rule, so that nobody has looked at each: the campaign's history names them, until they come back. Not another customer's
/// people, who stand in the campaign that this one was copied from: the next customer may get the history.
void TRecipients::DeleteFound(const std::vector<TRow> &rows, bool leavesOut) {
  const bool areOwn = ArePeopleOwn();
  std::vector<std::string> people;
  // The texts are gathered now, because the rows are gone once Delete has run. Blank rows aren't
  // worth a line in the history.
  for (const TRow &row : rows)
    if (areOwn && !IsBlank(row)) people.push_back(ValuesOf(row));
  std::vector<THistoryNode> session;
  if (!people.empty()) {
    session = HistoryLine(LocFormat("qsDeletedRows", people.size()), people);
    session.insert(session.begin(), {2, LocFormat("qsDeletedByRule", InterfaceTime(TDateTime::Now()))});
  }
  // What goes beside a step has two stages: the outer function looks at how things stand when it
  // is called, and the one it returns brings that state back. Here it notes whether the history
  // names these people, so that undoing takes the lines out and redoing puts them in again.
  const TListHistory::TStep step(History, [this, session, leftOut = LeftOut()] {
    const auto &nodes = campaign_.History.Nodes;
    const bool isNamed = std::search(nodes.begin(), nodes.end(), session.begin(), session.end()) != nodes.end();
    return [this, session, isNamed, putBack = leftOut()] {
      putBack();
      NameInHistory(session, isNamed);
    };
  });
  NameInHistory(session, true);
  // Copies hand over their values while they still exist and while markedCopies_ still tells that
  // there are some, since Delete ends both. LeaveOutDeleted reads the addresses of the rows and
  // needs them, too.
  if (markedCopies_) KeepValuesOfCopies(List(), rows);
  if (leavesOut) LeaveOutDeleted(rows);
  Delete(rows); // of copies one row stays
  MarkUnusable();
}

void TRecipients::NameInHistory(const std::vector<THistoryNode> &session, bool isNamed) {
  if (session.empty()) return;
  TSendHistory &history = campaign_.History;
  const auto found = std::search(history.Nodes.begin(), history.Nodes.end(), session.begin(), session.end());
  // Nothing happens when the history already is as wanted, so that a second call neither doubles
  // the lines nor takes out others. The session is found by its nodes and not by a place, which
  // may have shifted since.
  if ((found == history.Nodes.end()) != isNamed) return;
  if (isNamed) {
    const size_t place = history.EndOfDay(DateInWords(TDateTime::Now()));
    history.Nodes.insert(history.Nodes.begin() + static_cast<std::ptrdiff_t>(place), session.begin(), session.end());
  } else {
    history.EraseWhole(static_cast<size_t>(found - history.Nodes.begin()));
  }
  campaign_.SetDirty(true);
  emit PeopleNamed();
}

// Marks

void TRecipients::MarkLostLetters(TRowView &view) {
  TDataList &list = List();
  const int codePage = campaign_.CodePage();
  list.BeginUpdate();
  view.MarkAll(false);
  // With UTF-8 no letter can get lost, so the loop ends before its first row: the former marks are
  // gone and the person hears that nothing was marked. Lines in plain ASCII aren't encoded at all.
  for (int i = 0; i < list.GetCount() && codePage != Utf8CodePage; ++i) {
    bool lost = false;
    const TRow row = list.Get(i);
    if (const std::string line = row.Getline(); !IsAscii(line)) EncodeText(line, codePage, &lost);
    if (lost) view.Mark(row, true);
  }
  list.EndUpdate();
  emit RowsMarked();
  if (!view.MarkedCount()) ask_.Tell(Loc("qsNothingMarked"));
}

std::optional<TMarks> TRecipients::MarksBy(unsigned rules) {
  constexpr unsigned needLists = MarkRule::Blacklist | MarkRule::Bounces | MarkRule::Abuses;
  // The lists are only prepared for rules that look into them. The pointer lives until the method
  // returns, which keeps them in place for the pass on the other thread.
  const std::shared_ptr<const void> lists =
      rules & needLists && AddressLists.Prepare ? AddressLists.Prepare() : nullptr;
  std::optional<TMarks> marks;
  try {
    // The pass works on its own copy of the list. A stopped pass gives nullopt, which callers must
    // tell from marks without rows: the one means that nothing is known, the other that nothing
    // was found.
    RunLong("qsCheckingAddresses", List(),
            [&, copy = List()](TProgress *progress) { marks = FindMarks(copy, rules, AddressLists, progress); });
  } catch (const EAbort &) {
    return std::nullopt;
  }
  return marks;
}

int TRecipients::MarkDest(TRowView &view, unsigned rules) {
  // Rules whose list is missing fall away, while Correct and KeepNoted pass, as they need none. If
  // 7 is wanted and UsableRules gives 3, the blacklist's 4 is dropped and 3 remains.
  rules &= AddressLists.UsableRules() | MarkRule::Correct | MarkRule::KeepNoted;
  TDataList &list = List();
  // Only these two rules care how a cell is written. The cells changed here are counted with the
  // other corrections in the message below.
  const std::vector<std::string> corrected =
      rules & (MarkRule::Correct | MarkRule::Invalid) ? UseFirstOfSeveral() : std::vector<std::string>();
  const std::optional<TMarks> found = MarksBy(rules);
  if (!found) return 0;
  const TMarks &marks = *found;
  const TListHistory::TStep step(History);
  list.BeginUpdate();
  // Correct alone is 16, and 16 & 47 is 0: the marks and the number of copies then stay as they
  // are.
  if (rules & MarkRule::All) view.MarkAll(false), markedCopies_ = marks.Duplicates;
  for (const TRowId id : marks.Rows) view.Mark(TRow(list, id), true);
  // The marks were found on a copy, so rows come by number and are looked up in the list itself.
  // The person stays the same, only the spelling of his address changes.
  for (const auto &[id, address] : marks.Corrections)
    SetAddress(campaign_.Reached, list, TRow(list, id), address, PersonOfRow::Same);
  if (!marks.Corrections.empty()) campaign_.Reached.Restore(list);
  list.EndUpdate();
  emit RowsMarked();
  if (rules & MarkRule::All && marks.Rows.empty()) ask_.Tell(Loc("qsNothingMarked"));
  if (rules & MarkRule::Correct)
    ask_.Ask({.text = LocFormat("qsCorrectedAddresses", static_cast<int>(marks.Corrections.size() + corrected.size())),
              .caption = Loc("qsDialogCaptionAttention"),
              .picture = Picture::Information});
  return marks.Listed;
}

std::vector<std::string> TRecipients::UseFirstOfSeveral() {
  TDataList &list = List();
  const int email = list.GetFieldByContent(ContentKind::Email);
  std::vector<std::string> changed;
  if (email < 0) return changed;
  const TListHistory::TStep step(History);
  // Whatever UseFirstAddresses returns was known of people by their further addresses. It is
  // handed on below, so that it still holds once the first one is in the cell.
  const std::vector<TMovedPerson> beside =
      UseFirstAddresses(list, email, list, campaign_.Reached, &changed, ColumnOfOthers(list));
  if (changed.empty()) return changed;
  campaign_.Reached.Restore(list);
  // NoteMoved keeps a cell that isn't one address under the number of its row. If A in row 7 was
  // overtyped with "B, C", the entry is 7 with A; now that the cell is B alone, it becomes B with
  // A. The loop runs over a copy, because NoteMoved takes entries out and adds others.
  for (const auto &[at, former] : std::map(moved_)) // the cells were no addresses
    if (const TRow row = at.find('@') == at.npos ? TRow(list, std::stoi(at)) : TRow())
      if (IsEmail(row.GetField(email))) NoteMoved(row, "", std::string(row.GetField(email)));
  StayReached(beside);
  emit PeopleMoved(beside);
  return changed;
}

std::string TRecipients::AboutHidden(const std::vector<TRow> &rows) const {
  std::vector<std::string> hidden;
  // The view last given to SetSeenView decides what is hidden. Somebody may delete rows that a
  // filter keeps from sight, and so gets their names in the question.
  for (const TRow &row : rows)
    if (!row.GetFlag(seen_->Shown)) hidden.push_back(NameOf(row));
  return hidden.empty() ? "" : "||" + LocFormat("qsDeleteHidden", hidden.size(), NamesOf(hidden));
}

std::string TRecipients::NumberToDelete(const std::vector<TRow> &rows) const {
  return LocFormat("qsDeleteRecipients", static_cast<int>(rows.size())) + AboutHidden(rows);
}

bool TRecipients::DeleteMarked(const TRowView &view) {
  const std::vector<TRow> rows = view.MarkedRows();
  if (rows.empty()) return false;
  const TAct act = MayDelete(NumberToDelete(rows) + AboutCopies(rows), rows, "qsDeleteSentFromMarked", !markedCopies_);
  if (!act) return false;
  // Copies go another way than other marked rows: DeletePeople looks for further rows of the same
  // people, which would include the very row that is to stay. DeleteFound lets it stay and gives
  // it the values of those that go.
  if (!markedCopies_) return DeletePeople(rows, act == "qsDeleteAndBlock");
  DeleteFound(rows, true);
  return true;
}

/// Whose rows these are. While a question is open another list may come in, whose rows have the same numbers.
static std::vector<size_t> PeopleOf(const std::vector<TRow> &rows) {
  std::vector<size_t> people;
  const int email = rows.empty() ? -1 : rows[0].Table().GetFieldByContent(ContentKind::Email);
  // A row that is gone counts as 0, so that a comparison before and after a question also notices
  // when one was deleted meanwhile.
  for (const TRow &row : rows) people.push_back(row ? std::hash<std::string_view>()(row.GetField(email)) : 0);
  return people;
}

bool TRecipients::DeleteRows(const std::vector<TRow> &rows, Asking asking) {
  if (rows.empty()) return false;
  const bool areReached = std::ranges::any_of(rows, [](const TRow &row) { return IsSent(row); });
  // A single row that got no message goes without this question, unless a send is running or the
  // caller wants it always. Two rows or more are asked about with WhenItMatters.
  const bool matters = areReached || TSendRecord::IsInUse(campaign_.RecordPlaces()) ||
                       (rows.size() > 1 && asking == Asking::WhenItMatters);
  // This is the answer when nobody is asked, and it leads to a plain deletion.
  TAct act = "qsdestroy";
  if (matters || asking == Asking::Always)
    act = MayDelete(NumberToDelete(rows), rows, "qsDeleteSentFromSelection", true);
  return act && DeletePeople(rows, act == "qsDeleteAndBlock");
}

bool TRecipients::DeletePeople(std::vector<TRow> rows, bool blocks) {
  const std::vector<TRow> others = OtherRowsOf(rows);
  // Taken before the first question, as the list may be another one when the answer comes.
  const std::vector<size_t> before = PeopleOf(rows);
  std::vector<std::string> blocked;
  if (blocks) {
    for (const TRow &row : rows) std::ranges::move(AddressesOf(row), std::back_inserter(blocked));
    // The refusal is written down before the rows go. If that fails or other people stand in the
    // rows by now, nothing is deleted.
    if (!AddressLists.Block(blocked) || PeopleOf(rows) != before) return false;
    // Who wants no more messages goes with all his rows, without a further question.
    rows.insert(rows.end(), others.begin(), others.end());
  } else if (!others.empty()) {
    // A set, so that somebody with three more rows is named once.
    std::set<std::string> people;
    for (const TRow &row : others) people.emplace(row.GetField(List().GetFieldByContent(ContentKind::Email)));
    const TAct act =
        AskAct(ask_, {.text = LocFormat("qsDeleteOtherRows", NamesOf(std::vector(people.begin(), people.end()))),
                      .caption = Loc("qsDialogCaptionAttention"),
                      .acts = {"qsDeleteOtherRowsToo", "qsDeleteOtherRowsNot"},
                      .enterLeaves = true});
    // Leaving the question gives up the whole deletion, while "qsDeleteOtherRowsNot" deletes the
    // chosen rows alone.
    if (!act || PeopleOf(rows) != before) return false;
    if (act == "qsDeleteOtherRowsToo") rows.insert(rows.end(), others.begin(), others.end());
  }
  const TListHistory::TStep step(History, blocks ? LeftOutAndBlocked(blocked) : LeftOut());
  // This has to come before Delete: it reads the addresses of the rows and compares their number
  // with that of the whole list.
  LeaveOutDeleted(rows);
  Delete(rows);
  return true;
}

/// A "no" isn't taken back with the row: who takes back ten steps would free somebody without seeing it.
TListHistory::TBeside TRecipients::LeftOutAndBlocked(const std::vector<std::string> &people) {
  return [this, people, leftOut = LeftOut()] {
    return [this, people, putBack = leftOut()] {
      putBack();
      // Undoing brings the rows back and lifts the leaving out, but not the block. The names wait
      // here until Return tells them.
      stillBlocked_ = people;
    };
  };
}

/// Of people with these keys, also those of the addresses that were corrected by hand: a list may still have them.
std::set<std::string> TRecipients::WithFormer(std::set<std::string> keys) const {
  // The order follows a chain backwards: moved_ has the latest changes, the folder the earlier
  // ones. If A was corrected to B in the folder and B has since been typed over with C, the key of
  // C first brings that of B, and this one that of A.
  for (const auto &[address, former] : moved_)
    if (keys.contains(lowercaseStringToMd5(address))) keys.insert(lowercaseStringToMd5(former));
  for (const auto &[former, present] : CorrectedPeople(campaign_.Folder))
    if (keys.contains(present)) keys.insert(former);
  return keys;
}

/// The next list asks before it brings them back. Not who stays in another row, and nobody when the whole list goes: it may come
/// anew.
void TRecipients::LeaveOutDeleted(const std::vector<TRow> &rows) {
  if (std::ssize(rows) >= List().GetCount()) return;
  const auto keysOf = [](const TRow &row) {
    std::vector<std::string> keys;
    for (const std::string &address : AddressesOf(row)) keys.push_back(lowercaseStringToMd5(address));
    return keys;
  };
  std::set<std::string> people;
  for (const TRow &row : rows) std::ranges::move(keysOf(row), std::inserter(people, people.end()));
  // First all keys are gathered, then those are taken out that another row still has, by whichever
  // of its addresses. Otherwise somebody who stays in the list would be left out of the next one.
  for (const TRow &row : OtherRowsOf(rows))
    for (const std::string &key : keysOf(row)) people.erase(key);
  TDeletedKeys all = PeopleLeftOut(campaign_.Folder);
  for (const std::string &key : WithFormer(people)) all.emplace(key, Trim(campaign_.Content.HeaderInfos.FromMail));
  SetPeopleLeftOut(campaign_.Folder, all);
}

/// Of the same addresses, also beside notes and in other letters: whoever is deleted there would still get the message.
std::vector<TRow> TRecipients::OtherRowsOf(const std::vector<TRow> &rows) const {
  const TDataList &list = List();
  const int email = list.GetFieldByContent(ContentKind::Email), md5 = list.GetFieldByContent(ContentKind::Md5);
  std::unordered_set<std::string> people; // keys
  std::unordered_set<int> chosen;
  for (const TRow &row : rows) {
    const std::string_view cell = row.GetField(email);
    // Empty keys are passed over, or each row without a key would count as another row of the same
    // person.
    if (!row.IsEmptyField(md5)) people.emplace(row.GetField(md5));
    // A cell that isn't one plain address may name several people or carry a note, so the key of
    // the row alone wouldn't find their other rows.
    if (!cell.empty() && !IsEmail(cell))
      for (const std::string &address : AddressesIn(cell)) people.insert(KeyOfAddress(address, list));
    chosen.insert(list.IndexOf(row));
  }
  std::vector<TRow> others;
  for (int i = 0; i < list.GetCount() && !people.empty(); ++i)
    if (const TRow row = list.Get(i); people.contains(std::string(row.GetField(md5))) && !chosen.contains(i))
      others.push_back(row);
  return others;
}

/// `which` tells whom it is about. Enter means No. People who were chosen `byHand` may have said no: "qsDeleteAndBlock".
TAct TRecipients::MayDelete(const std::string &which, const std::vector<TRow> &rows, const char *questionIfSent,
                            bool byHand) {
  constexpr std::ptrdiff_t few = 20;
  const int email = List().GetFieldByContent(ContentKind::Email);
  // Blocking is only offered for a few people picked by hand: 20 rows out of 300 may be blocked,
  // 21 may not, nor a whole list, nor rows without an address.
  const bool canBlock =
      byHand && AddressLists.Block && std::ssize(rows) <= few && std::ssize(rows) < List().GetCount() &&
      std::ranges::any_of(rows, [&](const TRow &row) { return !AddressesIn(row.GetField(email)).empty(); });
  const int sent = List().GetFieldByContent(ContentKind::Sent), md5 = List().GetFieldByContent(ContentKind::Md5);
  std::set<std::string, std::less<>> received; // keys
  for (const TRow &row : rows) {
    const SentState state = ReadSentState(row.GetField(sent));
    if (state == SentState::Sent || state == SentState::Abuse) // whose message came back has none
      received.emplace(row.GetField(md5));
  }
  // A person who keeps another row keeps the sign that he got the message there. If that holds for
  // all of them, the milder question is enough.
  if (!received.empty() && markedCopies_) // of copies one row stays
    for (const TRow &row : OtherRowsOf(rows)) received.erase(std::string(row.GetField(md5)));
  const char *sentence = received.empty() ? "qsDeleteThem" : questionIfSent;
  const bool isBeingSent = TSendRecord::IsInUse(campaign_.RecordPlaces()); // by a colleague, with the list as it was
  const std::string about =
      which + (canBlock ? "|" + Loc("qsDeleteHereOnly") : "") + (isBeingSent ? "||" + Loc("qsDeleteWhileSent") : "");
  const char *const between = about.find('|') == std::string::npos ? "|" : "||"; // below several lines
  const std::vector<size_t> people = PeopleOf(rows);
  const TActQuestion question{.text = about + between + Loc(sentence),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsdestroy"},
                              .destroys = true};
  TQuestion box = BoxOf(question);
  if (canBlock) box.buttons |= Buttons::Abort, box.buttonCaptions += "\r\nAbortBut=qsDeleteAndBlock";
  const TAnswer answer = ask_.Ask(box);
  // The third button stands for blocking. A box that was merely closed may report the same button,
  // so that is ruled out first and left to ActOf.
  const TAct act = answer.button == Modal::Abort && !answer.closed ? "qsDeleteAndBlock" : ActOf(question, answer);
  // If the rows belong to others by now, the answer was meant for somebody else and counts as
  // none.
  return PeopleOf(rows) == people ? act : std::nullopt;
}

void TRecipients::Delete(const std::vector<TRow> &rows) {
  const TListHistory::TStep step(History);
  TDataList &list = List();
  // Both this and Remember read the rows, so they run before the rows are packed away.
  NoteDeleted(campaign_, rows);
  list.BeginUpdate();
  for (const TRow &row : rows) {
    campaign_.Reached.Remember(row);
    row.SetFlag(RowFlag::ToDelete, true);
  }
  // Rows are flagged first and removed in one go, so that no number or place shifts while the loop
  // runs. Afterwards the given rows are empty handles, which InsertLines relies on to sort them
  // out.
  list.Rows().PackToDelete();
  list.EndUpdate();
  // The copies found are those of the list as it was. Rows deleted later must not be treated as
  // copies by this number.
  markedCopies_ = 0;
}

// Rows

/// Sorting changes none. Rows that were copied share their text.
static bool HasOtherLines(const TDataList &list, const TDataList &former) {
  // Rows are matched by number, so their order doesn't matter. Comparing where the text lies
  // instead of reading it is enough, because an untouched row still shares it with the copy.
  return list.GetCount() != former.GetCount() || CountWhere(list.Rows(), [&](const TRow &row) {
           return row.TabLine().data() != TRow(former, row.Id()).TabLine().data();
         });
}

TRow TRecipients::Return(TRow (TListHistory::*way)()) {
  emit campaign_.FlushEdits(); // fields of the message may get other names
  TDataList &list = List();
  // What is known of the people is kept before their rows may vanish, so that Restore can write it
  // into rows that return.
  campaign_.Reached.Remember(list);
  // The captions and the date are copied now and compared after the step. If they differ, the list
  // counts as another one, which also drops what was noted by row number.
  const auto isOther = [this, captions = campaign_.Captions(), since = campaign_.Preferences.PeopleSince] {
    return campaign_.Captions() != captions || campaign_.Preferences.PeopleSince != since;
  };
  const TDataList former = list;
  stillBlocked_.clear();
  const TRow changed = (History.*way)();
  History.Follow([&] {
    FollowLinks();
    // A step that only changed the order or the marks needs no second look at who was reached.
    if (HasOtherLines(list, former)) FollowReached();
  });
  markedCopies_ = 0;
  NoteMovedBack(former);
  if (isOther()) emit DestFileChanged();
  emit PersonChanged();
  emit RowsMarked(); // who comes back has his mark
  // Only undoing brings back people who stay blocked. The names are moved out, so that they are
  // told once.
  if (way == &TListHistory::Undo) TellStillBlocked(std::exchange(stillBlocked_, {}));
  return changed;
}

/// Of addresses that others know of by now (TakeMoved): the former one is there again, as if it had been typed.
void TRecipients::NoteMovedBack(const TDataList &former) {
  const int email = List().GetFieldByContent(ContentKind::Email), before = former.GetFieldByContent(ContentKind::Email);
  if (taken_.empty() || email < 0 || before < 0) return;
  // taken_ leads from the reported address to the former one. If A became B and was reported,
  // undoing finds B before and A now, and notes that A came from B. The next TakeMoved then
  // reports the way back.
  for (const TRow row : List().Rows())
    if (const TRow was(former, row.Id()); was && was.TabLine().data() != row.TabLine().data())
      if (const auto moved = taken_.find(LowerText(was.GetField(before)));
          moved != taken_.end() && EqualNoCase(moved->second, row.GetField(email)))
        NoteMoved(row, std::string(was.GetField(before)), std::string(row.GetField(email)));
}

/// Rows that came back say what is known of their people now.
void TRecipients::FollowReached() {
  TDataList &list = List();
  const int sent = list.GetFieldByContent(ContentKind::Sent), md5 = list.GetFieldByContent(ContentKind::Md5);
  list.BeginUpdate();
  // The cells are emptied first where nothing is known of a message any more; Restore then writes
  // what is known. Restore alone might leave an old "sent" that came back with the row.
  for (const TRow row : RowsWhere(list.Rows(), [&](const TRow &each) {
         return ReadSentState(each.GetField(sent)) == SentState::Sent && !campaign_.Reached.Has(each.GetField(md5));
       }))
    row.SetField(sent, "");
  campaign_.Reached.Restore(list);
  list.EndUpdate();
}

void TRecipients::TypeInto(const TRow &row, int field, std::string_view text) {
  const TListHistory::TStep step(History, TListHistory::CellOf(row, field), BesideCell(field));
  TEmptied emptied;
  // Only the first letter typed into a row notes who stood there, as later ones would find a
  // half-changed person. It must come before PutIntoCell, and TakeMoved uses it to tell a
  // correction from somebody else.
  if (!typedOver_.contains(row.Id())) typedOver_.emplace(row.Id(), TPersonOfRow(row));
  PutIntoCell(row, field, text, emptied);
  LeaveOutEmptied(emptied);
}

void TRecipients::SetCell(const TRow &row, int field, std::string_view text) {
  const TListHistory::TStep step(History, BesideCell(field));
  TypeInto(row, field, text);
  // Here the text is finished, so several addresses can be parted at once. TypeInto leaves them
  // alone, since more letters may follow. The outer step covers both changes.
  if (List().GetFieldContent(field) == ContentKind::Email && !SeveralEmails(text).empty()) UseFirstOfSeveral();
}

TListHistory::TBeside TRecipients::BesideCell(int field) {
  return List().GetFieldContent(field) == ContentKind::Email ? BesideAddresses() : TListHistory::TBeside();
}

TListHistory::TBeside TRecipients::BesideAddresses() {
  return [this, leftOut = LeftOut()] {
    // The inner copy is made when the state is asked for, not when the step is prepared, so that
    // the same function serves for undoing and for redoing.
    return [this, moved = moved_, putBack = leftOut()] {
      putBack();
      moved_ = moved;
    };
  };
}

void TRecipients::PutIntoCell(const TRow &row, int field, std::string_view text, TEmptied &emptied) {
  std::string value = Trim(text);
  const ContentKind kind = List().GetFieldContent(field);
  if (kind == ContentKind::Greeting) {
    const Greeting greeting = GetTCiviliteWithGreetingQV(value);
    // A greeting that is recognized is written in its standard form. The first choice stands for
    // none and is rewritten, too; other text that isn't recognized stays as typed.
    if (greeting != Greeting::None || value == GreetingChoices()[0]) value = GetGreetingToWriteInQV(greeting);
  }
  if (kind != ContentKind::Email) return row.SetField(field, value);
  if (row.IsEmptyField(field)) KeepEntered(value);
  // `first` is the address from before the typing began, `former` only that from before this
  // letter. The cell must be read before SetAddress writes the new text below.
  const std::string former(row.GetField(field)), first = NoteMoved(row, former, value);
  if (!AddressesIn(value).empty()) {
    // The cell has an address again, so the keys noted when it lost one go to those who are no
    // longer left out, even if the new address is a different one.
    if (const auto back = emptied_.extract(row.Id())) emptied.Back.insert(back.mapped().begin(), back.mapped().end());
  } else if (!AddressesIn(former).empty()) {
    std::set<std::string> &keys = emptied_[row.Id()];
    for (const std::string &cell : {former, first}) // letter by letter, little of it may be left
      for (const std::string &address : AddressesIn(cell)) keys.insert(lowercaseStringToMd5(address));
    // The row still holds its old cell here, and the column of further addresses counts as well:
    // the person could come back by each of them.
    for (const std::string &address : AddressesOf(row)) keys.insert(lowercaseStringToMd5(address));
    emptied.Out.insert(keys.begin(), keys.end());
  }
  SetAddress(campaign_.Reached, List(), row, value, PersonOfRow::Another);
  // Only a change from unusable to usable takes the mark away. One set on a good address for
  // another reason survives the typing.
  if (!value.empty() && CanBeWrittenTo(value) && !CanBeWrittenTo(former)) row.SetFlag(RowFlag::Marked, false);
  emit PersonChanged();
}

/// Whoever loses his address is left out as if his row was deleted, until the cell has one again. Nobody when the whole column is
/// emptied: it may come anew.
void TRecipients::LeaveOutEmptied(const TEmptied &emptied) {
  if (emptied.Out.empty() && emptied.Back.empty()) return;
  const int email = List().GetFieldByContent(ContentKind::Email);
  if (!CountWhere(List().Rows(), [email](const TRow &row) { return !row.IsEmptyField(email); })) return;
  TDeletedKeys all = PeopleLeftOut(campaign_.Folder);
  // WithFormer is worked out once in the capture and not for each person, as it reads the
  // corrections of the folder.
  std::erase_if(all, [back = WithFormer(emptied.Back)](const auto &person) { return back.contains(person.first); });
  for (const std::string &key : WithFormer(emptied.Out)) all.emplace(key, Trim(campaign_.Content.HeaderInfos.FromMail));
  SetPeopleLeftOut(campaign_.Folder, all);
}

/// The databases that renew the list may name him, too, and one day no more.
void TRecipients::KeepEntered(std::string_view address) {
  const std::vector<std::string> several = SeveralEmails(address);
  if (!several.empty()) address = several[0];
  // Without a database that renews the list nothing would take the person out again, so nothing
  // has to be kept. Of several addresses the first counts, as in the cell later.
  if (IsEmail(address) && !campaign_.Preferences.AutoUpdate.empty())
    campaign_.Renewed += TRenewedPeople::KeptLine(KeyOfAddress(address, List()));
}

/// Letter by letter, each address comes from the one before. Returns the first.
std::string TRecipients::NoteMoved(const TRow &row, const std::string &former, const std::string &address) {
  // Many rows have an empty cell, or "-".
  const auto keyOf = [&](const std::string &text) { return IsEmail(text) ? text : std::to_string(row.Id()); };
  // Taking the old entry out joins the steps: A to B and then B to C leaves the one entry C with
  // A. Typing A again leaves none, and neither does a change of letter case. A cell that was empty
  // at first has no former address, so a new person isn't noted as moved.
  const auto before = moved_.extract(keyOf(former));
  const std::string first = before ? before.mapped() : former;
  if (IsEmail(first) && !EqualNoCase(first, address)) moved_[keyOf(address)] = first;
  return first;
}

TRecipients::TPersonOfRow::TPersonOfRow(const TRow &row) : Names(NamesOfRow(row)) {
  const auto &list = row.Table();
  // Everything but names that can tell people apart is gathered: details and values in columns
  // that number people. Columns of the program's own and addresses are left out, since the address
  // is what has just changed.
  for (int field = 0; field < row.GetfieldCount(); ++field)
    if (const std::string_view value = row.GetField(field);
        !list.Fields()[field].IsOwn() && list.GetFieldContent(field) != ContentKind::Email && !value.empty() &&
        (IsDetail(value) || NumbersPeople(list.getFieldCaption(field)))) {
      std::string detail;
      AppendCompared(detail, value);
      Details.insert(std::move(detail));
    }
}

/// Nothing of him is left: somebody else was typed over him. Who marries or is called by a short name keeps one of his names.
bool TRecipients::TPersonOfRow::IsAnother(const TPersonOfRow &present) const {
  // In doubt it is the same person: if either side has no name, or one detail such as a number is
  // still there, the change counts as a correction.
  return !Names.empty() && !present.Names.empty() && !MayBeOneName(Names, present.Names) &&
         std::ranges::none_of(Details, [&](const std::string &detail) { return present.Details.contains(detail); });
}

std::vector<TRecipients::TMoved> TRecipients::TakeMoved() {
  std::vector<TMoved> people, apart;
  if (moved_.empty() && takenBack_.empty()) return people;
  const int email = List().GetFieldByContent(ContentKind::Email);
  // Former addresses that still stand in a row nobody retyped are gathered in `present`. Their
  // owner hasn't moved: if two rows had A and one became B, A remains and no move is reported.
  std::unordered_set<std::string> staying; // a copy of their rows became somebody else's
  for (const auto &[address, former] : moved_) staying.insert(LowerText(former));
  for (const auto &[address, former] : takenBack_) staying.insert(address);
  std::unordered_set<std::string> present;
  for (const TRow row : List().Rows())
    if (std::string address = LowerText(row.GetField(email));
        staying.contains(address) && !moved_.contains(row.GetField(email))) // else somebody else has it now
      present.insert(std::move(address));
  for (const TRow row : List().Rows())
    if (const auto moved = moved_.find(row.GetField(email)); moved != moved_.end() && IsEmail(moved->first)) {
      const std::string former = LowerText(moved->second), address = LowerText(moved->first);
      // The new change undoes a reported one: A became B, and now B becomes A. The pair leaves
      // taken_ and waits in takenBack_, in case B turns up in another row later.
      if (const auto taken = taken_.find(former); taken != taken_.end() && taken->second == address)
        takenBack_.insert(taken_.extract(taken));
      // The note is taken out even if no move is reported, so that the next typing in this row
      // compares with the person who stands there now.
      const auto before = typedOver_.extract(row.Id());
      if (!present.contains(former) && !(before && before.mapped().IsAnother(TPersonOfRow(row)))) {
        people.push_back({.Former = moved->second, .Address = moved->first});
        taken_[address] = former;
        takenBack_.erase(address);
      }
      moved_.erase(moved); // others were taken back, and may be typed again
    }
  // A correction that was taken back linked two addresses. Once the corrected one stands in the
  // list beside it, they belong to two people, and others are told so once.
  std::erase_if(takenBack_, [&](const auto &person) {
    if (!present.contains(person.first)) return false;
    apart.push_back({.Former = person.second, .Address = person.first});
    return true;
  });
  if (!apart.empty()) emit PeopleApart(apart);
  NoteCorrected(campaign_, people);
  return people;
}

/// Or anything else that tells whose address it is.
static bool HasMoreThanAddresses(const TDataList &list) {
  // The first row speaks for the list: one filled column beside the address is enough.
  for (int field = 0; field < list.GetfieldCount(); ++field)
    if (!list.Fields()[field].IsOwn() && list.GetFieldContent(field) != ContentKind::Email &&
        !list.Get(0).IsEmptyField(field))
      return true;
  return false;
}

void TRecipients::SetCells(const std::vector<TRow> &rows, std::vector<int> fields, std::string_view cells) {
  // This is a place among the pasted columns, not in the list. If the addresses aren't among them,
  // it equals the number of fields, and each test against that number fails.
  const auto email = std::ranges::find(fields, List().GetFieldByContent(ContentKind::Email)) - fields.begin();
  std::vector<std::string> addresses;
  // The text is read twice. This pass only gathers the addresses for the questions, on a view of
  // its own, so that nothing is changed before the answers are there.
  for (std::string_view lines = cells; email < std::ssize(fields) && !lines.empty();)
    if (const std::vector<std::string> values = TakeValues(lines); email < std::ssize(values))
      addresses.push_back(values[static_cast<size_t>(email)]);
  const std::vector<size_t> people = PeopleOf(rows);
  const std::vector<std::string> captions = campaign_.Captions();
  const TReadWords read = AskWhomToWriteTo(TWordsToRead(addresses, List()));
  for (std::string &address : addresses) TakeRead(address, read);
  const std::optional<std::set<std::string>> leftOut = SettlePasted(addresses);
  // No answer, other people in the rows or other columns: in each case the fields would hit
  // something else than was meant, and nothing is written.
  if (!leftOut || PeopleOf(rows) != people || campaign_.Captions() != captions) return;
  const TListHistory::TStep step(History, BesideAddresses());
  TDataList &list = List();
  TEmptied emptied;
  std::vector<TRow> filled;
  std::vector<std::pair<TRow, std::string>> words;
  list.BeginUpdate();
  constexpr size_t few = 20;
  const auto moved = moved_;
  const bool areRows = cells.find('\t') != cells.npos;
  for (size_t i = 0; !cells.empty(); ++i) {
    std::vector<std::string> values = TakeValues(cells);
    const TWordsBeside *beside =
        email < std::ssize(values) ? TakeRead(values[static_cast<size_t>(email)], read) : nullptr;
    // The address of somebody who stays out is emptied, and so are the words beside it. His other
    // values are still written, as the lines must keep to their rows.
    if (email < std::ssize(values) && leftOut->contains(values[static_cast<size_t>(email)]))
      values[static_cast<size_t>(email)].clear(), beside = nullptr;
    AddColumnsFor(values, fields);
    // Lines beyond the chosen rows get new ones at the end: 5 lines on 3 rows add 2.
    const TRow &row = filled.emplace_back(i < rows.size() ? rows[i] : list.AddLine(""));
    if (beside) words.emplace_back(row, beside->Words);
    for (size_t field = 0; field < values.size(); ++field) PutIntoCell(row, fields[field], values[field], emptied);
  }
  // Run once for the whole paste, so that it can see whether the column is empty in the end. A
  // call for each cell would also read and write the folder each time.
  LeaveOutEmptied(emptied);
  KeepWords(list, words, words.empty() ? "" : ColumnForWords(list, campaign_));
  UseFirstOfSeveral();
  // Above 20 rows, lines with several columns, or a list of bare addresses, mean other people and
  // not corrections, so the moves noted by this paste are dropped. A single column of 21 addresses
  // beside names still counts as corrections.
  if (rows.size() > few && (areRows || !HasMoreThanAddresses(list)))
    moved_ = moved; // other people were pasted over these
  list.EndUpdate();
  if (email < std::ssize(fields)) ShowUnusable(filled);
}

void TRecipients::AddColumnsFor(const std::vector<std::string> &values, std::vector<int> &fields) const {
  // `fields` grows with the list and is kept by the caller, so later lines use the same new
  // columns: 4 values for 2 fields add two columns once.
  while (fields.size() < values.size())
    fields.push_back(List().InsertColumn(-1, FieldType::Str, ContentKind::None, GetNewColCaption(List())));
}

void TRecipients::AddressesChanged(int former) {
  TDataList &list = List();
  const int email = list.GetFieldByContent(ContentKind::Email);
  list.BeginUpdate();
  for (const TRow row : list.Rows()) {
    // Below 0 there was no column of addresses before, so nobody can have moved. Otherwise the
    // cell of the old column counts as the former address.
    if (former >= 0) NoteMoved(row, Trim(row.GetField(former)), Trim(row.GetField(email)));
    SetAddress(campaign_.Reached, list, row, row.GetField(email), PersonOfRow::Another);
  }
  list.EndUpdate();
  emit PersonChanged();
}

/// What stands in the column of the addresses.
static std::vector<std::string> AddressesOf(const TPastedRows &rows, int email) {
  std::vector<std::string> addresses;
  const auto column = std::ranges::find(rows.Columns, email) - rows.Columns.begin();
  // Pasted columns may have -1 as their target, which means that they aren't taken. Without the
  // test of `email`, a list without addresses would find one of those.
  for (std::string_view lines = rows.Lines; email >= 0 && column < std::ssize(rows.Columns) && !lines.empty();)
    if (std::vector<std::string> values = TakeValues(lines); column < std::ssize(values))
      addresses.push_back(std::move(values[static_cast<size_t>(column)]));
  return addresses;
}

TRow TRecipients::InsertLines(int index, TPastedRows rows) {
  const TListHistory::TStep step(History); // also around the answers: who stays out doesn't come back with them alone
  // Two lines that both end with a break count, a single copied row doesn't. Moves noted so far
  // are reported before the new rows come, which could otherwise hold a former address and look
  // like somebody who stayed.
  if (std::ranges::count(rows.Lines, '\n') > 1) // as before any other list that comes
    if (const std::vector<TMoved> moved = TakeMoved(); !moved.empty()) emit PeopleMoved(moved);
  TDataList &list = List();
  const int email = list.GetFieldByContent(ContentKind::Email);
  const std::vector<std::string> captions = campaign_.Captions();
  const TReadWords read =
      rows.AreFromHere ? TReadWords() : AskWhomToWriteTo(TWordsToRead(AddressesOf(rows, email), list));
  if (campaign_.Captions() != captions) return {}; // a colleague has saved other columns meanwhile
  // A place beyond the end becomes the end. A negative one stays so and appends each row; else
  // `index` moves on, which keeps the pasted order.
  index = std::min(index, list.GetCount());
  const TDataList before = list;
  std::vector<TRow> added;
  std::vector<std::pair<TRow, std::string>> words;
  list.BeginUpdate();
  std::vector<std::string_view> fields;
  for (std::string_view lines = rows.Lines; !lines.empty();) {
    const std::vector<std::string> values = TakeValues(lines);
    const auto isBlank = [](const std::string &value) { return TrimView(value).empty(); };
    // Blank lines are dropped only from foreign text. Rows cut here may be blank and come back as
    // they were.
    if (!rows.AreFromHere && std::ranges::all_of(values, isBlank)) continue;
    AddColumnsFor(values, rows.Columns);
    const TRow &row = added.emplace_back(list.InsertLine(index < 0 ? -1 : index++, ""));
    // The size is taken after AddColumnsFor, which may have widened the list. The views point into
    // `values`, so SetFields has to run before the next line is read.
    fields.assign(static_cast<size_t>(list.GetfieldCount()), "");
    for (size_t i = 0; i < values.size(); ++i)
      if (const int column = rows.Columns[i]; column >= 0) fields.at(static_cast<size_t>(column)) = TrimView(values[i]);
    row.SetFields(fields);
    std::string address(row.GetField(email));
    if (const TWordsBeside *const beside = TakeRead(address, read)) words.emplace_back(row, beside->Words);
    SetAddress(campaign_.Reached, list, row, address, PersonOfRow::Same);
  }
  KeepWords(list, words, words.empty() ? "" : ColumnForWords(list, campaign_));
  list.EndUpdate();
  // SettleAdded gets the list from before the paste, to compare the new rows with it. Rows that
  // aren't wanted were already inserted and go through Delete, which leaves empty handles in
  // `added`.
  if (const std::vector<TRow> unwanted = SettleAdded(before, added, rows.AreFromHere); !unwanted.empty()) {
    Delete(unwanted);
    std::erase_if(added, [](const TRow &row) { return !row; });
  }
  UseFirstOfSeveral();
  // This waits until unwanted rows are gone and each cell has its first address, so that nobody is
  // kept who isn't in the list.
  for (const TRow &row : added) KeepEntered(row.GetField(email));
  emit PersonChanged();
  ShowUnusable(added, rows.AreFromHere);
  return added.empty() ? TRow() : added.back();
}

TRow TRecipients::InsertPerson(const TRow &behind) {
  const TListHistory::TStep step(History);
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

bool TRecipients::EmailsDbMerge(std::span<const std::string> ofRun) {
  // There is nothing to merge here, which is a success and not a failure.
  if (campaign_.Reached.IsCleared()) return true;
  const std::shared_ptr<const void> lists = AddressLists.Prepare ? AddressLists.Prepare() : nullptr;
  if (!ofRun.empty()) History.Clear(); // who was written to stays in the list as it was then
  // Taken before the change, or SaveList couldn't tell what a person has left unsaved from what
  // this method writes.
  const TEdited before = Edited();
  bool isMet = false;
  History.Follow([&] {
    if (!ofRun.empty()) campaign_.Reached.Reach(List(), ofRun);
    isMet = MeetRecord(campaign_.Reached, List(), [this](std::string_view address) {
      // A complaint outweighs a bounce when somebody is on both lists. A list that isn't there
      // names nobody.
      const auto isListed = [&](const TAddressLists::THas &has) { return has && has(address); };
      return isListed(AddressLists.IsInAbusesList)   ? SentState::Abuse
             : isListed(AddressLists.IsInBounceList) ? SentState::Bounced
                                                     : SentState::Sent;
    });
  });
  // If the record couldn't be read, the list isn't written either, since it would lack what the
  // record knows.
  return isMet && SaveList(before);
}

std::string TRecipients::RefreshAndSave(const std::vector<TFetchedTable> &tables) {
  const TEdited before = Edited();
  std::string text = Renew(tables);
  // The text is returned even if saving failed; SaveList then leaves the campaign marked as
  // changed.
  SaveList(before);
  return text;
}

std::vector<std::string> TRecipients::DropUnnamed(const std::vector<std::string> &named) {
  const TEdited before = Edited();
  const TDataList &list = List();
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  const int email = list.GetFieldByContent(ContentKind::Email);
  std::unordered_set<std::string> present, keys;
  // The keys come from the present addresses and not from the stored column, so that a retyped row
  // counts with what stands there now.
  for (const TRow row : list.Rows()) present.insert(KeyOfAddress(row.GetField(email), list));
  TRenewedPeople people(campaign_.Renewed);
  const TTypedColumns typed(list, campaign_.Preferences.AutoUpdate);
  std::vector<std::string> added;
  const TReadWords read = TWordsToRead(named, list).Read();
  for (std::string address : named) {
    TakeRead(address, read);
    const std::string key = KeyOfAddress(address, list);
    // Somebody is new only if no row has him, the source hasn't named him before and nobody has
    // deleted him. A second spelling with the same key is passed over by `keys`.
    const bool isKnown = present.contains(key) || people.IsNamed(key) || people.WasDeleted(key, false);
    if (keys.insert(key).second && !isKnown) added.push_back(address);
  }
  const std::vector<TRow> gone = UnnamedRows(list, people, named);
  // What people typed into the row is handed over with it, so this has to happen while the row
  // still exists.
  for (const TRow &row : gone) // they come back when they are named again
    people.TakeOut(std::string(row.GetField(md5)), typed.Of(row));
  if (gone.empty()) return added;
  {
    // The block ends the step before SaveList runs. The text of the renewed people changes inside
    // it, so that undoing brings back the rows together with what is noted of them.
    const TListHistory::TStep step(History, Source());
    campaign_.Renewed = people.Text();
    Delete(gone);
  }
  SaveList(before);
  return added;
}

bool TRecipients::FreePeople(std::span<const std::string> addresses) {
  const TEdited before = Edited();
  bool isMet = false;
  History.Follow([&] { // the platform tells of them while people are at work
    campaign_.Reached.Free(List(), addresses);
    isMet = MeetRecord(campaign_.Reached, List());
  });
  return isMet && SaveList(before);
}

void TRecipients::LeaveOut(std::span<const std::string> addresses) {
  if (addresses.empty()) return;
  const TEdited before = Edited();
  const std::set<std::string_view> wanted(addresses.begin(), addresses.end());
  const int email = List().GetFieldByContent(ContentKind::Email), sent = List().GetFieldByContent(ContentKind::Sent);
  History.Follow([&] {
    for (const TRow row : List().Rows())
      if (!IsSent(row, sent) && wanted.contains(TrimView(row.GetField(email))))
        campaign_.Reached.Bar(row, SentState::Bounced);
  });
  SaveList(before);
}

void TRecipients::ReachElsewhere(std::span<const std::string> addresses) {
  History.Follow([&] {
    // The pass changes copies, which are taken over together when it has ended. In between, nobody
    // sees a list whose rows and reached people disagree.
    TReachedPeople reached = campaign_.Reached;
    TDataList list = List();
    const auto reach = [&](TProgress *) {
      reached.ReachElsewhere(list, addresses);
      MeetRecord(reached, list);
    };
    RunLong("qsCheckingRecipients", list, reach, false);
    campaign_.Reached = std::move(reached);
    List().TakeFields(list);
  });
  campaign_.SetDirty(true);
  emit DestFileChanged();
}

void TRecipients::ShowFates(const TReachedPeople::TFateOf &fateOf) {
  const TEdited before = Edited();
  History.Follow([&] {
    // The record is only read when the fates have changed something.
    if (campaign_.Reached.ShowFates(List(), fateOf)) MeetRecord(campaign_.Reached, List());
  });
  SaveList(before);
}

bool TRecipients::MeetRecord(TReachedPeople &reached, TDataList &list, const TReachedPeople::TStateOf &stateOf) {
  // A campaign without a record has nothing to compare, so callers go on to save.
  if (!campaign_.Record) return true;
  try {
    // The record must follow the present letter before the rows are compared with it, as the same
    // people may have got another one.
    campaign_.Record->Follow(campaign_.Preferences.Letter());
    reached.MeetRecord(*campaign_.Record, list, stateOf);
    return true;
  } catch (const ETovarelle &error) {
    ask_.Tell(error.what(), Picture::Error);
    return false;
  }
}

/// Archives, reports and earlier versions read there who was reached. When others have saved the list since, theirs stays:
/// every program counts for itself. False when it couldn't be written.
bool TRecipients::SaveList(TEdited before) {
  if (!campaign_.IsOpen() || !List().IsDirty()) return true;
  // If the list already had unsaved changes, writing it would save them without anybody asking for
  // it. If the folder isn't there, writing has to wait. Neither is a failure.
  if (before.List || StateOfFolder(campaign_) != FolderState::There) return true; // with the next save
  bool isSaved = false, isSeen = false;
  // The other thread works on this copy alone. What it learns of the files is taken back only
  // after a successful save.
  TCampaignDocument document = campaign_.Copy();
  RunLong("qsSavingCampaign", List(), [&](TProgress *) { // a long list on another thread, which locks itself
    const TFolderLock lock(document.Folder);
    // The check, the writing and the new look at the files share one lock. Otherwise somebody
    // could save between the check and the writing, and his list would be lost.
    isSeen = !document.Seen.AreTouched(document.Folder);
    isSaved = isSeen && document.SaveRecipients(ask_);
    if (isSaved) document.Seen = TSeenFiles::In(document.Folder);
  });
  if (isSaved) {
    campaign_.Seen = document.Seen;
    campaign_.RecipientsSaved();
  }
  // Three ways to end: written, or left alone because others have saved, both count as done; not
  // written although nobody else had saved is the failure below, which leaves the campaign to be
  // saved by hand.
  if (isSaved || !isSeen) {
    List().SetDirtyQev(false); // nobody is asked to save what only a send has written
    // Changes to the campaign from before this call still wait to be saved, so their mark stays.
    if (!before.Campaign) campaign_.SetDirty(false);
    return true;
  }
  campaign_.SetDirty(true);
  return false;
}

int TRecipients::UnlockedDestCount() const {
  const int sent = List().GetFieldByContent(ContentKind::Sent);
  int count = 0;
  // Without a column for the state the answer is 0, not the number of rows.
  if (sent >= 0)
    for (const TRow row : List().Rows()) count += !IsSent(row, sent);
  return count;
}
