/*
 * Checks the addresses and values of a recipient list and later applies the outcome to the
 * campaign. CheckRecipients lets TRecipientPass read the list and collect row ids, counts and
 * states; MendCopies then works these into copies of the list and of the reached people.
 * ApplyRecipientPass takes the copies over and, if asked to clean, removes the rows that must go.
 * The ids tie these steps together, so they must still name the same rows when the result is
 * applied.
 */
#include "sending/RecipientPass.h"
#include "base/Errors.h"
#include "campaign/DeletedPeople.h"
#include "campaign/RowAddress.h"
#include "data/RowsWhere.h"
#include "message/MergeFields.h"
#include "recipients/FilledColumns.h"
#include "recipients/RecipientRules.h"
#include "recipients/RenewedPeople.h"
#include "recipients/RowTexts.h"
#include "recipients/SameValues.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

namespace {

constexpr const char *workstationFile = "hfeml1.dat";

/// Longer than so many characters.
bool IsLonger(std::string_view value, int most) {
  // Bytes of the form 10xxxxxx continue a UTF-8 character and aren't counted: "été" has 5 bytes
  // but isn't longer than 3. A text with no more bytes than `most` needs no counting.
  return value.size() > static_cast<size_t>(most) &&
         std::count_if(value.begin(), value.end(), [](char c) { return (c & 0xC0) != 0x80; }) > most;
}

// For one run: Run moves the result out. The request and the progress are only referred to and
// must outlive the object.
class TRecipientPass {
public:
  TRecipientPass(const TRecipientPassRequest &request, TProgress &progress)
      : request_(request), progress_(progress), list_(request.List), noted_(list_), header_(request.Message),
        email_(list_.GetFieldByContent(ContentKind::Email)), sent_(list_.GetFieldByContent(ContentKind::Sent)) {
    FindUsedColumns();
  }

  TRecipientPassResult Run() {
    // Loaded before the check and saved after it, so that UniqueCount also covers the addresses of
    // earlier passes.
    workstation_.LoadFromFile(request_.ApplicationData + workstationFile);
    if (request_.IsTest) CheckTests();
    else CheckRows();
    KeepWorkstation();
    return std::move(result_);
  }

private:
  void FindUsedColumns() {
    const TMessageSnapshot &message = request_.Message;
    std::set<int> columns;
    const auto use = [&](std::string_view text) {
      // A field that names no column gives a negative number and is passed over. The set keeps a
      // column once, however often the message uses it.
      for (const std::string_view field : FieldsOf(text))
        if (const int column = ColumnNamed(message, field); column >= 0) columns.insert(column);
    };
    use(message.Html);
    use(message.Text);
    for (const auto &[name, value] : message.HeaderLines) use(value);
    // Referenced contents bring fields of their own into the message; without this their columns
    // would escape the check for long values.
    if (message.References)
      for (const TReference *reference : ReferencesIn({message.Html, message.Text}, *message.References))
        for (const TContenu &content : reference->Contents) use(content.Text);
    used_.assign(columns.begin(), columns.end());
  }

  // A test goes by the same walk as a send, and deletes or marks nobody.
  void CheckTests() {
    TRecipientWalk walk(list_, request_.Tests, true, request_.Lists);
    for (TNextDest next; walk.GetNextDest(next);) {
      CheckValues(next.Row, next.Recipient);
      Count(next.Address);
    }
  }

  void CheckRows() {
    result_.Faults.Checked = list_.GetCount();
    // Needs a walk of its own beforehand: which of several rows stays is known only after the last
    // one.
    FindStaying();
    std::vector<std::string_view> fields;
    for (int i = 0; i < list_.GetCount(); ++i) {
      StepRow(&progress_, i, list_.GetCount());
      const TRow row = list_.Get(i);
      const std::string_view typed = row.GetField(email_);
      std::string address = CorrectEmail(typed);
      const bool isUsable = IsUsableAddress(address, request_.Tests, noted_);
      // A usable address is judged by MustGo. Without one, only a blank row goes.
      if (isUsable ? MustGo(row, address) : IsBlank(row)) {
        result_.ToDelete.push_back(row.Id());
        continue;
      }
      if (!isUsable) { // the person stays in the list until somebody corrects the address
        // Who has already been sent the message is no fault any more, though his address can't be
        // used.
        result_.Faults.Invalid += !IsSent(row, sent_);
        continue;
      }
      row.GetFields(fields);
      // Only the check sees the corrected address here; the list gets it in MendCopies. The field
      // is a view of `address`, which therefore may be moved away only after CheckValues.
      if (email_ >= 0) fields[static_cast<size_t>(email_)] = address;
      CheckValues(row, {fields, i + 1});
      Count(address);
      if (address != typed) result_.Addresses.push_back({row.Id(), std::move(address)});
    }
  }

