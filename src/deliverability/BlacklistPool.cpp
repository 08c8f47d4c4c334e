/*
 * Keeps the lists that a campaign can use: reads them from one folder, notes which are ticked, and
 * makes, copies or deletes their files. ReadFolder is the centre; it fills pool_ from the disk,
 * after which LoadPrefs looks up the campaign's names in it and fills ticked_ and missing_. The
 * setting Held remembers a folder where lists with entries were seen, so that an emptied or
 * changed folder leads to a question in WhyNoLists. Colleagues who share campaigns find the folder
 * of the lists through a small text file. Indexes and items hold until the pool is read again.
 */
#include "deliverability/BlacklistPool.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/SaveIt.h"
#include "deliverability/lists/CompanyKey.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListFiles.h"
#include "deliverability/lists/ListTexts.h"
#include "deliverability/lists/ListsElsewhere.h"
#include "deliverability/lists/LostEntries.h"
#include "deliverability/lists/RenewedEntries.h"
#include "shared/Acts.h"
#include "shared/Dates.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <QScopedValueRollback>
#include <algorithm>
#include <filesystem>
#include <utility>

namespace {

const char *DefaultList(ListKind kind) {
  return kind == ListKind::Domains ? ListName::DefaultDomains : ListName::DefaultEmails;
}
const std::vector<std::string> &DefaultLists() {
  static const std::vector<std::string> names{ListName::DefaultDomains, ListName::DefaultEmails};
  return names;
}

/// Where lists with entries were seen last.
constexpr const char *settingsKey = "\\Blacklists", *heldSetting = "Held";
/// The campaigns folder that nobody else uses, as the person has said, and which lists of others lay there all the same.
constexpr const char *aloneSetting = "Alone", *besideSetting = "AloneBeside";

std::vector<std::string> BlacklistsIn(const std::string &folder) {
  std::vector<std::string> paths = GetFiles(folder, "*.db?");
  std::erase_if(paths, [](const std::string &path) { return !IsBlacklistName(FileNameOf(path)); });
  return paths;
}

/// Beside the lists of the campaigns, when these are kept elsewhere: where, from the campaigns, and in further lines where they
/// were before.
constexpr const char *placeFile = "Place.txt";

bool HaveEntries(const std::vector<std::string> &lists) {
  return std::ranges::any_of(lists, [](const std::string &path) { return FileSize(path) > 0; });
}

/// Where colleagues who use these campaigns keep their lists, when they have chosen a folder for them, then the folders of former
/// days. This computer may not reach them.
std::vector<std::string> PlacesOfColleagues(const std::string &campaigns) {
  // Joined with the campaigns folder, normalised and given a slash at the end, a line can be
  // compared with TFolders::Blacklists as text. Without the file the result is empty.
  std::vector<std::string> places;
  for (const std::string &line :
       ParseTokens(ReadFileIfExists(campaigns + ListsOfCampaigns + placeFile).value_or(""), "\r\n"))
    if (const std::string place = Trim(line); !place.empty())
      places.push_back(AddEndSlash(std::filesystem::path(campaigns + place).lexically_normal().string()));
  return places;
}
std::string PlaceOfColleagues(const std::string &campaigns) {
  const std::vector<std::string> places = PlacesOfColleagues(campaigns);
  return places.empty() ? "" : places.front();
}
/// Whoever has chosen a folder for the lists knows why. One who has them where colleagues did before has only followed these.
bool HasChosenFolder(const TFolders &folders) {
  // With the places B, A in this order, a person whose lists lie in A has followed and gets false;
  // B, or a folder C that isn't named, counts as chosen.
  const std::vector<std::string> places = PlacesOfColleagues(folders.Campaigns);
  const auto at = std::ranges::find(places, folders.Blacklists);
  return folders.Blacklists != TFolders::Defaults().Blacklists &&
         folders.Blacklists != folders.Campaigns + ListsOfCampaigns && (at == places.end() || at == places.begin());
}
std::string ListsOfColleagues(const std::string &campaigns) {
  const std::string folder = PlaceOfColleagues(campaigns);
  return folder.empty() || BlacklistsIn(folder).empty() ? "" : folder;
}

/// Copies that a sync tool has made count from now on; what the person is told of them, empty without any.
std::string TakenCopies(const std::string &folder) {
  // A failure comes back as text in place of the news, so that ReadFolder can tell it and still
  // fill the pool.
  std::string told;
  try {
    for (const TTakenCopy &copy : TakeCopies(folder))
      told += (told.empty() ? "" : "\r\n\r\n") + LocFormat("qsListCopyTaken", NameOfList(copy.List), copy.Entries);
  } catch (const ETovarelle &error) {
    return error.what(); // who reads the lists for a send finds it too, and refuses
  }
  return told;
}

auto IsNamed(std::string_view name) {
  return [name](const std::string &other) { return EqualNoCase(other, name); };
}

} // namespace

