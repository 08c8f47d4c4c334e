// Who may not be written to, as a send, a count or a marking asks for it: once for each address. Letter case, accents
// and blanks around an address don't count. The look-ups never change, so any number of threads may share them.
//
//   const TRowlistsAnswer lists = source.CreateRowlists(true);
//   if (!lists.Error.empty()) ...                      // tell it, and don't send
//   if (lists.Lists->IsInBlackList(address)) continue; // for each address
#pragma once
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListFiles.h"
#include "deliverability/lists/SeenAddresses.h"
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

class TRowlists {
public:
  /// The address itself, its domain or its ending (".ru") is in one of the ticked blacklists. "example.com" doesn't
  /// stand for "sub.example.com".
  bool IsInBlackList(std::string_view address) const;
  /// It bounced, whatever the source and the cause.
  bool IsInBounceList(std::string_view address) const;
  /// Its owner complained.
  bool IsInAbusesList(std::string_view address) const;

  /// To fill them: the rows of a list of that kind.
  void Add(ListKind kind, const TDataList &rows);
  void AddEntry(std::string_view address) { emails_.Add(address); }
  /// Somebody whose address isn't known (see UnsettledPeople.h).
  void AddKey(std::string_view key) { keys_.insert(std::string(key)); }
  /// The same, as TSeenAddresses knows them.
  void AddSeen(const std::unordered_set<uint64_t> &addresses) { seen_.insert(addresses.begin(), addresses.end()); }

private:
  TEntrySet emails_, domains_, bounces_, abuses_;
  std::set<std::string, std::less<>> keys_;
  std::unordered_set<uint64_t> seen_;
};

struct TRowlistsAnswer {
  std::shared_ptr<const TRowlists> Lists; // always there, as complete as it could be made
  /// A list exists and can't be read, or couldn't be renewed: who sends now writes to people on it. For the person.
  std::string Error;
  /// Ticked lists whose files are gone; a sentence for the person, empty when none is.
  std::string Missing;
  /// Before a send: who of the campaign's list seems to be known at another address.
  std::vector<TAlikePerson> Alike;
};

/// Makes the look-ups for the open campaign. The page of the lists does, since it may hold edits that no file has yet.
class TRowlistSource {
public:
  virtual ~TRowlistSource() = default;
  /// As things stand on the screen, saved or not; lists that come from databases are renewed. While somebody holds an
  /// answer, the same lists are handed out again, but not for a send: that gets the newest, and what is open is asked
  /// first. On the interface thread.
  virtual TRowlistsAnswer CreateRowlists(bool forSend) = 0;
};

/// People who may have unsubscribed and of whom nobody has been asked yet (see UnsettledPeople.h).
enum class Doubtful { MayBeWrittenTo, Wait };
/// The same from the files alone: `blacklists` are paths. For any thread. `edited` gives the rows of a list that is open
/// already, or null.
using TEditedRows = std::function<const TDataList *(const std::string &path)>;
/// Who has answered another company that sends from here isn't waited for.
using TIsOfAnother = std::function<bool(const std::string &to)>;
TRowlistsAnswer ReadRowlists(const std::string &blacklistsFolder, const std::vector<std::string> &blacklists,
                             const TEditedRows &edited = {}, Doubtful doubtful = Doubtful::MayBeWrittenTo,
                             const TIsOfAnother &isOfAnother = {});
