/*
 * Works out whom a campaign must leave out because they have said no, and what may be told of them
 * when it goes to somebody else. The blacklists here, the campaign's own file of blocked keys and
 * the notes of whom people told are weighed together. On the way out, WhoSaysNoTo,
 * SendsWithoutOthers and LinksWithoutFormer build texts and leave the campaign's files alone. On
 * the way in, TakeBlocked and AskAboutBlocked drop whom the lists already stop, ask about the rest
 * and store their keys. NoteMinded writes lists and keys under the campaign's record, where
 * MindedByGone finds them again.
 */
#include "workspace/BlockedPeople.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignArchive.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/DeletedPeople.h"
#include "campaign/FormerMessages.h"
#include "campaign/HeaderFile.h"
#include "campaign/Record.h"
#include "campaign/SendHistory.h"
#include "campaign/StoredText.h"
#include "deliverability/Blacklists.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "deliverability/lists/CompanyLists.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListFiles.h"
#include "deliverability/lists/ListTexts.h"
#include "deliverability/lists/ListsElsewhere.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/RoutingBounces.h"
#include "deliverability/lists/Rowlists.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "message/TrackedLinks.h"
#include "recipients/RecipientColumns.h"
#include "reports/LinkCounters.h"
#include "reports/SentMessages.h"
#include "reports/Unsubscribed.h"
#include "routing/OpenSessions.h"
#include "session/CampaignFolders.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "workspace/KnownCampaigns.h"
#include "workspace/SentFromHere.h"
#include "workspace/Workspace.h"
#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

/// Empty when this computer lacks the list.
std::string PathOfList(const std::string &blacklistsFolder, const std::string &name) {
  // The name may come from a campaign's settings, so it is checked before it becomes part of a
  // path.
  if (!IsBlacklistName(name)) return "";
  const std::string path = FindWhateverCase(blacklistsFolder + name); // a campaign may come from another system
  return FileExists(path) ? path : OriginalOfCopy(path);
}

/// The blacklists that the campaign minds, as TBlacklistPool ticks them.
std::vector<std::string> ListsOf(const std::string &campaignFolder, const std::string &blacklistsFolder) {
  // A named list that PathOfList can't find is dropped here without a word. If it was the only one
  // of its kind, the usual list takes its place below.
  std::vector<std::string> paths;
  for (const std::string &name : UnsubscribeRulesOf(campaignFolder).Blacklists)
    if (std::string path = PathOfList(blacklistsFolder, name); !path.empty()) paths.push_back(std::move(path));
  // Each kind needs at least one list. A campaign that names one list of addresses and none of
  // domains gets that list and the usual one of domains; one that names both kinds gets neither
  // usual list. The usual path is added without a look at whether its file exists.
  for (const auto &[kind, name] :
       {std::pair(ListKind::Emails, ListName::DefaultEmails), {ListKind::Domains, ListName::DefaultDomains}})
    if (std::ranges::find(paths, kind, KindOfList) == paths.end()) paths.push_back(blacklistsFolder + name);
  return paths;
}

// Turns an error in the answer into an ETovarelle, so that callers can't mistake unreadable lists
// for lists that name nobody. Doubtful::Wait is passed here; WhoSaysNoTo reads a second time
// without it, to tell the doubtful people from the sure ones.
std::shared_ptr<const TRowlists> Read(const std::string &blacklistsFolder, const std::vector<std::string> &paths) {
  const TRowlistsAnswer answer = ReadRowlists(blacklistsFolder, paths, {}, Doubtful::Wait);
  if (!answer.Error.empty()) throw ETovarelle(answer.Error);
  return answer.Lists;
}

// Addresses come trimmed, in the order of the rows and as often as they stand there; rows with a
// blank address are skipped. The spelling is kept, so comparing them is left to the callers.
std::vector<std::string> AddressesIn(const TDataList &list) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  std::vector<std::string> addresses;
  for (const TRow row : list.Rows())
    if (const std::string_view address = TrimView(row.GetField(email)); !address.empty())
      addresses.emplace_back(address);
  return addresses;
}

// Reads the campaign as it is stored. For the open campaign, whose list may have changed since,
// the functions here use AddressesIn on the list in memory instead.
std::vector<std::string> RecipientsOf(const std::string &campaignFolder) {
  TCampaignDocument document;
  document.Load(campaignFolder);
  return AddressesIn(document.Recipients);
}

/// Who stands on them is in what the archive tells, and nobody here has ever had them.
void ForgetMissingLists(TWorkspace &workspace, const std::string &campaignFolder) {
  // The usual list serves as the sign that the folder can be reached. If it is still missing after
  // InitPool, nothing may be erased: with the disk away every list would look missing, and the
  // campaign would lose all of them from its settings.
  const std::string &blacklistsFolder = workspace.Folders.Blacklists,
                    usual = blacklistsFolder + ListName::DefaultEmails;
  if (!FileExists(usual)) workspace.Blacklists.Pool.InitPool(); // a new person's first campaign
  const bool areListsThere = FileExists(usual);                 // else their disk isn't
  // Only a campaign with the SentElsewhere file loses names here. For any other one a missing list
  // stays in the settings.
  if (!areListsThere || !FileExists(campaignFolder + CampaignFile::SentElsewhere)) return;
  TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  std::string missing;
  for (const auto &[key, stored] : settings.Values("Blacklists"))
    if (const std::string name = DecodeStored(stored, CodePageOfFiles(campaignFolder));
        PathOfList(blacklistsFolder, name).empty()) {
      settings.EraseKey("Blacklists", key);
      missing += "\r\n" + NameOfList(name);
    }
  // The settings are saved and the person is told only when a name was really taken out.
  if (missing.empty()) return;
  settings.SaveTo(campaignFolder + CampaignFile::Preferences);
  workspace.Ask.Tell(LocFormat("qsArchiveListsMissing", missing));
}

// A complaint counts as a "no" as much as an entry in a blacklist does.
bool SaysNo(const TRowlists &lists, const std::string &address) {
  return lists.IsInBlackList(address) || lists.IsInAbusesList(address);
}

