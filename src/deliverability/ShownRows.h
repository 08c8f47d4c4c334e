// Which rows of an edited list are shown, and what they are grouped by.
//
// Bounces stand on two tabs: those of the routing platform, whose causes can be hidden, and the others. Of an address
// with several rows one is shown, on the routing tab and among complaints that of the open campaign if there is one.
// A group by source shows the rows of the ticked sources.
#pragma once
#include "deliverability/EditedList.h"
#include "deliverability/lists/BounceCauses.h"
#include "shared/NameMap.h"
#include <string>
#include <string_view>
#include <vector>

enum class ListPart { All, Collected, Routing };
enum class GroupedBy { Nothing = 0, Domain = 1, Mark = 2, Source = 3 };

class TShownRows {
public:
  /// The key of a group by source that stands for all campaigns but the open one.
  static constexpr std::string_view OtherCampaigns = "¤OTCA¤";

  /// `causes` are those of bounces; other lists have none.
  explicit TShownRows(TEditedList &list, TBounceCauses *causes = nullptr) : list_(list), causes_(causes) {}

  /// Sets the rows' flag "shown" and gathers the keys of the groups. To be called after every change.
  void Refresh();
  /// Bounces only. Each part keeps its groups.
  void SetPart(ListPart part);
  ListPart Part() const { return part_; }
  /// Tells whether a row stands on the present tab, as long as the columns stay.
  TEditedList::TPart IsInPart() const;
  bool HasRowsInPart() const;
  /// Of the open campaign; empty without one.
  void SetCampaign(const std::string &id);
  /// Rows were read anew: like those of another campaign they are refreshed when somebody looks at them.
  void SetOld() { isOld_ = true; }
  /// To be called by who shows the rows.
  void RefreshWhenOld() {
    if (isOld_) Refresh();
  }

  // Groups. The ticked ones are the filters of the table, which a key view changes.
  void GroupBy(GroupedBy by);
  GroupedBy Grouped() const { return groups_[Index()].By; }
  /// The rows that are shown while nothing is ticked.
  int GetAllCount() const { return allCount_; }
  /// To be called before the rows are read again; Refresh then ticks the same groups. For a campaign without rows it
  /// ticks the open one, or all others.
  void KeepGroups();

  // Causes of routing bounces
  void ChangeCauseVisibility(const TBounceCause &cause);
  /// At least one of its codes is shown.
  bool IsCauseVisible(const TBounceCause &cause) const;
  int GetCountBounceCause(const TBounceCause &cause) const;
  /// Shown or hidden by their cause alone.
  int GetBouncesCount() const { return count_; }

private:
  struct TGroups {
    GroupedBy By = GroupedBy::Nothing;
    bool AreKept = false;
    std::vector<std::string> Ticked; // none: all
  };
  /// What is asked of a row at each look, in the order of the addresses, then of the sources.
  struct TEntry {
    TRowId Row;
    uint32_t Person; // the number of the address
    uint32_t Code;   // in codes_
    uint8_t Source;  // in SourceKey
    bool IsRouting;
  };
  struct TCode {
    std::string Text;
    int Count = 0;
    bool IsHidden = false;
  };
  class TPass;
  size_t Index() const { return static_cast<size_t>(part_); }
  uint32_t NumberOf(std::string_view code);
  uint8_t SourceOf(std::string_view source) const;
  TEntry EntryOf(const TRow &row, const TBounceColumns &columns);
  void SortEntries();
  void InsertEntries(const std::vector<TRow> &rows);
  void CountGroups();
  void TellCodes();
  void ShowTicked();
  void SetKeyField(GroupedBy by);
  std::string_view SourceKey(uint8_t source) const;

  TEditedList &list_;
  TBounceCauses *causes_;
  ListPart part_ = ListPart::All;
  std::string campaign_;
  bool isOld_ = false;
  bool isOfOther_ = false; // the entries tell what belongs to the campaign that was open before
  TGroups groups_[3];
  int count_ = 0, allCount_ = 0;

  std::vector<TEntry> entries_;
  std::vector<TCode> codes_;
  TNameMap<uint32_t> codeNumbers_;
  uint32_t people_ = 0;
  int sortedAt_ = -1;
};