std::string PresentPlaceOf(const std::string &folder, const std::string &campaigns) {
  // With the places B, A the folder A gives B, and so does the one beside the campaigns. B itself
  // and a folder that isn't shared give an empty text.
  const std::vector<std::string> places = PlacesOfColleagues(campaigns);
  const bool isShared = folder == campaigns + ListsOfCampaigns || std::ranges::count(places, folder) > 0;
  return isShared && !places.empty() && places.front() != folder ? places.front() : "";
}

bool TDataItem::IsDefault() const { return EqualNoCase(FileNameOf(FileName), DefaultList(Kind)); }

std::string TDataItem::DisplayName() const { return NameOfList(FileName); }

TBlacklistPool::TBlacklistPool(TSession &session) : session_(session) {
  connect(&session.Campaign, &TCampaign::Opened, this, [this] { ReadFolder(true); });
  connect(&session.Campaign, &TCampaign::PreferencesChanged, this, [this](const TCampaignPreferences &before) {
    const std::vector<std::string> &names = session_.Campaign.Preferences.Blacklists;
    // SetTicked fills ticked_ before it changes the preferences, so its own change ends here
    // without the folder being read again.
    if (names != before.Blacklists && names != ticked_) ReadFolder(true); // a colleague has ticked others
  });
}

void TBlacklistPool::Tell(const std::string &text) const {
  session_.Ask.Ask({.text = text, .caption = Loc("qsDialogCaptionAttention"), .picture = Picture::Information});
}

// The folder

void TBlacklistPool::ReadFolder(bool tellMissing) {
  RememberLists(); // of the folder that is left
  const std::string former = std::exchange(folder_, session_.Folders.Blacklists);
  // Has to be asked before MakeDefaults, whose empty lists would make the folder look as if
  // nothing had gone. For the same reason no defaults are made while the lists are gone.
  wereGone_ = AreListsGone();
  if (!wereGone_) MakeDefaults();
  if (const std::string taken = TakenCopies(folder_); !taken.empty())
    QMetaObject::invokeMethod( // the campaign may still be being opened
        this, [this, taken] { Tell(taken); }, Qt::QueuedConnection);
  pool_.clear();
  for (const std::string &path : BlacklistsIn(folder_)) pool_.push_back({path, KindOfList(path)});
  RememberLists();
  // Colleagues are told of a move when the folder left was the shared one and no lists still wait
  // for a decision. RememberLists has run for the new folder by now, so FormerFolder is empty if
  // Held is empty or names the new folder.
  const bool haveMoved = former != folder_ && MayMove(former) && FormerFolder().empty(); // without entries
  TellColleagues(haveMoved ? Lists::HaveMoved : Lists::AreThere);
  if (haveMoved) TakeCompanyKeys(former, folder_);
  std::stable_sort(pool_.begin(), pool_.end(), [](const TDataItem &a, const TDataItem &b) {
    // Defaults come first, in the order of their kinds. Two defaults of one kind compare as equal,
    // which keeps the order strict.
    if (a.IsDefault() || b.IsDefault()) return a.IsDefault() && (!b.IsDefault() || a.Kind < b.Kind);
    return CompareFolded(FileNameOf(a.FileName), FileNameOf(b.FileName)) < 0;
  });
  LoadPrefs(tellMissing && !wereGone_);
  emit Changed();
  if ((wereGone_ && tellMissing) || !FormerFolder().empty()) // the campaign is still being opened
    QMetaObject::invokeMethod(
        this, [this] { WhyNoLists(); }, Qt::QueuedConnection);
}

