// Who is still to be written to, one after the other. The count before a send and the send itself both walk here, so
// that they always agree:
//
//   - a row that was reached is passed over, and so is one whose address stands in a row that was given already
//   - so are addresses on blacklists, bounces and complaints
//   - and so is a row that nothing can be sent to before somebody corrects its address, or decides about a note that the
//     list has beside it (TUnaddressed)
//   - who was tried in vain before comes after those who weren't tried yet (TakeLast)
//
// A test goes to the test addresses instead, each with the fields of its row or, without one, with empty fields. Whoever says no
// gets none either.
#pragma once
#include "data/DataList.h"
#include "deliverability/lists/Rowlists.h"
#include "engine/hashing/HashTab.h"
#include "message/Template.h"
#include "recipients/NotedAddresses.h"
#include "sending/TriedPeople.h"
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

inline TBlock BlockOf(std::string_view text) { return {text.data(), static_cast<int32_t>(text.size())}; }

/// The test addresses of a campaign, found by any letter case.
class TTestAddresses {
public:
  TTestAddresses() = default;
  explicit TTestAddresses(std::string_view text);
  const std::vector<std::string> &Items() const { return items_; }
  bool IsTestEmail(std::string_view address) const;

private:
  std::vector<std::string> items_, lower_;
};

/// "nadia@web" isn't one, but "nadia@web,example" is: the checks mend it.
bool IsUsableAddress(std::string_view address, const TTestAddresses &tests, const TNotedAddresses &noted);

/// Nobody is written to who is on one of the lists. Without lists everybody may be.
bool MayBeWrittenTo(std::string_view address, const TRowlists *lists);

struct TNextDest {
  std::string Address; // trimmed
  TRow Row;            // none for a test address that isn't in the list
  TRecipient Recipient;
};

class TRecipientWalk {
public:
  /// The list and the tests must outlive the walk.
  TRecipientWalk(const TDataList &list, const TTestAddresses &tests, bool isTest,
                 std::shared_ptr<const TRowlists> lists);
  void TakeLast(std::shared_ptr<const TTriedPeople::TTurns> turns) { turns_ = std::move(turns); }
  /// Valid until the next call. False when nobody is left.
  bool GetNextDest(TNextDest &next);

private:
  bool NextTest(TNextDest &next);
  bool NextRow(TNextDest &next);
  void FindTestRows();
  void PassOverReached();

  const TDataList &list_;
  const TTestAddresses &tests_;
  const TNotedAddresses noted_;
  const bool isTest_;
  const std::shared_ptr<const TRowlists> lists_;
  const int email_, sent_;
  int index_ = 0;
  std::shared_ptr<const TTriedPeople::TTurns> turns_;
  TTriedPeople::Turn turn_ = TTriedPeople::First;
  THashTab given_{THashTab::ExactKeys};
  std::unordered_map<std::string, int> testRows_; // by address in lower case
  std::vector<std::string_view> fields_;
  std::string key_, address_;
};

/// Somebody is left. Moves the walk.
bool HasMore(TRecipientWalk &walk);

/// How many a send reaches: no more than `maximum`, when that isn't 0. The counts of their qualities are optional.
class TProgress;
class TQualification;
int CountDest(TRecipientWalk &walk, int maximum, TQualification *qualities = nullptr, TProgress *progress = nullptr,
              int rows = 0);