/// Whether this campaign leaves them out by itself. Whom the person blocks stands in `lists`, for all campaigns that mind them;
/// others of an agency's customers than those to whom they said it, as `saidNo` tells, go on.
bool LeavesOut(TAsk &ask, const std::vector<std::string> &people, const std::vector<std::string> &lists,
               const std::string &saidNo) {
  // Gives true when the person picks neither act, which is also what Enter does: then they are
  // left out. Both acts need `lists` to have an entry, as the first one tells the folder of the
  // blacklists.
  const std::string sender = WhoWasToldNo(saidNo);
  const TAct act = AskAct(ask, {.text = LocFormat("qsArchiveSaidNo", static_cast<int>(people.size()), NamesOf(people)),
                                .caption = Loc("qsUnArchiveTitle"),
                                .acts = {"qsUnsubscribeDoubtsBlock", "qsArchiveSaidNoWrite"},
                                .leave = "qsArchiveSaidNoHere",
                                .enterLeaves = true});
  const std::set<std::string> keys = KeysOfBlocked(BlockedElsewhereText(people));
  // Blocking puts them into every one of `lists`. To whom they said it is kept only if `saidNo`
  // names a valid address, since PlaceOfCompany is made from it.
  if (act == "qsUnsubscribeDoubtsBlock") {
    for (const std::string &list : lists) AddToBlacklist(list, people);
    if (IsEmail(sender)) KeepSaidNoTo(FolderOf(lists.front()), PlaceOfCompany(sender), {people.begin(), people.end()});
  }
  // Either act answers the open doubts about the same people, too: true for blocking, false for
  // writing to them. A doubt is touched only if it is a told one, is about one of these keys, and
  // its message speaks of the same sender; nullopt leaves the others open.
  if (act) // another archive may have said so of them
    SettleDoubts(FolderOf(lists.front()), [&](const TUnsettledPerson &person) {
      const bool isAnswered = person.Claim == TClaim::Told && keys.contains(KeyOfPerson(person.Who)) &&
                              WhomTheyBlock(saidNo, person.Message) == BlockedFor::Sender;
      return isAnswered ? std::optional(act == "qsUnsubscribeDoubtsBlock") : std::nullopt;
    });
  return !act;
}

/// Of whom an archive says so, without those in the list.
std::set<std::string> OthersIn(std::string_view saidNo, const std::vector<std::string> &present) {
  // Only keys are known of people who aren't in the list, so those present are taken away by the
  // same key, the MD5 of the lowercase address. What is left can't be shown to anybody by name.
  std::set<std::string> keys = KeysOfBlocked(saidNo);
  for (const std::string &address : present) keys.erase(lowercaseStringToMd5(address));
  return keys;
}

// Adds to what the file has, so earlier keys stay. With nothing old and nothing new no file is
// made, as AskAboutBlocked takes the file's presence as its cue.
void AddBlocked(const std::string &campaignFolder, const std::string &added) {
  const std::string file = campaignFolder + std::string(BlockedElsewhereFile);
  const std::string text = JoinBlocked(ReadFileIfExists(file).value_or(""), added);
  if (!text.empty()) WriteFile(file, text);
}

} // namespace

/// Of these, whom somebody else has brought here with the campaign.
static std::vector<std::string> Given(const std::string &campaignFolder, const std::vector<std::string> &people) {
  // The file holds keys, so the people are matched against it, and without the file nobody counts
  // as given.
  return BlockedElsewhere(people, ReadFileIfExists(campaignFolder + std::string(GivenPeopleFile)).value_or(""));
}

// Names people only while three things hold: they were given with the campaign, the campaign is
// known here, and nothing of it was sent. Of those given it keeps the ones who stand in the lists
// here, which is what whoever gave them couldn't know.
std::vector<std::string> WhoIsHiddenFromGiver(const std::string &campaignFolder, const std::string &blacklistsFolder,
                                              const std::string &ownData) {
  if (!FileExists(campaignFolder + std::string(GivenPeopleFile)) || !IsKnownCampaign(campaignFolder, ownData) ||
      WasSentAtAll(campaignFolder, ownData))
    return {};
  std::vector<std::string> people = Given(campaignFolder, RecipientsOf(campaignFolder));
  const auto lists = Read(blacklistsFolder, ListsOf(campaignFolder, blacklistsFolder));
  std::erase_if(people, [&](const std::string &address) { return !SaysNo(*lists, address); });
  return people;
}

// Whom this sender's company has deleted. An entry with no sender stays, as nothing says that it
// is another's; one with a sender stays only if CompanyOf gives the same company, so two addresses
// of one company count as one sender.
TDeletedKeys DeletedFor(const std::string &campaignFolder) {
  TDeletedKeys people = DeletedPeople(campaignFolder);
  const std::string company = CompanyOf(SenderOfCampaign(campaignFolder));
  std::erase_if(people,
                [&](const auto &person) { return !person.second.empty() && CompanyOf(person.second) != company; });
  return people;
}

// Gives the Included file's new text, or an empty map when there was nothing to hide. An address
// is hidden only if its link isn't tracked, isn't for unsubscribing, has no hits and is no longer
// in the message. One hit is enough to keep it, since the reports count it.
std::map<std::string, std::string> LinksWithoutFormer(const std::string &campaignFolder) {
  TIni included = TIni::FromFile(campaignFolder + CampaignFile::Included);
  TLinkCounters links(included);
  TCampaignDocument document;
  document.LoadMessage(campaignFolder);
  // Both sides are lowercased, so a link that differs from the message only in case still counts
  // as shown.
  std::unordered_set<std::string> shown;
  for (const std::string &address : document.Content.ContentLinks()) shown.insert(LowerText(address));
  const auto isFormer = [&](const TTrackedLink &link) {
    return !link.Tracked && !link.Unsubscribe && link.Hits == 0 && !shown.contains(LowerText(link.Url));
  };
  if (!links.HideAddresses(isFormer)) return {};
  // Saves into the settings in memory only; the campaign's own file keeps the addresses.
  links.Save(included);
  return {{CampaignFile::Included, included.Text()}};
}

/// An agency's copy still has the lists of the customer whose campaign it was.
static std::vector<std::string> WithoutForeignLists(const std::string &campaignFolder,
                                                    const std::string &blacklistsFolder) {
  // The usual lists stay even if another company has them among its own, as they are shared by
  // everybody who sends from here. Names are compared in lowercase.
  const std::string company = CompanyOf(SenderOfCampaign(campaignFolder));
  std::vector<std::string> paths = ListsOf(campaignFolder, blacklistsFolder);
  const std::set<std::string> others = ListsOfOtherCompanies(blacklistsFolder, company);
  std::erase_if(paths, [&](const std::string &path) {
    return !IsUsualList(FileNameOf(path)) && others.contains(LowerText(FileNameOf(path)));
  });
  return paths;
}