std::string TBlacklistPool::FormerFolder() const {
  const std::string held = InTodaysHome(session_.Settings.ReadString(settingsKey, heldSetting));
  return held == session_.Folders.Blacklists ? "" : held;
}

bool TBlacklistPool::AreListsGone() const {
  // Files count here, not entries: one empty default list is enough for false. Somebody who has
  // had no entries yet has no Held either and isn't asked.
  return !session_.Settings.ReadString(settingsKey, heldSetting).empty() &&
         BlacklistsIn(session_.Folders.Blacklists).empty();
}

void TBlacklistPool::RememberLists() {
  // Written just while Held is empty. A remembered folder stays until a decision replaces it, else
  // the lists left behind would be forgotten. Empty lists don't count, so a new person's defaults
  // leave Held empty.
  if (session_.Settings.ReadString(settingsKey, heldSetting).empty() && HaveEntries(BlacklistsIn(folder_)))
    session_.Settings.Write(settingsKey, heldSetting, folder_);
}

// An empty result means that the lists may be used; otherwise the text tells why not. The
// questions come in this order: lists that vanished, lists of colleagues that can't be reached,
// lists left in a former folder. An answer can change the settings, so FormerFolder is asked again
// for the last one.
std::string TBlacklistPool::WhyNoLists() {
  const std::string &folder = session_.Folders.Blacklists;
  if (isAsking_) return LocFormat("qsListsUndecided", folder);
  RememberLists(); // the folder may have changed since they were read
  const QScopedValueRollback asking(isAsking_, true);
  const std::string left = FormerFolder(); // whose lists can come along
  // Beginning anew is offered when the former folder has no lists either. If it has,
  // SettleFormerLists can bring them along.
  if (AreListsGone() && (left.empty() || BlacklistsIn(left).empty()) && !MayBeginAnew())
    return LocFormat("qsListsGoneSend", folder);
  if (const std::string away = ListsOutOfReach(); !away.empty() && !MayDoWithout(away))
    return LocFormat("qsListsUndecided", folder);
  const std::string former = FormerFolder();
  return former.empty() || SettleFormerLists(former) ? "" : LocFormat("qsListsUndecided", folder);
}

/// Where colleagues keep theirs, while this person has none but his own.
std::string TBlacklistPool::ListsOutOfReach() const {
  // Settled without a named place, with a folder of one's own choice, with lists to be seen there,
  // or after StayAlone. What remains is a named place in which no list can be seen.
  const TFolders &folders = session_.Folders;
  const std::string place = PlaceOfColleagues(folders.Campaigns);
  const bool isSettled = place.empty() || HasChosenFolder(folders) || !BlacklistsIn(place).empty() || IsAlone();
  return isSettled ? "" : place;
}

bool TBlacklistPool::MayDoWithout(const std::string &place) {
  const TAct act = AskAct(session_.Ask, {.text = LocFormat("qsListsOutOfReach", place),
                                         .caption = Loc("qsDialogCaptionAttention"),
                                         .acts = {"qsListsOutOfReachOwn"},
                                         .enterLeaves = true});
  if (act) StayAlone();
  return bool(act);
}

std::string TBlacklistPool::ListsOfOthers() const {
  const std::string shared = SharedFolder();
  return BlacklistsIn(shared).empty() ? "" : shared;
}

