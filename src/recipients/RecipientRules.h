// The rules that go through every row of a recipient list. They need no window and change a table of their own or
// none at all, so that a worker can run them on a copy while the person still sees the list.
#pragma once
#include "campaign/ReachedPeople.h"
#include "data/DataList.h"
#include "data/ImportedList.h"
#include "shared/Ask.h"
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

/// Tells now and then how far a pass is. Throws EAbort when the person stops it.
void StepRow(TProgress *progress, int row, int count);

/// Mends each address as far as it can be, and gives rows without a key that of their address. A row keeps its sent
/// flag, and names that stood beside addresses get a column. Throws EAbort when the person stops it.
/// `changed` gets those that are written otherwise than before, not only taken out of a text: "ann@x,fr → ann@x.fr".
void CorrectAddresses(TDataList &list, TProgress *progress = nullptr, std::vector<std::string> *changed = nullptr);
/// Who has several addresses in the cell `email` gets his messages at the first, and the list keeps the others in the column
/// `others`: a new one without it. Returns these, by their keys: what is known of somebody there holds for him. Not when one of
/// them has a note somewhere, here or in `known`.
std::vector<TMovedPerson> UseFirstAddresses(TDataList &list, int email, const TDataList &known, TReachedPeople &reached,
                                            std::vector<std::string> *changed = nullptr, int others = -1);
/// The column in which a list of recipients keeps them; -1 without it.
int ColumnOfOthers(const TCustomDataList &list);
std::vector<std::string> OtherAddressesOf(const TRow &row, int others);
/// As sends see it, which mend slips of typing. Nobody has typed an empty one yet.
bool CanBeWrittenTo(std::string_view address);
/// Marks those of the rows with an address that nothing can be sent to, and of the whole list all rows with an address that
/// has a note somewhere: who deletes the note alone would write to its owner.
void MarkUnusableAddresses(TDataList &list, std::span<const TRow> rows);
/// Of the rows from `first` on.
void MarkUnusableAddresses(TDataList &list, int first = 0);

struct MarkRule {
  enum : unsigned {
    Duplicates = 1,
    Invalid = 2, // also empty rows
    Blacklist = 4,
    Bounces = 8,
    Correct = 16, // marks nothing
    Abuses = 32,
    All = 47,
    KeepNoted = 64, // what may be somebody's "no" (NotedAddresses.h) is no invalid address
  };
};

/// Who may not be written to; the deliverability lists fill this in. A rule whose list isn't there can't be used.
struct TAddressLists {
  using THas = std::function<bool(std::string_view address)>;
  THas IsInBlackList, IsInBounceList, IsInAbusesList;
  /// Called before a pass, which may run on another thread; what it returns is held until the pass has ended.
  std::function<std::shared_ptr<const void>()> Prepare;
  /// These want no more messages, of whatever campaign. False when that couldn't be written down, which the person knows then.
  std::function<bool(const std::vector<std::string> &people)> Block;
  unsigned UsableRules() const;
};

/// Of two rows with one address: the later one is to stay. It brings newer values, unless it leaves some out.
bool TellsMore(const TRow &later, const TRow &earlier, int email);

/// The present addresses of people, by their rows with former ones.
using TPresentAddresses = std::unordered_map<TRowId, std::string>;

/// Of copies that are about to go: the row that stays takes what only they say, and what later ones say otherwise, unless they may
/// be of another person at the same address. A "no" to the newsletter stays in any case. Who has moved takes all along to his
/// present address. `isRenewed`: a database has just said what stands there, which is newer than all that other rows say.
using TIsRenewed = std::function<bool(const TRow &row, int field)>;
void KeepValuesOfCopies(TDataList &list, const std::vector<TRow> &going, const TPresentAddresses &moved = {},
                        const TIsRenewed &isRenewed = {});
/// Of these rows, which go, those at whose address somebody else seems to stay: a relative or a colleague.
std::vector<TRow> OthersAmongCopies(const TDataList &list, const std::vector<TRow> &going);

/// `part` has some rows of this list, and becomes one of its own: what the rest says of a "no" of its people comes along.
void TakeRefusals(TDataList &part, const TDataList &whole);

struct TMarks {
  std::vector<TRowId> Rows; // to be marked, in the list's order
  int Duplicates = 0;
  int Listed = 0; // of these, valid addresses that stand once, and on a list of people not to write to
  struct TCorrection {
    TRowId Row;
    std::string Address;
  };
  std::vector<TCorrection> Corrections; // addresses that differ in more than letter case
};
/// Of rows with the same address, but for letter case and outer blanks, all are duplicates but the one that tells most. Throws
/// EAbort when the person stops it.
TMarks FindMarks(const TDataList &list, unsigned rules, const TAddressLists &lists, TProgress *progress = nullptr);
