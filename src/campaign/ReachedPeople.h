// Who has received the campaign: whoever wants to know asks here. People are known by the keys of their addresses.
//   - the record (Record.h) has everybody whom a send of any program has reached, whatever became of the list. MeetRecord
//     takes in what is new there, and tells it whom a person here has freed.
//   - the sent column of the list (SentState) and "Recipients/Reached.txt" say the same to archives, to other computers and
//     to earlier versions of the program; who was reached before there were records stands only there. The file has a line
//     for each person whom no row says to be reached: key, tab, digit of the state. "-" instead of the digit: the row says
//     that the person bounced or complained, and no message ever went there. "=" and the digest of a name: so is called
//     who has the address now, and hasn't got it.
// A row can be deleted, replaced by another file's or given another address; when the address comes back, be it weeks
// later, nobody is written to a second time. Who stands in several rows was reached in all of them.
//
// In memory all of them are known, so that a look at one address takes in no other rows. Who writes sent flags
// does it here, else they come back. A copy shares its content until one of both changes.
#pragma once
#include "campaign/Record.h"
#include "data/DataList.h"
#include "data/SentState.h"
#include "engine/hashing/HashTab.h"
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <span>

/// The key of an address: the same for every way of writing it in small and capital letters.
std::string KeyOfAddress(std::string_view address, const TDataList &list);
/// Lists of other programs have keys of other forms.
bool IsKeyOfAddress(std::string_view text);

class TReachedPeople {
public:
  /// Nothing for a row that wasn't sent to.
  void Remember(const TRow &row);
  void Remember(const TDataList &list);
  /// Rows of people who were sent the message, whether or not they say so.
  std::vector<TRow> Among(const TDataList &list) const;
  /// Gives these rows their flags back.
  void Restore(TDataList &list) const;
  void Restore(const TRow &row) const;

  /// The row's flag, with NotSent also what is known of the person.
  void SetState(const TRow &row, SentState state);
  /// Before a send somebody was found among the bounces or complaints and won't get the message. When he leaves those
  /// lists (NotSent) he may have it, unless a message went there before.
  void Bar(const TRow &row, SentState state);
  bool IsBarred(const TRow &row) const;
  bool HasBarred() const { return barred_ && !barred_->empty(); }
  /// Somebody else has had the message at the address with this key: whom the row names hasn't, and gets it when he has another one.
  void NoteSuccessor(std::string_view key, const TRow &row);
  bool IsSuccessor(std::string_view key, const TRow &row) const;
  /// People who were sent the message, whether they still stand in the list or not.
  int Count() const;
  bool Has(std::string_view key) const { return IndexOf(key) >= 0 && !(barred_ && barred_->contains(key)); }
  /// And it hasn't come back from there.
  bool HasReceived(std::string_view key) const { return Has(key) && StateOf(key) != SentState::Bounced; }
  /// Everybody in the list counts as reached, or nobody at all but these: keys.
  void RazSent(TDataList &list, bool set, std::span<const std::string> except = {});
  /// These didn't get the message after all. Who has bounced or complained stays.
  void Free(TDataList &list, std::span<const std::string> addresses);
  void Clear();
  /// That was a mistake: whoever was reached `before` counts as such again.
  void TakeBackClearing(const TReachedPeople &before);
  /// It was none: of those, whoever was free `then` may have the message again.
  void FreeAgain(const TReachedPeople &before, const TReachedPeople &then);
  /// So it is, and the record doesn't know it yet: it hears of it with the save (MeetRecord), not before.
  bool IsCleared() const { return cleared_ != nullptr; }

  /// What the deliverability lists say of somebody who was sent to.
  using TStateOf = std::function<SentState(std::string_view address)>;
  /// The record learns whom a person here has freed since, and the list, which has its columns and keys by now, whom
  /// others have reached. False when there was nothing new. Throws EFileError.
  bool MeetRecord(TRecord &record, TDataList &list, const TStateOf &stateOf = {},
                  TRecord::Sender sender = TRecord::Sender::Others);
  /// What became of the messages that people have received. `fateOf` gets a key and what is known now.
  using TFateOf = std::function<SentState(std::string_view key, SentState known)>;
  /// Whoever gets NotSent may have the message again; true when there is somebody, whom the record doesn't know yet.
  bool ShowFates(TDataList &list, const TFateOf &fateOf);
  /// All of them: keys.
  std::vector<std::string> Received() const;
  /// Of whom the record knows nothing: keys.
  std::vector<std::string> UnknownTo(const TRecord &record) const;
  /// These were reached, whether or not the record could be told.
  void Reach(TDataList &list, std::span<const std::string> addresses);
  /// So are these, by another campaign: also whom the record of this one calls free.
  void ReachElsewhere(TDataList &list, std::span<const std::string> addresses);
  /// What others have written since this program and they knew the same people, `before`: whom they have reached, and who
  /// didn't get the message after all. The rows of the list say so.
  void TakeOver(TDataList &list, const TReachedPeople &before, const TReachedPeople &theirs);
  /// The file "Reached.txt" for a campaign with this list.
  std::string Text(const TDataList &list) const;
  void ReadText(std::string_view text);
  /// The same beside those who are known already.
  void AddText(std::string_view text);

private:
  void Remember(const TRow &row, int sent, int md5);
  void Restore(const TRow &row, int sent, int md5) const;
  SentState Missing(const TRow &row, int sent, int md5) const;
  int32_t IndexOf(std::string_view key) const;
  SentState StateOf(std::string_view key) const;
  void Add(std::string_view key, SentState state);
  void Set(const TRow &row, SentState state);
  void Tell(TRecord &record);
  void ShowIn(TDataList &list, const TStateOf &stateOf = {});
  void SetBarred(const std::string &key, bool isBarred);
  void ForgetSuccessors(std::string_view key);
  bool IsBarred(std::string_view key) const { return barred_ && barred_->contains(key); }
  THashTab &Own();
  std::shared_ptr<THashTab> people_; // none while nobody is known
  using TKeys = std::set<std::string, std::less<>>;
  std::shared_ptr<TKeys> barred_; // keys
  TKeys successors_;              // a key, "=" and the digest of a name
  /// What a person has decided here and the record doesn't know yet.
  struct TDecision {
    SentState State;
    TRecord::Why Why;
  };
  std::map<std::string, TDecision, std::less<>> decided_;
  std::shared_ptr<const THashTab> cleared_; // everybody who was known then
};

/// Of those who stand in the list.
std::vector<std::string> AddressesOf(const TDataList &list, std::span<const std::string> keys);

/// Who stands in several rows was reached when one of them says so.
void ShareSentFlags(TDataList &list);