void TBlacklistPool::StayAlone() {
  // Notes as well which lists of others lie there at this moment, so that IsAlone can notice later
  // ones.
  session_.Settings.Write(settingsKey, aloneSetting, session_.Folders.Campaigns);
  session_.Settings.Write(settingsKey, besideSetting, ListsOfOthers());
}

/// Until somebody joins, whose lists lie there since.
bool TBlacklistPool::IsAlone() const {
  // If no lists of others were noted, the first one that appears in the shared folder differs from
  // the empty text and ends this. Another campaigns folder ends it, too.
  const std::string others = ListsOfOthers();
  return session_.Settings.ReadString(settingsKey, aloneSetting) == session_.Folders.Campaigns &&
         (others.empty() || others == session_.Settings.ReadString(settingsKey, besideSetting));
}

bool TBlacklistPool::MayBeginAnew() {
  const TAct act = AskAct(session_.Ask, {.text = LocFormat("qsListsGone", session_.Folders.Blacklists,
                                                           session_.Settings.ReadString(settingsKey, heldSetting)),
                                         .caption = Loc("qsDialogCaptionAttention"),
                                         .acts = {"qsListsGoneBeginAnew"},
                                         .destroys = true});
  if (!act) return !AreListsGone(); // the disk may be there by now
  // Without Held, AreListsGone is false and defaults may be made again.
  session_.Settings.Write(settingsKey, heldSetting, "");
  InitPool();
  return true;
}

/// False when the person doesn't say what becomes of them.
bool TBlacklistPool::SettleFormerLists(const std::string &former) {
  const std::string folder = session_.Folders.Blacklists;
  const auto work = [this](const std::function<void()> &compare) {
    session_.Ask.RunWithProgress(Loc("qsListsComparing"), false, [&](TProgress &) { compare(); });
  };
  const auto ask = [this](const std::string &text, const std::vector<std::string> &acts, bool enterLeaves) {
    return AskAct(session_.Ask,
                  {.text = text, .caption = Loc("qsDialogCaptionAttention"), .acts = acts, .enterLeaves = enterLeaves});
  };
  try {
    if (!DirectoryExists(former)) { // moved, or on a disk that isn't there
      if (!ask(LocFormat("qsListsFormerGone", former, folder), {"qsListsFormerGoneYes"}, true)) return false;
    } else {
      int freed = 0;
      work([&] { freed = CountMissing(ListsIn(former), ListsIn(folder)); });
      // If no entry is missing there is nothing to decide: no question is put, yet TakeListsAlong
      // still runs below.
      const TAct act = freed == 0 ? "qsListsElsewhereLeave"
                                  : ask(LocFormat("qsListsElsewhere", folder, former, freed),
                                        {"qsListsElsewhereTake", "qsListsElsewhereLeave"}, false);
      if (!act) return false;
      if (act == "qsListsElsewhereTake" || freed == 0) work([&] { TakeListsAlong(former, folder); });
    }
  } catch (const ETovarelle &error) {
    session_.Ask.Tell(error.what(), Picture::Error);
    return false;
  }
  // Reached after success alone: a refusal or an error keeps Held, and the question can come
  // again. Without lists in the new folder Held is cleared, else AreListsGone would report them at
  // once.
  session_.Settings.Write(settingsKey, heldSetting, BlacklistsIn(folder).empty() ? "" : folder);
  if (MayMove(former)) TellColleagues(Lists::HaveMoved);
  InitPool();
  return true;
}