// Answers with the keys of the "Blacklists" section and not with the names, so that a caller can
// address the entries themselves. The names are decoded first, since they are stored in the code
// page of the campaign's files.
std::vector<std::string> ListsOfOthersIn(const std::string &campaignFolder, const std::string &blacklistsFolder) {
  const std::set<std::string>
      others = // a campaign may have been sent with them: their names are another customer's still
      ListsOfOtherCompanies(blacklistsFolder, CompanyOf(SenderOfCampaign(campaignFolder)), true);
  std::vector<std::string> keys;
  for (const auto &[key, stored] : TIni::FromFile(campaignFolder + CampaignFile::Preferences).Values("Blacklists"))
    if (const std::string name = DecodeStored(stored, CodePageOfFiles(campaignFolder));
        !IsUsualList(name) && others.contains(LowerText(name)))
      keys.push_back(key);
  return keys;
}

/// Those of the sender's company, whichever of them the campaign minds by now.
static std::vector<std::string> OwnLists(const std::string &campaignFolder, const std::string &blacklistsFolder) {
  // Starts with what the campaign minds, less the lists of others, then adds the company's lists
  // and both usual ones. Only files that exist are added, and none twice.
  std::vector<std::string> paths = WithoutForeignLists(campaignFolder, blacklistsFolder);
  std::vector<std::string> names = ListsOfCompany(blacklistsFolder, CompanyOf(SenderOfCampaign(campaignFolder)));
  names.insert(names.end(), {ListName::DefaultEmails, ListName::DefaultDomains});
  for (const std::string &name : names)
    if (const std::string path = blacklistsFolder + name;
        FileExists(path) && std::ranges::find(paths, path) == paths.end())
      paths.push_back(path);
  return paths;
}

/// To whom people have said no, as "SaidNo.txt" has it.
struct TToldPlaces {
  std::set<std::string> Own, OfOthers; // of the sender's company, and of none of it
  bool AreSeveral = false;             // companies that send from here
};

// Gives true for no places at all. Callers must deal with that case first, or somebody of whom
// nothing is known would count as wholly on one side.
static bool AreAllIn(const std::set<std::string> &known, const std::vector<std::string> &places) {
  return std::ranges::all_of(places, [&](const std::string &place) { return known.contains(place); });
}

// Sorts companies, messages and campaigns into the sender's own and those of others. Three sources
// are used in turn: companies that have lists, messages whose owner or lists were noted, and the
// campaigns' folders. What can't be put on a side appears in neither set, and the callers decide
// about it.
static TToldPlaces PlacesOf(const std::string &lists, const std::string &campaigns, const std::string &sender) {
  TToldPlaces places;
  std::map<std::string, bool> areOwn;
  const std::string own = PlaceOfCompany(sender);
  // Besides answering, this enters the company's place in one of the two sets the first time it is
  // asked about. A company is the sender's own if its place is the same or if it shares lists with
  // the sender's.
  const auto isOwn = [&](const std::string &company) {
    const auto [known, isNew] = areOwn.try_emplace(company);
    if (isNew) {
      known->second = PlaceOfCompany(company) == own || ShareLists(lists, company, CompanyOf(sender));
      (known->second ? places.Own : places.OfOthers).insert(PlaceOfCompany(company));
    }
    return known->second;
  };
  places.Own.insert(own);
  std::set<std::string> ownLists, listsOfOthers;
  for (const std::string &company : CompaniesWithLists(lists))
    for (const std::string &name : ListsOfCompany(lists, company))
      (isOwn(company) ? ownLists : listsOfOthers).insert(LowerText(name));
  // Taken before the messages are gone through, when the others found so far are companies with
  // lists of their own.
  places.AreSeveral = !places.OfOthers.empty();
  std::set<std::string> known; // whose they are
  for (const TOwnedMessage &message : OwnedMessages(lists)) {
    // A message with known companies is the sender's if one of them is. Without companies its
    // lists must all point the same way: sent with one list of the sender's and one found only
    // among those of others, it goes into neither set. With neither companies nor lists it tells
    // nothing.
    const bool isKnown = !message.Companies.empty();
    if (isKnown) known.insert(message.Ids.front());
    if (!isKnown && message.Lists.empty()) continue;
    const bool isOne = isKnown ? std::ranges::any_of(message.Companies, isOwn) : AreAllIn(ownLists, message.Lists);
    places.AreSeveral |= isKnown && !isOne;
    if (isOne) places.Own.insert(message.Ids.begin(), message.Ids.end());
    else if (isKnown || AreAllIn(listsOfOthers, message.Lists))
      places.OfOthers.insert(message.Ids.begin(), message.Ids.end());
  }
  for (const TCampaignFolder &other : CampaignFolders(campaigns)) {
    std::string from;
    try {
      from = SenderOfCampaign(campaigns + other.Name + "/");
    } catch (const ETovarelle &) { // a colleague's, that this person may not read: at worst somebody more is left out
    }
    if (!IsEmail(from)) continue;
    const bool isOne = isOwn(CompanyOf(from));
    std::set<std::string> &ids = isOne ? places.Own : places.OfOthers;
    // Another company's campaign without a tracking id doesn't make it one of several that send
    // from here, though its ids are sorted all the same.
    places.AreSeveral |= !isOne && !other.TrackingId.empty();
    ids.insert({other.TrackingId, other.CampaignId});
    // A former message may date from before the campaign changed its sender. If its owner was
    // noted, the loop above has placed it, and today's sender must not claim it.
    for (const TFormerMessage &former : ReadFormerMessages(other.FormerMessages))
      if (!known.contains(former.Id)) ids.insert(former.Id);
  }
  // What is found on both sides counts as the sender's, so a "no" that may have been meant for him
  // isn't dropped as somebody else's.
  for (const std::string &place : places.Own) places.OfOthers.erase(place);
  return places;
}

/// A complaint is a "no", too.
class TToldTo {
public:
  // Reads the complaints once, so that asking for each address afterwards needs no file. They are
  // kept by KeyOfPerson, the same key as in the look-up below.
  explicit TToldTo(const std::string &blacklistsFolder) : asked_(blacklistsFolder) {
    TDataList complaints;
    LoadList(complaints, blacklistsFolder + ListName::Abuses);
    const TBounceColumns columns(complaints);
    for (const TRow row : complaints.Rows()) {
      const TSourceOfRow source(row.GetField(columns.Source));
      // The message stands in one of two parts of the source: when the name begins with "¤" it is
      // in Message, else the name is the message. A complaint without either adds nothing, and its
      // person may then seem to have told nobody.
      const std::string_view message = source.Name.starts_with("¤") ? source.Message : source.Name;
      if (!message.empty()) complaints_[KeyOfPerson(row.GetField(columns.Email))].emplace_back(message);
    }
  }
  /// Nothing when nobody knows.
  std::vector<std::string> operator()(const std::string &address) const {
    // The same place may come twice, once from the notes and once from a complaint. The callers
    // only test all or none of them, so that does no harm.
    std::vector<std::string> places = asked_.ToldTo(address);
    if (const auto found = complaints_.find(KeyOfPerson(address)); found != complaints_.end())
      places.insert(places.end(), found->second.begin(), found->second.end());
    return places;
  }

private:
  const TAskedPeople asked_;
  std::unordered_map<std::string, std::vector<std::string>> complaints_; // by keys
};

