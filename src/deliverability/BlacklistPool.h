// The blacklists of the person: the files of the blacklists folder, and which of them the open campaign minds. Everybody
// has one of addresses and one of domains that can't be deleted; a campaign always minds at least one of each kind.
//
// The campaign keeps the names of its lists, so ticks stay when the folder is read again, and come back with a file that
// was gone.
#pragma once
#include "deliverability/lists/ListFiles.h"
#include "session/Session.h"
#include <QObject>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Where colleagues who share the lists in `folder` with their campaigns keep them by now; empty when that is there.
std::string PresentPlaceOf(const std::string &folder, const std::string &campaigns);

/// One blacklist.
struct TDataItem {
  std::string FileName; // full path
  ListKind Kind = ListKind::Emails;
  bool IsDefault() const;
  /// The name of the file, or what the person calls the list that everybody has.
  std::string DisplayName() const;
};

class TBlacklistPool : public QObject {
  Q_OBJECT
public:
  explicit TBlacklistPool(TSession &session);

  /// Reads the folder again, which may be another one now.
  void InitPool() { ReadFolder(false); }
  /// The person had lists with entries, and the folder holds none: a disk that isn't there, or another folder. Nothing is
  /// made in it then, since an empty list frees everybody.
  bool AreListsGone() const;
  /// Asks whether to begin with empty lists when they are gone, and what becomes of those that the person had in another
  /// folder. Why nobody may be written to yet; empty when all is clear.
  std::string WhyNoLists();
  /// Several people use the campaigns folder, as its own lists tell or the person at the screen: then everybody's are kept
  /// there (ListsOfCampaigns), or where a colleague keeps them. False when these are kept there already; none while the person
  /// leaves it open.
  std::optional<bool> AreToBeShared();
  /// Takes them there. The person is told why they couldn't be.
  bool ShareWithColleagues();
  /// They were gone when the folder was read.
  bool AreListsBack() const { return wereGone_ && !AreListsGone(); }
  /// The lists that everybody has, then the others by name.
  const std::vector<TDataItem> &Items() const { return pool_; }
  int IndexOf(std::string_view path) const;
  const std::string &Folder() const { return folder_; }
  /// Reads the file, unless it is as it was at the last question. -1 when it can't be read.
  int CountOf(const TDataItem &item);
  /// Date and number of entries, for a hint.
  std::string InfoTip(const TDataItem &item);

  // Ticks
  /// They belong to this campaign alone; empty while none is open.
  std::string CampaignName() const { return session_.Campaign.Name(); }
  bool ListsAlreadySelected(const TDataItem &item) const;
  /// The last list of its kind can't be unticked: the person is told, and it stays.
  void Tick(const TDataItem &item, bool ticked);
  void TickAll();
  /// But for the lists that everybody has.
  void UntickAll();
  /// The paths of the ticked lists, also of those whose files are gone since.
  std::vector<std::string> Selection() const;

  // Files. Each asks for what it needs and gives the place of the new list; -1 when there is none.
  int NewFile(ListKind kind);
  int DuplicateFile(const TDataItem &item);
  /// The first free name.
  std::string GetBlacklistDefaultName(ListKind kind) const;
  /// Asks first. `close` is called before the file goes.
  bool DeleteFile(const TDataItem &item, const std::function<void()> &close);

signals:
  /// Lists came, went or were ticked.
  void Changed();

private:
  void ReadFolder(bool tellMissing);
  /// Takes the ticks from the campaign. Lists whose files are gone are told when wanted.
  void LoadPrefs(bool tellMissing);
  void MakeDefaults();
  void RememberLists();
  enum class Lists { AreThere, HaveMoved };
  void TellColleagues(Lists lists = Lists::AreThere) const;
  /// Where colleagues who use the same campaigns have their lists, or will have them.
  std::string SharedFolder() const;
  /// All colleagues follow this person when he leaves them for another folder.
  bool MayMove(const std::string &lists) const;
  /// The folder that people were blocked in before this one; empty when it was this one.
  std::string FormerFolder() const;
  std::string ListsOutOfReach() const;
  std::string ListsOfOthers() const;
  void StayAlone();
  bool IsAlone() const;
  bool MayDoWithout(const std::string &place);
  bool MayBeginAnew();
  bool SettleFormerLists(const std::string &former);
  void SetTicked(const std::vector<std::string> &names);
  bool IsLatestBlacklistType(ListKind kind, bool inPool) const;
  std::string AskName(const std::string &proposal, ListKind kind);
  void Tell(const std::string &text) const;

  struct TCount {
    std::string FileName;
    int64_t Time = 0;
    int Count = 0;
  };
  TSession &session_;
  std::string folder_;
  std::vector<TDataItem> pool_;
  std::vector<std::string> ticked_, missing_; // names of files
  std::vector<TCount> counts_;
  bool wereGone_ = false, isAsking_ = false;
};