/// Who joins them finds the folder that was chosen for the lists. One who keeps his apart from those beside the campaigns tells
/// nobody.
void TBlacklistPool::TellColleagues(Lists lists) const {
  const TFolders &folders = session_.Folders, usual = TFolders::Defaults();
  const std::string own = folders.Campaigns + ListsOfCampaigns;
  if (folders.Campaigns == usual.Campaigns || folders.Blacklists == usual.Blacklists ||
      folders.Blacklists == SharedFolder() || BlacklistsIn(folders.Blacklists).empty())
    return;
  // Unless the lists have moved, colleagues' lists that can be read, or entries beside the
  // campaigns, come first: the file isn't made to point away from them.
  if (lists != Lists::HaveMoved && (!ListsOfColleagues(folders.Campaigns).empty() || HaveEntries(BlacklistsIn(own))))
    return;
  try {
    if (!DirectoryExists(folders.Campaigns)) return;
    ForcePath(own);
    // The present folder goes to the front, where PlaceOfColleagues looks, and leaves its older
    // position if it had one; the others stay behind as former places. The places B, A become A, B
    // when the lists are in A.
    std::vector<std::string> places = PlacesOfColleagues(folders.Campaigns);
    std::erase(places, folders.Blacklists);
    places.insert(places.begin(), folders.Blacklists);
    std::string text;
    // Relative to the campaigns, so that a computer that has both under another path finds the
    // lists as well: with /srv/team/campaigns/, /srv/team/lists/ becomes ../lists/.
    for (const std::string &place : places)
      text += std::filesystem::path(place).lexically_relative(folders.Campaigns).string() + "\n";
    WriteFile(own + placeFile, text);
  } catch (const EFileError &) { // some may only read there
  }
}

std::string TBlacklistPool::SharedFolder() const {
  // A chosen place in which no list can be seen doesn't count; the folder beside the campaigns,
  // which needn't exist, takes its place.
  const std::string chosen = ListsOfColleagues(session_.Folders.Campaigns);
  return chosen.empty() ? session_.Folders.Campaigns + ListsOfCampaigns : chosen;
}

/// Who may only read them leaves them to the others.
bool TBlacklistPool::MayMove(const std::string &lists) const {
  // A shared folder that no longer exists passes, too.
  return lists == SharedFolder() && (!DirectoryExists(lists) || DirectoryAccessCorrect(lists));
}

std::optional<bool> TBlacklistPool::AreToBeShared() {
  // No value means undecided: a question is already open, or this one got no answer. False also
  // covers the cases in which there is nothing to ask.
  const TFolders &folders = session_.Folders, usual = TFolders::Defaults();
  const std::string shared = SharedFolder();
  if (isAsking_) return std::nullopt;
  if (folders.Blacklists == shared || !ListsOutOfReach().empty()) return false;
  // Nobody shares the usual folder. Lists that lie there already may be a stranger's: he would read these.
  const bool isInCampaigns = shared == folders.Campaigns + ListsOfCampaigns;
  // Whoever has chosen a folder is asked just when lists already lie directly beside the
  // campaigns.
  const bool mayBeShared = folders.Campaigns != usual.Campaigns &&
                           (!HasChosenFolder(folders) || (isInCampaigns && !BlacklistsIn(shared).empty()));
  if (!mayBeShared || IsAlone() || !DirectoryExists(folders.Campaigns)) return false;
  const QScopedValueRollback asking(isAsking_, true);
  const std::string text = isInCampaigns ? LocFormat("qsListsShare", folders.Campaigns)
                                         : LocFormat("qsListsShareThere", folders.Campaigns, shared);
  const TAct act = AskAct(
      session_.Ask,
      {.text = text, .caption = Loc("qsDialogCaptionAttention"), .acts = {"qsListsShareYes", "qsListsShareNobody"}});
  // This answer has two outcomes. Where no lists lie, the person's own may go there and the result
  // is true; where others' lie, these are noted and the result is false.
  if (act == "qsListsShareNobody") {
    if (ListsOfOthers().empty()) return true; // whoever joins one day finds them there
    StayAlone();
  }
  return act ? std::optional(act == "qsListsShareYes") : std::nullopt;
}