  /// Of several rows with one address one that knows that the person was reached stays, and of those the one that tells
  /// most, as when a list comes in.
  void FindStaying() {
    if (!request_.DeleteDuplicates) return;
    seen_.SetCapacity(std::max(list_.GetCount(), 100));
    for (const TRow row : list_.Rows()) {
      // These rows go in any case, so none of them may be chosen as the one that stays.
      if (request_.Former.contains(row.Id())) continue;
      const std::string key = LowerText(CorrectEmail(row.GetField(email_)));
      int32_t index = -1;
      // InsertKey is true for a new key, and then this row is the one that stays for now. Ids are
      // stored one higher, and IsDuplicate must take the one off again as is done here.
      if (key.empty() || seen_.InsertKey(BlockOf(key), row.Id() + 1, index) || index < 0) continue;
      const TRow other(list_, seen_.GetData(index) - 1);
      const bool isSent = IsSent(row, sent_);
      // If only one of the two was sent the message, that one stays, wherever it stands. If both
      // or neither were, TellsMore decides, and the earlier row stays unless the new one tells
      // more.
      if (isSent == IsSent(other, sent_) ? TellsMore(row, other, email_) : isSent) seen_.SetData(index, row.Id() + 1);
    }
  }

  // True when the row is to be deleted. Faults, states and names are noted on the way, so it may
  // be called only once for a row.
  bool MustGo(const TRow &row, std::string_view address) {
    TRowFaults &faults = result_.Faults;
    // Someone who is freed counts as not sent, so the blacklist can still take him out.
    const bool isFree = MayBeFreed(row, address), isSent = !isFree && IsSent(row, sent_);
    const TRowlists *lists = request_.Lists.get();
    // IsDuplicate also sets staying_, which Name reads. A former row isn't looked up, and Name
    // doesn't need staying_ for it.
    const bool isFormer = request_.Former.contains(row.Id()),
               isSecond = !isFormer && request_.DeleteDuplicates && IsDuplicate(row, address),
               isBlocked = lists && !isSent && lists->IsInBlackList(address);
    // A blocked row that is also a duplicate falls through and counts as a duplicate, but isn't
    // named.
    if (isBlocked && !isSecond) return Delete(row, faults.Filtered, result_.Deleted.Blocked);
    if (isFormer || isSecond) {
      if (!isBlocked) Name(row, isFormer);
      return Delete(row, faults.Duplicates, result_.Deleted.Duplicates);
    }
    // Can't clash with the marks below: a person is freed only when his address is on neither
    // list.
    if (isFree) result_.States.push_back({row.Id(), SentState::NotSent});
    if (lists) {
      int others = 0; // who has it already isn't left out
      // A mark from an earlier check isn't a receipt, so such a person counts again among the
      // faults. An address on both lists counts as a complaint.
      const bool hasIt = isSent && !WasMarked(row);
      if (lists->IsInAbusesList(address)) Mark(row, SentState::Abuse, hasIt ? others : faults.Abuses);
      else if (lists->IsInBounceList(address)) Mark(row, SentState::Bounced, hasIt ? others : faults.Bounces);
    }
    return false;
  }

  /// Somebody else at the same address comes before all who merely stand there twice.
  void Name(const TRow &row, bool isFormer) {
    constexpr size_t enough = 20;
    std::vector<std::string> &first = isFormer ? result_.Faults.FirstFormer : result_.Faults.FirstDuplicates;
    // Former ones stop at 20. Duplicates go on until 20 with another name have been found, since
    // each of those can still push out one who merely stands there twice.
    if (isFormer ? first.size() == enough : others_ == enough) return;
    std::string name, staying;
    if (!isFormer) {
      AppendCompared(name, NameOf(row, ""));
      AppendCompared(staying, NameOf(TRow(list_, staying_), ""));
    }
    const bool isOther = !name.empty() && name != staying;
    // With 20 entries, 3 of them others, a further one goes to index 3 and the last entry drops
    // off. One who isn't goes to the end, and drops off at once when there are 20 already.
    first.insert(isOther ? first.begin() + others_++ : first.end(), NameOf(row));
    first.resize(std::min(first.size(), enough));
  }

  // The answer is always true, so that MustGo can count, note and return in one step.
  static bool Delete(const TRow &row, int &count, std::vector<std::string> &people) {
    ++count;
    people.push_back(ValuesOf(row));
    return true;
  }

  /// An earlier check found him among the bounces or complaints.
  bool WasMarked(const TRow &row) const {
    // The column alone doesn't tell a bounce after a real send from the mark of a check. IsBarred
    // does, and where nothing has ever been sent, only a check can have set it.
    const SentState state = ReadSentState(row.GetField(sent_));
    return (state == SentState::Bounced || state == SentState::Abuse) &&
           (request_.HasNeverSent || request_.Reached.IsBarred(row));
  }
  /// Somebody has taken him off since.
  bool MayBeFreed(const TRow &row, std::string_view address) const {
    const TRowlists *lists = request_.Lists.get();
    // Without lists nobody is freed: nothing then shows that he was taken off.
    return lists && WasMarked(row) && !lists->IsInBounceList(address) && !lists->IsInAbusesList(address);
  }