enum class ToldGone { Sender, Others }; // whom a message is taken for of which nobody knows any more whose it was

/// Of those whom the usual list alone names: everybody who unsubscribes from anybody stands in it.
static void LeaveOutWhoToldOthers(std::vector<std::string> &people, const TToldTo &toldTo,
                                  const std::string &campaignFolder, const std::string &blacklistsFolder,
                                  std::vector<std::string> lists, ToldGone gone) {
  // If nobody's places are known, nobody could be left out below, and reading the lists and all
  // campaigns is spared.
  if (std::ranges::all_of(people, [&](const std::string &address) { return toldTo(address).empty(); })) return;
  // Without the usual list, `own` shows who stands in a list that is really the sender's. Such a
  // person stays whatever places are known, because that entry is a "no" to him.
  std::erase(lists, blacklistsFolder + ListName::DefaultEmails);
  const auto own = Read(blacklistsFolder, lists);
  const TToldPlaces known = PlacesOf(blacklistsFolder, FolderAbove(campaignFolder), SenderOfCampaign(campaignFolder));
  // An agency's customer whose campaigns are all archived. A company alone may only have got another name.
  const bool isAgency = std::ranges::any_of(known.OfOthers, IsPlaceOfCompany);
  const auto isOfOther = [&](const std::string &place) {
    return known.OfOthers.contains(place) || (isAgency && IsPlaceOfCompany(place) && !known.Own.contains(place));
  };
  // Say somebody told one message of another company and one that nobody knows. Not all his places
  // are of others, so with ToldGone::Sender he stays. With ToldGone::Others he goes if several
  // companies send from here, as none of his places is the sender's. One own place keeps him in
  // either case.
  std::erase_if(people, [&](const std::string &address) {
    const std::vector<std::string> places = toldTo(address);
    if (places.empty() || own->IsInBlackList(address)) return false;
    const auto isOwn = [&](const std::string &place) { return known.Own.contains(place); };
    return std::ranges::all_of(places, isOfOther) ||
           (gone == ToldGone::Others && known.AreSeveral && std::ranges::none_of(places, isOwn));
  });
}

/// Who has said no to other customers alone, or to whoever mustn't learn of it: of these. The campaign may have minded other
/// lists when it was sent than it does now.
static std::vector<std::string> BlockedForOthers(std::vector<std::string> people, const std::string &campaignFolder,
                                                 const std::string &blacklistsFolder, bool wasSent) {
  // Three steps: keep who has said no to anybody, find those among them who said it to this
  // sender, and give back the rest. Say A stands in the sender's list, B has told only another
  // customer, and C has said nothing. C goes first, A is then found to be the sender's, and B is
  // the answer.
  if (people.empty()) return people;
  const std::string sender = SenderOfCampaign(campaignFolder);
  const TToldTo toldTo(blacklistsFolder);
  const auto leaveBlocked = [&](std::vector<std::string> &some, const std::vector<std::string> &paths) {
    // The lists are read once, as the lambda is made, and not for each address. Whoever has told
    // somebody passes even if no list names him.
    std::erase_if(some, [&, lists = Read(blacklistsFolder, paths)](const std::string &address) {
      return toldTo(address).empty() && !SaysNo(*lists, address);
    });
  };
  const std::vector<std::string> lists =
      WithBlockedElsewhere(OwnLists(campaignFolder, blacklistsFolder), campaignFolder, sender);
  // Every list in the folder counts here, whoever's it is: a "no" in a list that the campaign has
  // never minded must be noticed, too.
  std::vector<std::string> all = lists;
  for (const ListKind kind : {ListKind::Emails, ListKind::Domains})
    for (std::string &path : GetFiles(blacklistsFolder, "*" + std::string(ExtensionOfList(kind))))
      if (std::ranges::find(all, path) == all.end()) all.push_back(std::move(path));
  leaveBlocked(people, all);
  if (people.empty()) return people;
  std::vector<std::string> own = people;
  leaveBlocked(own, lists);
  LeaveOutWhoToldOthers(own, toldTo, campaignFolder, blacklistsFolder, lists, ToldGone::Others);
  std::set<std::string> told(own.begin(), own.end());
  // Before a send, the people brought here with the campaign are hidden even if they said no to
  // this very sender, as the one who gave them has had no part in that.
  if (!wasSent)
    for (const std::string &address : Given(campaignFolder, own)) told.erase(address);
  std::erase_if(people, [&](const std::string &address) { return told.contains(address); });
  return people;
}

constexpr int LineDepth = 3; // in the history: of a session's lines, which have the names below them

// A word is an address if it has an "@" in it. The spelling is kept; HideIn relies on that, as its
// people were taken from the same history by this function.
static std::vector<std::string> AddressesInLine(const std::string &line) {
  std::vector<std::string> words = ParseTokens(line, " \",;:()<>\t");
  std::erase_if(words, [](const std::string &word) { return word.find('@') == word.npos; });
  return words;
}