bool TBlacklistPool::ShareWithColleagues() {
  TFolders &folders = session_.Folders;
  const std::string own = folders.Blacklists, shared = SharedFolder();
  // Looked up before TakeListsAlong, after which the folder can hold the person's own lists and no
  // longer shows whether others' were there.
  const bool areNew = !BlacklistsIn(shared).empty();
  try {
    session_.Ask.RunWithProgress(Loc("qsListsComparing"), false, [&](TProgress &) { TakeListsAlong(own, shared); });
    // The folder is switched once the lists have been taken along. If that or the saving fails,
    // the old folder is put back.
    folders.Blacklists = shared;
    folders.MemAllFolders(session_.Settings);
  } catch (const ETovarelle &error) {
    folders.Blacklists = own;
    session_.Ask.Tell(error.what(), Picture::Error);
    return false;
  }
  session_.Settings.Write(settingsKey, heldSetting,
                          BlacklistsIn(shared).empty() ? "" : shared); // a new person has none yet
  if (areNew) Tell(LocFormat("qsListsShared", folders.Campaigns));
  return true;
}

void TBlacklistPool::MakeDefaults() {
  for (const std::string &name : DefaultLists()) {
    // A default written in another case counts as there, so no second one is made beside it.
    if (FileExists(FindWhateverCase(folder_ + name))) continue;
    try {
      MakeListsFolder(folder_);
      CreateEmptyFile(folder_ + name);
    } catch (const ETovarelle &) { // the folder may be on a disk that isn't there just now
    }
  }
}

int TBlacklistPool::IndexOf(std::string_view path) const {
  const auto found =
      std::find_if(pool_.begin(), pool_.end(), [&](const TDataItem &item) { return EqualNoCase(item.FileName, path); });
  return found == pool_.end() ? -1 : static_cast<int>(found - pool_.begin());
}

int TBlacklistPool::CountOf(const TDataItem &item) {
  // The count holds until the time of the file changes, and so does the -1 of an unreadable list.
  // A time of 0 proves nothing, so such a list is read at each call.
  const int64_t time = FileTime(item.FileName);
  auto known = std::find_if(counts_.begin(), counts_.end(),
                            [&](const TCount &count) { return count.FileName == item.FileName; });
  if (known == counts_.end()) known = counts_.insert(known, {.FileName = item.FileName});
  if (known->Time == time && time) return known->Count;
  known->Time = time;
  try {
    TDataList rows;
    LoadList(rows, item.FileName);
    known->Count = rows.GetCount();
  } catch (const ETovarelle &) {
    known->Count = -1;
  }
  return known->Count;
}

std::string TBlacklistPool::InfoTip(const TDataItem &item) {
  const int count = CountOf(item);
  if (count < 0) return Loc("qsListUnreadable");
  // From nanoseconds: 1,500,000,000 gives 1500 milliseconds.
  const int64_t milliseconds = FileTime(item.FileName) / 1'000'000;
  return InterfaceDateTime(UTCToLocal(TDateTime::FromUnixTime(milliseconds))) + "\n" + std::to_string(count) + " " +
         Loc(count == 1 ? "qsEntry" : "qsEntries");
}

// Ticks

/// A campaign may come from somebody else: it names lists that aren't here, or files that are none.
void TBlacklistPool::LoadPrefs(bool tellMissing) {
  ticked_.clear();
  missing_.clear();
  std::string missing;
  for (const std::string &name : session_.Campaign.Preferences.Blacklists) {
    if (!IsBlacklistName(name)) continue;
    // The name of a copy leads to its original. Two names may thus lead to one list, which is why
    // ListsAlreadySelected is asked before it is added.
    const std::string original = FileExists(folder_ + name) ? "" : OriginalOfCopy(folder_ + name);
    const int index = IndexOf(original.empty() ? folder_ + name : original);
    if (index < 0) {
      missing_.push_back(name);
      missing += "\r\n" + NameOfList(name);
    } else if (!ListsAlreadySelected(pool_[static_cast<size_t>(index)])) {
      ticked_.push_back(FileNameOf(pool_[static_cast<size_t>(index)].FileName));
    }
  }
  // Each kind needs a ticked list. If the campaign names just a list of domains, the default of
  // the kind Emails is added, to ticked_ and not to the campaign's preferences.
  for (const ListKind kind : {ListKind::Domains, ListKind::Emails})
    if (std::ranges::none_of(pool_, [&](auto &item) { return item.Kind == kind && ListsAlreadySelected(item); }))
      ticked_.emplace_back(DefaultList(kind));
  if (missing.empty() || !tellMissing) return;
  QMetaObject::invokeMethod( // the campaign is still being opened
      this, [this, missing] { Tell(LocFormat("qsListsMissing", missing)); }, Qt::QueuedConnection);
}