  bool IsDuplicate(const TRow &row, std::string_view address) {
    key_ = LowerText(address);
    int32_t index = -1;
    // FindStaying has already stored who stays: if rows 4 and 9 share an address and 9 stays, 10
    // is stored, row 4 reads 9 and must go, and row 9 finds itself.
    if (seen_.InsertKey(BlockOf(key_), row.Id() + 1, index)) return false;
    staying_ = index >= 0 ? seen_.GetData(index) - 1 : row.Id();
    return staying_ != row.Id();
  }

  void Mark(const TRow &row, SentState state, int &count) {
    // Counted even when the row already has this state, so that a repeated check reports the same
    // number.
    ++count;
    const SentState now = ReadSentState(row.GetField(sent_));
    // What has come back may be another campaign's message: who has received this one stays as he is.
    if (now == state || (now != SentState::NotSent && !request_.Reached.IsBarred(row))) return;
    result_.States.push_back({row.Id(), state});
  }

  void CheckValues(const TRow &row, const TRecipient &recipient) {
    // Also done for a test recipient without a row. What follows is noted by row id and needs one.
    const THeaderChecks::RowFault fault = header_.CheckHeaderSubst(recipient);
    if (fault != THeaderChecks::RowFault::None) {
      (fault == THeaderChecks::RowFault::TooLong ? result_.HasTooLongHeader : result_.HasBadAddress) = true;
      if (row) result_.HeaderFaults.push_back(row.Id());
    }
    if (!row) return;
    if (recipient.Fields.size() > static_cast<size_t>(list_.GetfieldCount()))
      result_.TooManySeparators.push_back(row.Id());
    // A negative limit switches the check for length off.
    if (request_.LongestValue < 0) return;
    bool isTooLong = false;
    for (const int column : used_)
      if (IsLonger(recipient.Field(column), request_.LongestValue)) {
        // Each column that is too long is noted, but the row only once, after the loop.
        result_.TooLongColumns.insert(column);
        isTooLong = true;
      }
    if (isTooLong) result_.TooLongData.push_back(row.Id());
  }

  void Count(std::string_view address) { workstation_.InsertStr(EncodeText(LowerText(address), WindowsCodePage)); }

  void KeepWorkstation() {
    result_.UniqueCount = workstation_.Count();
    std::string key;
    // Goes through the whole table, earlier passes included, so that the number fits UniqueCount.
    // The keys are in lower case, as IsGeneric needs them.
    if (request_.Rules)
      for (int32_t i = workstation_.First(); i >= 0; workstation_.Next(i)) {
        workstation_.getStr(i, key);
        result_.UniqueGenerics += request_.Rules->IsGeneric(key);
      }
    try {
      workstation_.SaveToFile(request_.ApplicationData + workstationFile);
    } catch (const EFileError &) {
      // It only counts addresses.
    }
  }