/// Whoever has given the list would know whom a line means that only counts them.
static void HideIn(TSendHistory &history, const std::unordered_set<std::string_view> &people) {
  // Takes the hidden people out from below each line of a session and corrects its count. `people`
  // only views the addresses, so their strings must outlive the call.
  auto &nodes = history.Nodes;
  const auto isHidden = [&](const THistoryNode &node) {
    return std::ranges::any_of(AddressesInLine(node.Text),
                               [&](const std::string &address) { return people.contains(address); });
  };
  // Goes from the last line to the first, so what is erased lies behind the lines still to come
  // and their indexes stay right.
  for (size_t line = nodes.size(); line-- > 0;) {
    if (nodes[line].Depth != LineDepth) continue;
    const auto first = nodes.begin() + static_cast<ptrdiff_t>(line) + 1;
    // The names of a line reach up to the next node that is no deeper than the line itself, or to
    // the end.
    const auto end = std::find_if(first, nodes.end(), [](const THistoryNode &node) { return node.Depth <= LineDepth; });
    const auto before = static_cast<int>(end - first);
    const auto left = std::remove_if(first, end, isHidden);
    const auto count = static_cast<int>(left - first);
    if (count == before) continue;
    nodes.erase(left, end);
    std::string &text = nodes[line].Text;
    const std::string number = std::to_string(before);
    // With one of 3 people hidden, a line that reads as the text for 3 is made anew for 2. In any
    // other text the number itself is replaced. The spaces around it keep "3" from being found in
    // "13", and the one put in front lets it match at the start; it also makes the place found
    // that of the number's first digit in `text`.
    if (text == LocFormat("qsDeletedBlocked", before)) text = LocFormat("qsDeletedBlocked", count);
    else if (const size_t at = (" " + text).find(" " + number + " "); at != text.npos)
      text.replace(at, number.size(), std::to_string(count));
    // A line with nobody left goes as well, since a count of 0 would still show that somebody was
    // there.
    if (count > 0) continue;
    history.Erase(line);
    // The heading above the line goes too if no other line stands below it, that is if the history
    // ends here or a higher node follows. `line` is moved to the heading's place, so that the loop
    // goes on with the node before it.
    const bool isEmpty =
        line > 0 && nodes[line - 1].Depth < LineDepth && (line == nodes.size() || nodes[line].Depth < LineDepth);
    if (isEmpty) history.Erase(--line);
  }
}

// Gives the new contents of the files that must change, by name; an empty map means that all may
// stay as they are. Names of other customers' people go first, then those of BlockedForOthers. The
// second step runs in any case, as it doesn't depend on who the campaign was sent for.
std::map<std::string, std::string> SendsWithoutOthers(const std::string &campaignFolder,
                                                      const std::string &blacklistsFolder, bool wasSent) {
  std::map<std::string, std::string> sends;
  auto history = TSendHistory::FromText(ReadFileIfExists(campaignFolder + CampaignFile::History).value_or(""));
  const std::string company = CompanyOf(SenderOfCampaign(campaignFolder));
  const TIni settings = TIni::FromFile(FindWhateverCase(campaignFolder + CampaignFile::Preferences));
  const std::vector<std::string> customers = ParseTokens(settings.ReadString("Others", "SentFor"), " ");
  // The history also names whom others have deleted without any send.
  const bool isDeletedByOthers = std::ranges::any_of(DeletedPeople(campaignFolder), [&](const auto &person) {
    return !person.second.empty() && CompanyOf(person.second) != company;
  });
  if (isDeletedByOthers ||
      std::ranges::any_of(customers, [&](const std::string &customer) { return customer != company; })) {
    // Today's list is the measure: a line that names even one address outside it is taken out
    // whole, while a line without an address stays.
    TEntrySet people;
    for (const std::string &address : RecipientsOf(campaignFolder)) people.Add(address);
    const auto namesOthers = [&](const std::string &text) {
      return std::ranges::any_of(AddressesInLine(text),
                                 [&](const std::string &address) { return !people.Has(address); });
    };
    // The former journal is emptied without being looked through. The history is empty for now,
    // too, and stays so if it couldn't be read; else its new text is put in at the end.
    sends = {{CampaignFile::FormerJournal, ""}, {CampaignFile::History, ""}};
    std::string &journal = sends[CampaignFile::Journal];
    for (const std::string &line :
         ParseTokens(ReadFileIfExists(campaignFolder + CampaignFile::Journal).value_or(""), "\r\n"))
      if (!namesOthers(line)) journal += line + "\r\n";
    // Backwards, so that an erased node doesn't shift those still to be looked at.
    for (size_t i = history ? history->Nodes.size() : 0; i-- > 0;)
      if (namesOthers(history->Nodes[i].Text)) history->Erase(i);
  }
  if (!history) return sends;
  // Only the nodes below the sessions' lines are searched for names. The set takes each spelling
  // once, however many sessions name it.
  std::set<std::string> named;
  for (const THistoryNode &node : history->Nodes)
    if (node.Depth > LineDepth)
      for (std::string &address : AddressesInLine(node.Text)) named.insert(std::move(address));
  const std::vector<std::string> hidden =
      BlockedForOthers({named.begin(), named.end()}, campaignFolder, blacklistsFolder, wasSent);
  if (!hidden.empty()) HideIn(*history, {hidden.begin(), hidden.end()});
  if (!sends.empty() || !hidden.empty()) sends[CampaignFile::History] = history->ToText();
  return sends;
}

// Builds the text of keys that tells who has said no to this sender. It joins what the campaign's
// file already says with the people in the list, and with those deleted from it, whom the
// blacklists here stop.
std::string WhoSaysNoTo(const std::string &campaignFolder, const std::string &blacklistsFolder, bool wasSent) {
  const std::string sender = SenderOfCampaign(campaignFolder);
  std::string own = ReadFileIfExists(campaignFolder + std::string(BlockedElsewhereFile)).value_or("");
  const bool isOfSender =
      WhomTheyBlock(own, sender) == BlockedFor::Sender; // else an agency has copied another customer's
  // Keys that were meant for somebody else must not be passed on under this sender's name. The
  // flag is needed again below, where deleted people are looked for.
  if (!isOfSender) own.clear();
  std::vector<std::string> people = RecipientsOf(campaignFolder);
  std::set<std::string> deleted;
  for (const auto &[key, known] : DeletedFor(campaignFolder)) deleted.insert(key);
  // The keys of those present are taken before `people` is narrowed. Taken later, they would lack
  // everybody whom the steps below leave out, and stored keys would no longer be matched with the
  // full list.
  own = WithoutFormerSenders(own, sender, [&, present = KeysOfBlocked(BlockedElsewhereText(people))](const auto &key) {
    return present.contains(key) || deleted.contains(key);
  });
  // Until something was sent, the people brought with the campaign are passed over, else its text
  // would tell whoever gave them which of them say no here. If nobody else is in the list, only
  // the stored keys are given.
  if (!wasSent) {
    const std::vector<std::string> given = Given(campaignFolder, people);
    const std::unordered_set<std::string_view> hidden(given.begin(), given.end());
    std::erase_if(people, [&](const std::string &address) { return hidden.contains(address); });
    if (people.empty()) return WithOwnBlockedElsewhere("", own);
  }
  const std::vector<std::string> paths = WithoutForeignLists(campaignFolder, blacklistsFolder);
  const std::vector<std::string> all = WithBlockedElsewhere(paths, campaignFolder, sender);
  const auto lists = Read(blacklistsFolder, all);
  std::erase_if(people, [&](const std::string &address) { return !SaysNo(*lists, address); });
  // Who has perhaps said no is asked about here, and has said nothing to others.
  std::set<std::string> open;
  // Someone with an open doubt that came by mail is named only if the second reading below, from
  // `paths` alone and without Doubtful::Wait, finds him as well. If that reading gives no lists,
  // nobody is dropped for this reason.
  for (const TUnsettledPerson &person : LoadUnsettled(blacklistsFolder))
    if (IsByMail(person.Claim)) open.insert(LowerText(person.Who));
  if (!open.empty()) {
    const TRowlistsAnswer sure = ReadRowlists(blacklistsFolder, paths);
    std::erase_if(people, [&](const std::string &address) {
      return open.contains(LowerText(address)) && sure.Lists && !SaysNo(*sure.Lists, address);
    });
  }
  // Of deleted people only keys are left, so their addresses can't be looked up in the lists. It
  // is done the other way round: each address in the sender's lists is made into a key and sought
  // among the deleted ones.
  if (isOfSender && !deleted.empty())
    for (std::string &address : BlockedAddresses(blacklistsFolder, OwnLists(campaignFolder, blacklistsFolder)))
      if (deleted.contains(lowercaseStringToMd5(address))) people.push_back(std::move(address));
  // A message that nobody knows any more is taken for the sender's here, so its people are still
  // named. BlockedForOthers decides the opposite way, and in both cases the doubt ends with
  // leaving somebody out.
  LeaveOutWhoToldOthers(people, TToldTo(blacklistsFolder), campaignFolder, blacklistsFolder, all, ToldGone::Sender);
  return WithOwnBlockedElsewhere(WithSender(BlockedElsewhereText(people), sender), own);
}