bool TBlacklistPool::ListsAlreadySelected(const TDataItem &item) const {
  return std::any_of(ticked_.begin(), ticked_.end(), IsNamed(FileNameOf(item.FileName)));
}

std::vector<std::string> TBlacklistPool::Selection() const {
  // Missing lists are named as well, after the ticked ones, so that the caller doesn't take the
  // selection for complete without them.
  std::vector<std::string> paths;
  for (const auto *names : {&ticked_, &missing_})
    for (const std::string &name : *names) paths.push_back(folder_ + name);
  return paths;
}

void TBlacklistPool::SetTicked(const std::vector<std::string> &names) {
  // Comes before ChangePreferences, because the handler of PreferencesChanged compares with
  // ticked_ and would read the folder again. The missing names leave the campaign with this step.
  ticked_ = names;
  missing_.clear();
  session_.Campaign.ChangePreferences([&](TCampaignPreferences &settings) { settings.Blacklists = names; });
  emit Changed();
}

bool TBlacklistPool::IsLatestBlacklistType(ListKind kind, bool inPool) const {
  // True for none or one of the kind, counted among the files with `inPool` and among the ticked
  // ones without. With two the answer is false, and one may go.
  return std::count_if(pool_.begin(), pool_.end(), [&](const TDataItem &item) {
           return item.Kind == kind && (inPool || ListsAlreadySelected(item));
         }) < 2;
}

void TBlacklistPool::Tick(const TDataItem &item, bool ticked) {
  if (ticked == ListsAlreadySelected(item)) return;
  if (!ticked && IsLatestBlacklistType(item.Kind, false)) {
    Tell(Loc("qsUnselectLastBlacklistType"));
    // Nothing has changed, but a view that already shows the tick removed has to be set right.
    return emit Changed();
  }
  std::vector<std::string> names = ticked_;
  const std::string name = FileNameOf(item.FileName);
  if (ticked) names.push_back(name);
  else std::erase_if(names, IsNamed(name));
  SetTicked(names);
}

void TBlacklistPool::TickAll() {
  std::vector<std::string> names = ticked_;
  for (const TDataItem &item : pool_)
    if (!ListsAlreadySelected(item)) names.push_back(FileNameOf(item.FileName));
  SetTicked(names);
}

// Leaves one list of either kind ticked, so the rule in Tick holds here as well.
void TBlacklistPool::UntickAll() { SetTicked(DefaultLists()); }

// Files

std::string TBlacklistPool::GetBlacklistDefaultName(ListKind kind) const {
  const std::string base = Loc(kind == ListKind::Domains ? "qsDefaultDomainsFileName" : "qsDefaultEmailsFileName");
  const auto isFree = [&](const std::string &name) {
    return IndexOf(folder_ + name + std::string(ExtensionOfList(kind))) < 0;
  };
  std::string name = base;
  // Numbers have at least three digits: 1 gives 001, 12 gives 012 and 1000 stays as it is.
  for (int number = 1; !isFree(name); ++number) {
    const std::string digits = std::to_string(number);
    name = base + " " + std::string(digits.size() < 3 ? 3 - digits.size() : 0, '0') + digits;
  }
  return name;
}