  // Members are initialised in this order: noted_, email_ and sent_ read list_, which must stay
  // above them.
  const TRecipientPassRequest &request_;
  TProgress &progress_;
  const TDataList &list_;
  const TNotedAddresses noted_;
  const THeaderChecks header_;
  const int email_, sent_;
  std::vector<int> used_; // columns in the message
  THashTab seen_{THashTab::ExactKeys};
  THashFile workstation_;
  std::string key_;
  TRowId staying_ = 0;        // of the latest duplicate
  std::ptrdiff_t others_ = 0; // at the beginning of FirstDuplicates
  TRecipientPassResult result_;
};

/// It takes seconds when hundreds of thousands have bounced, so the window waits for copies.
void MendCopies(const TRecipientPassRequest &request, TRecipientPassResult &result) {
  // The request stays as it is. The copies keep the row ids, by which the findings are applied.
  TDataList &list = result.List = request.List;
  TReachedPeople &reached = result.Reached = request.Reached;
  list.BeginUpdate();
  // The addresses come first, so that Bar meets each row with its corrected one.
  for (const auto &[id, address] : result.Addresses)
    SetAddress(reached, list, TRow(list, id), address, PersonOfRow::Same);
  for (const auto &[id, state] : result.States) reached.Bar(TRow(list, id), state);
  const std::vector<TRow> foreign = RowsWithForeignKeys(list, false);
  result.HasOtherKeys = !foreign.empty();
  const TRenewedPeople renewed(foreign.empty() ? "" : request.Renewed);
  const int email = list.GetFieldByContent(ContentKind::Email), md5 = list.GetFieldByContent(ContentKind::Md5);
  // The address itself doesn't change here: it is set again for the sake of the key that belongs
  // to it.
  for (const TRow &row : foreign) // by the former one a database knows who has moved
    if (!renewed.CameAlone(std::string(row.GetField(md5))))
      SetAddress(reached, list, row, std::string(row.GetField(email)), PersonOfRow::Same);
  list.EndUpdate();
}

/// Those with the flag ToDelete, but for who stays in another row. A database brings them back when they may be written to
/// again.
void TakeOutOfRenewed(TCampaign &campaign) {
  const TDataList &list = campaign.Recipients;
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  const TTypedColumns typed(list, campaign.Preferences.AutoUpdate);
  std::unordered_set<std::string_view> staying;
  // All staying keys must be known before the second loop, since the row that stays may come after
  // its copy. They are views into the list, which must not change meanwhile.
  for (const TRow row : list.Rows())
    if (!row.GetFlag(RowFlag::ToDelete)) staying.insert(row.GetField(md5));
  TRenewedPeople renewed(campaign.Renewed);
  for (const TRow row : list.Rows())
    if (row.GetFlag(RowFlag::ToDelete) && !staying.contains(row.GetField(md5)))
      renewed.TakeOut(std::string(row.GetField(md5)), typed.Of(row));
  campaign.Renewed = renewed.Text();
}

/// Before a send the databases have just said what their columns hold: their rows come first of those with one key.
TIsRenewed RenewedIn(const TCampaign &campaign, const std::vector<TRow> &going) {
  const TDataList &list = campaign.Recipients;
  std::vector<bool> isFilled(static_cast<size_t>(list.GetfieldCount()));
  for (const TAutoUpdateListInfos &infos : campaign.Preferences.AutoUpdate)
    for (const TFilledColumns filling(infos, list); const int field : std::views::iota(0, list.GetfieldCount()))
      if (filling[field] != TFilledColumns::None) isFilled[static_cast<size_t>(field)] = true;
  // No database fills a column, so no row has precedence: the function stays empty.
  if (std::ranges::find(isFilled, true) == isFilled.end()) return {};
  const int md5 = list.GetFieldByContent(ContentKind::Md5);
  const TRenewedPeople renewed(campaign.Renewed);
  // If a key was named for 2 rows and 4 in the list have it, the loop below takes the first 2 in
  // the order of the list: the number goes from 2 to 0, and the others no longer pass.
  std::unordered_map<std::string, int> named; // how many rows of those with copies
  for (const TRow &row : going) {
    std::string key(row.GetField(md5));
    const int rows = renewed.IsNamed(key) ? renewed.RowsOf(key) : 0;
    named.emplace(std::move(key), rows);
  }
  std::unordered_set<TRowId> rows;
  for (const TRow row : list.Rows())
    if (const auto known = named.find(std::string(row.GetField(md5))); known != named.end() && known->second-- > 0)
      rows.insert(row.Id());
  // The function owns what it needs, as it outlives the locals here.
  return [isFilled = std::move(isFilled), rows = std::move(rows)](const TRow &row, int field) {
    return isFilled[static_cast<size_t>(field)] && rows.contains(row.Id());
  };
}

} // namespace

TRecipientPassResult CheckRecipients(const TRecipientPassRequest &request, TProgress &progress) {
  TRecipientPassResult result = TRecipientPass(request, progress).Run();
  // Carried along because ApplyRecipientPass gets only the result, not the request.
  result.Former = request.Former;
  MendCopies(request, result);
  return result;
}

void ApplyRecipientPass(TCampaign &campaign, const TRecipientPassResult &result, bool clean) {
  TDataList &list = campaign.Recipients;
  list.BeginUpdate();
  // The fields are taken over only if the pass has changed one of them.
  if (!result.Addresses.empty() || !result.States.empty() || result.HasOtherKeys) list.TakeFields(result.List);
  campaign.Reached = result.Reached;
  if (clean && !result.ToDelete.empty()) {
    // Flags left from before would otherwise send rows away that this pass wants to keep.
    list.SetFlagOfAll(RowFlag::ToDelete, false);
    for (const TRowId id : result.ToDelete) TRow(list, id).SetFlag(RowFlag::ToDelete, true);
    const std::vector<TRow> going =
        RowsWhere(list.Rows(), [](const TRow &row) { return row.GetFlag(RowFlag::ToDelete); });
    // This and the next two steps still read the rows that go, so PackToDelete has to be last. The
    // values are passed on first, to the copies that stay.
    KeepValuesOfCopies(list, going, result.Former, RenewedIn(campaign, going));
    if (!campaign.Renewed.empty()) TakeOutOfRenewed(campaign);
    NoteDeleted(campaign, going);
    list.Rows().PackToDelete();
  }
  list.EndUpdate();
}