// Notes the keys of everybody in a campaign that came from elsewhere, which is what Given answers
// from later. If the campaign was here before, its list is no news, so nothing is noted and an
// older file goes.
void NoteGivenPeople(const std::string &campaignFolder, const std::string &place, const std::string &ownData) {
  const std::string file = campaignFolder + std::string(GivenPeopleFile), record = RecordIdOf(campaignFolder);
  const std::vector<TCampaignFolder> campaigns = CampaignFolders(FolderAbove(place));
  const bool wasHere = IsGoneOne(campaignFolder, place, ownData).has_value() ||
                       std::ranges::any_of(campaigns, [&](const TCampaignFolder &other) {
                         // The campaign may already lie among the others. Without the comparison
                         // of folders it would find itself by its own record and pass for one that
                         // was here before.
                         return other.RecordId == record && FolderAbove(place) + other.Name + "/" != campaignFolder;
                       });
  if (!wasHere) DeleteFile(campaignFolder + CampaignFile::Deleted); // who made it could learn which of them say no here
  const std::string people = wasHere ? "" : BlockedElsewhereText(RecipientsOf(campaignFolder));
  people.empty() ? DeleteFile(file) : WriteFile(file, people);
}

// Asks when the open campaign's file may or may not be meant for its present sender. Only people
// who are in the list and whom no chosen blacklist stops are asked about. Unreadable blacklists
// throw, and the file then stays as it was.
void AskAboutOtherSender(TWorkspace &workspace) {
  const TCampaign &campaign = workspace.Campaign;
  const std::string file = campaign.Folder + std::string(BlockedElsewhereFile),
                    sender = Trim(campaign.Content.HeaderInfos.FromMail);
  if (!campaign.IsOpen() || !IsEmail(sender) || !FileExists(file)) return;
  if (workspace.Flags.GetAppFlag(AppFlag::ScheduledSend)) return; // nobody may be there
  const std::string text = ReadFile(file);
  if (WhomTheyBlock(text, sender) != BlockedFor::Perhaps) return;
  std::vector<std::string> people = BlockedElsewhere(AddressesIn(campaign.Recipients), text);
  const auto lists = Read(workspace.Folders.Blacklists, workspace.Blacklists.Pool.Selection());
  std::erase_if(people, [&](const std::string &address) { return SaysNo(*lists, address); });
  if (people.empty()) return; // one of them may come into the list one day
  const TActQuestion question{.text = LocFormat("qsSaidNoToOther", static_cast<int>(people.size()), WhoWasToldNo(text),
                                                NamesOf(people), sender),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsArchiveSaidNoWrite"},
                              .leave = "qsArchiveSaidNoLeave",
                              .enterLeaves = true};
  const bool writes = AskAct(workspace.Ask, question).has_value();
  // Both answers are stored with the sender, so that the file no longer leaves open whom it is
  // meant for. The keys stay even when the person writes to them.
  WriteFile(file, WithSender(text, sender, !writes));
}

// Takes over the "no" that came along with people from `source`. What is meant for others alone is
// ignored. Keys from an archive are asked about first; those from anything else are added without
// a question.
void TakeBlocked(TWorkspace &workspace, const std::string &saidNo, const std::string &source) {
  const TCampaign &campaign = workspace.Campaign;
  const std::string sender = Trim(campaign.Content.HeaderInfos.FromMail);
  if (WhomTheyBlock(saidNo, sender) == BlockedFor::Others) return;
  const std::vector<std::string> present = AddressesIn(campaign.Recipients);
  std::vector<std::string> people = BlockedElsewhere(present, saidNo);
  const std::vector<std::string> listsForNo =
      ListsForNo(workspace.Folders.Blacklists, workspace.Blacklists.Pool.Selection());
  // Those who aren't in the list are noted for later campaigns. If that or the reading fails,
  // nobody is taken out of `people`, so all of them are treated as not yet stopped by a blacklist.
  try {
    if (IsArchive(source))
      NoteTold(workspace.Folders.Blacklists, OthersIn(saidNo, present), listsForNo, WhoWasToldNo(saidNo),
               ExtractFilenameNoExt(source));
    const auto lists = Read(workspace.Folders.Blacklists, workspace.Blacklists.Pool.Selection());
    std::erase_if(people, [&](const std::string &address) { return SaysNo(*lists, address); });
  } catch (const ETovarelle &) { // then nobody is known, and the send tells why
  }
  if (people.empty()) return;
  std::string text = WithSender(BlockedElsewhereText(people), WhoWasToldNo(saidNo));
  if (IsArchive(source)) {
    // A text that names no sender is taken as meant for today's, so that LeavesOut has one to ask
    // about.
    const std::string told = WhoWasToldNo(saidNo).empty() ? WithSender(saidNo, sender) : saidNo;
    // Nothing of them is stored unless they are left out.
    if (!LeavesOut(workspace.Ask, people, listsForNo, told)) return;
    NoteTold(workspace.Folders.Blacklists, KeysOfBlocked(text), listsForNo, WhoWasToldNo(saidNo),
             ExtractFilenameNoExt(source)); // the next one asks
    text = WithSender(text, sender);        // else he would be asked again
  }
  try {
    AddBlocked(campaign.Folder, text);
  } catch (const EFileError &error) {
    workspace.Ask.Tell(error.what(), Picture::Error);
  }
}