/// The path of a list that doesn't exist yet; empty when the person gave up.
std::string TBlacklistPool::AskName(const std::string &proposal, ListKind kind) {
  const std::string extension(ExtensionOfList(kind));
  TTextQuestion question{
      .text = LocFormat("qsTypeInBlacklistName", Loc(kind == ListKind::Domains ? "qsOfDomains" : "qsOfEmails")),
      .value = proposal,
      .caption = Loc("qsDialogCaptionAttention")};
  for (;;) {
    const TTextAnswer answer = session_.Ask.AskText(question);
    if (!answer.confirmed) return "";
    question.value = Trim(answer.value);
    const std::string name = question.value + extension;
    // A default's name is refused even while its file isn't there. The typed text becomes the next
    // proposal until a name is free and valid.
    const bool isTaken = IndexOf(folder_ + name) >= 0 || SameText(question.value, NameOfList(DefaultList(kind)));
    if (!isTaken && IsBlacklistName(name)) return folder_ + name;
    Tell(Loc(isTaken ? "qsBlacklistNameTaken" : "qsBlacklistNameWrong"));
  }
}

int TBlacklistPool::NewFile(ListKind kind) {
  const std::string path = AskName(GetBlacklistDefaultName(kind), kind);
  if (path.empty() || !SaveIt(path, "", session_.Ask)) return -1;
  InitPool();
  // The pool is sorted, so the new list can be anywhere in it.
  const int index = IndexOf(path);
  if (index >= 0) Tick(pool_[static_cast<size_t>(index)], true);
  return index;
}

int TBlacklistPool::DuplicateFile(const TDataItem &item) {
  // Copied first, because `item` may belong to the pool that InitPool renews.
  const std::string source = item.FileName, base = item.DisplayName();
  const bool isTicked = ListsAlreadySelected(item); // else the "no"s of two companies would mix
  std::string name;
  for (int number = 1; name.empty() || IndexOf(folder_ + name + std::string(ExtensionOfList(item.Kind))) >= 0; ++number)
    name = base + " (" + std::to_string(number) + ")";
  const std::string path = AskName(name, item.Kind);
  if (path.empty() || !CopyIt(source, path, session_.Ask)) return -1;
  InitPool();
  const int index = IndexOf(path);
  if (index >= 0 && isTicked) Tick(pool_[static_cast<size_t>(index)], true);
  return index;
}

bool TBlacklistPool::DeleteFile(const TDataItem &deleted, const std::function<void()> &close) {
  const TDataItem item = deleted; // the pool is about to change
  if (item.IsDefault()) return Tell(Loc("qsDeleteDefaultBlacklistError")), false;
  // Counts the files, ticked or not: the last list of its kind stays.
  if (IsLatestBlacklistType(item.Kind, true)) return Tell(Loc("qsDeleteLastBlacklistType")), false;
  const TAct act = AskAct(session_.Ask, {.text = LocFormat("qsDeleteBlacklistWarning", item.DisplayName()),
                                         .caption = Loc("qsDialogCaptionAttention"),
                                         .acts = {"qsdestroy"},
                                         .destroys = true});
  if (!act) return false;
  close();
  try { // nobody misses these people in a later list of this name
    // Has to happen while the file can still be read.
    TDataList list;
    LoadList(list, item.FileName);
    KeepRemoved(item.FileName, list, {});
  } catch (const ETovarelle &) { // one that can't be read may go, too
  }
  try {
    ::DeleteFile(item.FileName);
    SetRenewedEntries(item.FileName, {});
  } catch (const ETovarelle &error) {
    Tell(error.what());
    return false;
  }
  std::vector<std::string> names = ticked_;
  if (ListsAlreadySelected(item)) {
    // The deleted list is still counted, so true means that it is the single ticked one of its
    // kind. The default then joins before it is taken out.
    if (IsLatestBlacklistType(item.Kind, false)) {
      Tell(Loc("qsDeleteBlacklistSelectDefault"));
      names.push_back(DefaultList(item.Kind));
    }
    std::erase_if(names, IsNamed(FileNameOf(item.FileName)));
    // Comes before InitPool, so that the deleted name has left the preferences when these are
    // matched with the files again.
    SetTicked(names);
  }
  InitPool();
  return true;
}