// Takes both parts from the campaign's folder: the lists as named in its rules, whether they are
// here or not, and the blocked people, empty without a file.
TMindedPeople MindedBy(const std::string &campaignFolder) {
  return {UnsubscribeRulesOf(campaignFolder).Blacklists,
          ReadFileIfExists(campaignFolder + std::string(BlockedElsewhereFile)).value_or("")};
}

/// The names of the lists, a line each, an empty one, and the people.
static std::string FileOfMinded(const std::string &campaignsFolder, const std::string &record) {
  return campaignsFolder + RecordsFolder + "/" + record + "-lists";
}

// With the lists "a" and "b" the file is "a", "b", an empty line, then the people. Without lists
// it begins with the empty line. It lies in the campaigns' folder and not in the campaign's own,
// so it is still there when that one is gone.
void NoteMinded(const std::string &campaignFolder) {
  const TMindedPeople minded = MindedBy(campaignFolder);
  std::string text;
  for (const std::string &list : minded.Lists) text += list + "\n";
  const std::string file = FileOfMinded(FolderAbove(campaignFolder), RecordIdOf(campaignFolder));
  ForcePath(FolderOf(file));
  WriteFile(file, text + "\n" + minded.Blocked);
}

std::optional<TMindedPeople> MindedByGone(const std::string &campaignsFolder, const std::string &folder) {
  // The campaign's present record is tried first, then the one it had where it was sent before.
  // That one is read from a file, so it must be a proper record id before it becomes part of a
  // path.
  const std::string former = TIni::FromFile(folder + CampaignFile::SentElsewhere).ReadString("General", "Record");
  std::optional<std::string> text = ReadFileIfExists(FileOfMinded(campaignsFolder, RecordIdOf(folder)));
  if (!text && IsRecordId(former)) text = ReadFileIfExists(FileOfMinded(campaignsFolder, former));
  if (!text) return {};
  // For "a\nb\n\nX" the double break is found at 3, so `end` is 4: the lists are the first four
  // characters, and the people begin at 5, after the empty line. A text that begins with a break
  // has no lists; then `end` is 0 and the people begin at 1.
  const size_t end = text->starts_with('\n') ? 0 : text->find("\n\n") + 1;
  return TMindedPeople{ParseTokens(text->substr(0, end), "\n"), text->substr(end + 1)};
}

// Replaces the whole section, so old entries can't linger when there are fewer lists than before;
// the new keys count from 0. An error is told and not thrown, so the callers go on and don't learn
// of it.
void MindLists(const std::string &campaignFolder, const std::vector<std::string> &lists, TAsk &ask) try {
  const std::string settingsFile = campaignFolder + CampaignFile::Preferences;
  TIni settings = TIni::FromFile(settingsFile);
  settings.EraseSection("Blacklists");
  for (size_t i = 0; i < lists.size(); ++i)
    settings.WriteString("Blacklists", std::to_string(i), EncodeStored(lists[i], CodePageOfFiles(campaignFolder)));
  settings.SaveTo(settingsFile);
} catch (const ETovarelle &error) {
  ask.Tell(error.what(), Picture::Error);
}

// Writes only if TSenders gives other lists than the campaign has, so unchanged settings aren't
// saved again.
void MindNewLists(const TSession &session, const std::string &campaignFolder) {
  const std::vector<std::string> now = UnsubscribeRulesOf(campaignFolder).Blacklists;
  const std::vector<std::string> lists =
      TSenders(session).WithNewBlacklists(now, SenderOfCampaign(campaignFolder), RecordIdOf(campaignFolder));
  if (lists != now) MindLists(campaignFolder, lists, session.Ask);
}

// A planned session carries its own names of blacklists, so a change in the campaign's settings
// wouldn't reach it. Sessions without a campaign, or whose folder is gone, are left as they are. A
// changed one is stored again with its same addresses.
void MindNewListsInPlanned(const TSession &session) {
  const TOpenSessions planned(session.Folders.Blacklists);
  for (const TOpenSession &each : planned.Items()) {
    const std::string folder = session.Folders.Campaigns + each.Campaign + "/";
    if (each.Campaign.empty() || !DirectoryExists(folder)) continue;
    TOpenSession now = each;
    now.Blacklists = TSenders(session).WithNewBlacklists(each.Blacklists, SenderOfCampaign(folder), RecordIdOf(folder));
    if (now.Blacklists != each.Blacklists) planned.Add(now, planned.AddressesOf(each.Id));
  }
}

/// Whatever lists the campaign minds: a company may get another one each year.
static void MindWhoSaidNoBefore(const TSession &session, const std::string &campaignFolder, const std::string &sender,
                                const std::vector<std::string> &minded, std::vector<std::string> people) {
  // Finds people in the list who once said no to this sender but whom the lists minded now don't
  // stop, and adds them to the campaign's file. Those of whom no "no" was ever noted are dropped
  // first, before the costly reading of campaigns and lists.
  const std::string &lists = session.Folders.Blacklists;
  const TAskedPeople asked(lists);
  std::erase_if(people, [&](const std::string &address) { return !asked.Has(address); });
  if (people.empty()) return;
  const TToldPlaces known = PlacesOf(lists, session.Folders.Campaigns, sender);
  const std::set<std::string> agreed = AgreedPeople(MindedBy(campaignFolder).Blocked, sender);
  std::vector<std::string> all;
  for (const std::string &name : ListsOfAddresses(lists)) all.push_back(lists + name);
  // Three readings for three questions: whether any list of addresses still names him, whether the
  // usual one does, and whether the lists that the campaign goes by already stop him.
  const auto everywhere = Read(lists, all), usual = Read(lists, {lists + ListName::DefaultEmails}),
             present = Read(lists, ListsForNo(lists, minded));
  // True means that he needs no entry. Say he told the sender's message last year and stands only
  // in last year's list: `present` lacks him, his place is an own one, and `everywhere` has him,
  // so he is added. Had he been taken off that list, he would be written to again.
  std::erase_if(people, [&](const std::string &address) {
    if (present->IsInBlackList(address)) return true;
    const std::vector<std::string> &places = asked.ToldTo(address);
    const auto isOwn = [&](const std::string &place) { return known.Own.contains(place); };
    // Whoever was agreed on for this sender isn't brought back by a "no" to somebody else, but a
    // place of the sender's own outweighs that.
    if (agreed.contains(KeyOfPerson(address)) && std::ranges::none_of(places, isOwn)) return true;
    if (places.empty()) return !usual->IsInBlackList(address);                      // nobody knows any more to whom
    return AreAllIn(known.OfOthers, places) || !everywhere->IsInBlackList(address); // he was taken off
  });
  if (!people.empty()) AddBlocked(campaignFolder, WithSender(BlockedElsewhereText(people), sender));
}

// For the open campaign: sender, lists and people are those in memory, so changes that aren't
// saved yet count. The result still goes into the file in its folder.
void MindWhoSaidNoBefore(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  MindWhoSaidNoBefore(session, campaign.Folder, Trim(campaign.Content.HeaderInfos.FromMail),
                      campaign.Preferences.Blacklists, AddressesIn(campaign.Recipients));
}

// The same for a campaign that needn't be open, all of it read from its folder.
void MindWhoSaidNoBefore(const TSession &session, const std::string &campaignFolder) {
  MindWhoSaidNoBefore(session, campaignFolder, SenderOfCampaign(campaignFolder),
                      UnsubscribeRulesOf(campaignFolder).Blacklists, RecipientsOf(campaignFolder));
}

// Sets `lists` for the campaign and keeps those it already minds. A list that isn't here keeps the
// name it was stored with. Names that differ only in case are one list, and the usual ones aren't
// carried over by this loop.
void MindListsToo(const TSession &session, const std::string &campaignFolder, std::vector<std::string> lists) {
  for (const std::string &name : UnsubscribeRulesOf(campaignFolder).Blacklists) {
    const std::string path = PathOfList(session.Folders.Blacklists, name),
                      here = path.empty() ? name : FileNameOf(path);
    const auto isHere = [&](const std::string &other) { return EqualNoCase(other, here); };
    if (IsUsualList(here) || std::ranges::any_of(lists, isHere)) continue;
    const ListKind kind = KindOfList(here);
    // ListsOf adds a usual list only to a kind that has none. If `lists` has no list of addresses
    // and the campaign brings one, that one alone would count from now on, and the usual list
    // would silently drop out. So it is written down beside it.
    if (std::ranges::find(lists, kind, KindOfList) == lists.end()) // who names none of a kind minds the usual one
      lists.emplace_back(kind == ListKind::Domains ? ListName::DefaultDomains : ListName::DefaultEmails);
    lists.push_back(here);
  }
  MindLists(campaignFolder, lists, session.Ask);
}

// Does nothing for a sender who isn't known or has no lists of his own.
void MindListsOfSender(const TSession &session, const std::string &campaignFolder) {
  const auto own = TSenders(session).Find(SenderOfCampaign(campaignFolder));
  if (!own || own->Blacklists.empty()) return;
  std::vector<std::string> lists = own->Blacklists;
  // MindListsToo passes over the usual lists, so those that a campaign made here names must be
  // added before the call, or they would be lost.
  if (!TIni::FromFile(campaignFolder + CampaignFile::Preferences).ReadBool("Others", "SenderGiven")) // made here
    for (const std::string &name : UnsubscribeRulesOf(campaignFolder).Blacklists)
      if (IsUsualList(name) && std::ranges::find(lists, name) == lists.end()) lists.push_back(name);
  MindListsToo(session, campaignFolder, lists);
}

// Joins the people with those already in the file. An error is told and not thrown, so it doesn't
// stop what the caller does next.
void KeepMinded(const std::string &campaignFolder, const TMindedPeople &minded, TAsk &ask) try {
  AddBlocked(campaignFolder, minded.Blocked);
} catch (const ETovarelle &error) {
  ask.Tell(error.what(), Picture::Error);
}

// Settles what a campaign's file says of people who have said no. For `isOwn`, those answered
// about before are kept without another question. For any other campaign, lists missing here are
// first taken out of its settings, so that the lists read below are the ones it will go by.
void AskAboutBlocked(TWorkspace &workspace, const std::string &campaignFolder, bool isOwn) {
  const std::string &blacklistsFolder = workspace.Folders.Blacklists;
  TAsk &ask = workspace.Ask;
  const std::string file = campaignFolder + std::string(BlockedElsewhereFile);
  if (!FileExists(file)) return;
  try {
    const std::string text = ReadFile(file), own = isOwn ? OwnBlockedElsewhere(text) : "";
    if (!isOwn) ForgetMissingLists(workspace, campaignFolder);
    const std::vector<std::string> present = RecipientsOf(campaignFolder);
    std::vector<std::string> people = BlockedElsewhere(present, text);
    const auto lists = Read(blacklistsFolder, ListsOf(campaignFolder, blacklistsFolder));
    std::erase_if(people, [&](const std::string &address) {
      return SaysNo(*lists, address) || !BlockedElsewhere({&address, 1}, own).empty(); // he was asked about before
    });
    // Others of whom a stranger's archive speaks may come into a list one day, and are asked about then.
    const auto keep = [&](const std::string &keys) {
      keys.empty() ? DeleteFile(file) : WriteFile(file, WithSender(keys, SenderOfCampaign(campaignFolder)));
    };
    // Written before the question, so if anything fails from here on, the people asked about are
    // still left out. With nobody to keep, the file is deleted.
    keep(BlockedElsewhereText(people) + own);
    const std::vector<std::string> listsForNo = ListsForNo(blacklistsFolder, ListsOf(campaignFolder, blacklistsFolder));
    std::set<std::string> told = OthersIn(text, present);
    // In one's own campaign, people who are in the file but not in the list are noted as deleted
    // from it. The exchange empties `told`, so NoteTold below doesn't get them as well.
    if (isOwn)
      NoteDeleted(campaignFolder, SenderOfCampaign(campaignFolder),
                  std::exchange(told, {})); // the blacklists here know them
    // When they aren't to be left out, the file goes back to those answered about before. Else, or
    // with nobody to ask about, their keys join the others who are noted as having told this
    // sender.
    if (!people.empty() && !LeavesOut(ask, people, listsForNo, WithSender(text, SenderOfCampaign(campaignFolder))))
      keep(own);
    else told.merge(KeysOfBlocked(BlockedElsewhereText(people))); // left out here, and the next campaign asks
    NoteTold(blacklistsFolder, told, listsForNo, SenderOfCampaign(campaignFolder), LastFolder(campaignFolder));
  } catch (const ETovarelle &error) { // the file stays, and they are left out
    ask.Tell(error.what(), Picture::Error);
  }
}
