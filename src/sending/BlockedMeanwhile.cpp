#include "sending/BlockedMeanwhile.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "online/AccountService.h"
#include "online/ProxyAuthenticate.h"
#include "online/ServiceMemory.h"
#include "routing/OpenSessions.h"
#include "routing/OtherService.h"
#include "routing/Patience.h"
#include "routing/SessionPeople.h"
#include "sending/PlannedSend.h"
#include "sending/RecipientWalk.h"
#include "sending/WaitingSessions.h"
#include "shared/Acts.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include <QEventLoop>
#include <algorithm>
#include <ctime>
#include <filesystem>
#include <map>

namespace {

constexpr std::chrono::milliseconds firstLook{3000}, mostAtEnd{5000};
constexpr int64_t soon = 120;                     // seconds before a session leaves, databases are asked too
constexpr int64_t longest = int64_t{30} * 86'400; // after its time nobody waits for a session any more

/// The campaign that has handed it over; empty when it isn't there any more.
std::string CampaignOf(const std::string &session, const std::string &campaignsFolder) {
  std::error_code none;
  for (const auto &entry : std::filesystem::directory_iterator(campaignsFolder, none))
    if (TSessionPeople(AddEndSlash(entry.path().string()), session).Exist()) return entry.path().filename().string();
  return "";
}

TDateTime StartOf(const TOpenSession &session) { return UTCToLocal(TDateTime::FromUnixTime(session.Start * 1000)); }

std::string StateOf(const std::string &folder, const std::vector<TOpenSession> &sessions) {
  std::string text = folder;
  for (const TOpenSession &session : sessions) text += " " + session.Id;
  for (const std::string &file : GetFiles(folder, "*.*")) text += " " + std::to_string(FileTime(file));
  return text;
}

} // namespace

TBlockedMeanwhile::TBlockedMeanwhile(TSession &session, TTrackingActions &tracking, TRoutingSessions &routing,
                                     TSendRooms &rooms, const std::chrono::milliseconds &interval)
    : session_(session), tracking_(tracking), routing_(routing), rooms_(rooms), interval_(interval) {
  timer_.setSingleShot(true);
  connect(&timer_, &QTimer::timeout, this, &TBlockedMeanwhile::Look);
  timer_.start(firstLook);
  connect(&session.Campaign, &TCampaign::Opened, this, [this] { // others may have left out its people
    if (timer_.isActive()) timer_.start(std::min(firstLook, interval_));
  });
}

TBlockedMeanwhile::TLook TBlockedMeanwhile::NextLook() {
  const std::string &folder = session_.Folders.Blacklists;
  TLook look{.Campaign = session_.Campaign.Folder,
             .CampaignsFolder = session_.Folders.Campaigns,
             .ApplicationData = session_.Folders.ApplicationData(),
             .Folder = folder,
             .Former = std::exchange(folder_, folder),
             .Seen = seen_,
             .IsOfAnother = isOfAnother_,
             .Forgetful = Forgetful(),
             .Interval = std::chrono::duration_cast<std::chrono::seconds>(interval_).count()};
  if (look.Forgetful) look.Seen.clear();
  look.AsksAll = look.Former.empty();
  return look;
}

/// None while the service is the one that this program knows, and has heard all.
std::optional<TForgetfulService> TBlockedMeanwhile::Forgetful() const {
  const std::string &data = session_.Folders.ApplicationData();
  const TServiceMemory memory(data);
  if (account_.Life.empty() || (account_.Life == memory.Mark() && !memory.IsOwedSends())) return std::nullopt;
  return TForgetfulService{.Url = account_.GetUrl,
                           .Id = account_.Service,
                           .Mark = account_.Life,
                           .ApplicationData = data,
                           .Blacklists = session_.Folders.Blacklists,
                           .TimeOut = session_.Options.TimeOut_Com,
                           .Proxy = TProxyAuthenticate::InitProxyAuthenticate(data).Authenticate(),
                           .Secret = tracking_.Secret()};
}

void TBlockedMeanwhile::Look() {
  isOfAnother_ = TSenders(session_).OthersOf(); // the settings may be gone when the program ends
  TLook next = NextLook();
  next.Renew = rooms_.RenewalOfLists();
  looking_ = session_.Jobs.Start<TLook>(
      [next](TJob &, TLook &look) {
        look = next;
        Find(look);
      },
      {.OnEnd = [this](const TLook &look) {
        AskDatabases(look.Planned);
        look.People.empty() && !look.Forgetful ? Told(look) : Tell(look);
      }});
}

/// Who isn't there any more counts as deleted from the list: the next look tells the platform. An answer may take minutes, and
/// nobody else waits for it.
void TBlockedMeanwhile::AskDatabases(const std::set<std::string> &campaigns) {
  if (campaigns.empty() || asking_.Running()) return;
  asking_ = session_.Jobs.Start<bool>(
      [campaigns, read = rooms_.ReaderOfNamed(), lists = session_.Folders.Blacklists](TJob &job, bool &) {
        for (const std::string &folder : campaigns) try {
            std::optional<TDataList> list = read ? read(folder) : std::nullopt;
            if (list && !job.Stop().stop_requested())
              FindGone({folder, lists, std::move(*list), UTCTimeIn(lists).Milliseconds() / 1000});
          } catch (const ETovarelle &) { // it is asked again shortly before the hour
          }
      },
      {});
}

/// On any thread.
void TBlockedMeanwhile::Find(TLook &look) {
  try {
    const TOpenSessions sessions(look.Folder);
    if (!look.Former.empty() && look.Former != look.Folder) sessions.TakeFrom(look.Former);
    std::vector<TOpenSession> open = sessions.Items();
    const int64_t now = look.Time = open.empty() ? 0 : UTCTimeIn(look.Folder).Milliseconds() / 1000;
    for (const TOpenSession &session : open)
      if (session.Start + longest < now) sessions.Delete(session.Id);
    const TServiceMemory::TElsewhere elsewhere = TServiceMemory(look.ApplicationData).Elsewhere();
    std::erase_if(open, [&](const TOpenSession &session) { return elsewhere.Has(session.Id); });
    const auto isDue = [&](const TOpenSession &session) { return session.Start < now + soon; };
    if (look.Renew && std::ranges::any_of(open, isDue)) look.Renew();
    const std::string state = open.empty() ? "" : StateOf(look.Folder, open);
    const bool isNew = std::exchange(look.Seen, state) != state;
    std::map<std::pair<std::string, std::vector<std::string>>, TRowlistsAnswer> lists; // most campaigns mind the same
    for (const TOpenSession &session : open) {
      look.Open[session.Id] = session;
      TPeople people{.Session = session.Id};
      if (isNew || isDue(session)) { // a platform that was restored from a backup knows nobody any more
        std::vector<std::string> paths;
        for (const std::string &name : session.Blacklists) paths.push_back(look.Folder + name);
        TRowlistsAnswer &known = lists[{session.Sender, paths}];
        if (!known.Lists)
          known = ReadRowlists(look.Folder, paths, {}, Doubtful::Wait,
                               session.Sender.empty() || !look.IsOfAnother ? TIsOfAnother()
                                                                           : look.IsOfAnother(session.Sender));
        look.IsComplete = look.IsComplete && known.Error.empty();
        people.Addresses = sessions.AddressesOf(session.Id);
        std::erase_if(people.Addresses,
                      [&](const std::string &address) { return MayBeWrittenTo(address, known.Lists.get()); });
      }
      std::ranges::move(sessions.Gone(session.Id), std::back_inserter(people.Addresses));
      std::ranges::sort(people.Addresses); // who was deleted may be blocked too
      people.Addresses.erase(std::ranges::unique(people.Addresses).begin(), people.Addresses.end());
      if (!people.Addresses.empty() || isDue(session) || look.AsksAll) look.People.push_back(std::move(people));
      if (session.Start <= now || !(look.Former.empty() || isDue(session))) continue; // at each start, and in the end
      if (const std::string name = CampaignOf(session.Id, look.CampaignsFolder); !name.empty())
        look.Planned.insert(look.CampaignsFolder + name + "/");
    }
  } catch (const ETovarelle &) { // a disk that isn't there just now
    look.IsComplete = false;
  }
  FindLeftOut(look);
}

/// On any thread.
void TBlockedMeanwhile::FindLeftOut(TLook &look) {
  look.WithLeftOut = look.Campaign.empty() ? std::vector<std::string>() : TOpenSessions(look.Folder).WithLeftOut();
  std::erase_if(look.WithLeftOut, [&](const std::string &id) { return !TSessionPeople(look.Campaign, id).Exist(); });
}

void TBlockedMeanwhile::Tell(const TLook &found) {
  finding_ = routing_.FindPlatform([this, found](const std::shared_ptr<TRoutingPlatform> &platform) {
    looking_ = session_.Jobs.Start<TLook>(
        [found, platform, service = session_.Account.Service](TJob &job, TLook &look) {
          look = found;
          look.Service = service;
          Tell(look, platform.get(), job.Stop());
        },
        {.OnEnd = [this](const TLook &look) { Told(look); }});
  });
}

/// On any thread. Another service must not hear of people of the former one: the next look knows whose sessions they are.
void TBlockedMeanwhile::MeetPlatform(TLook &look) {
  try {
    if (!MeetService(look.Service, look.ApplicationData, look.Folder)) return;
  } catch (const ETovarelle &) { // a disk that isn't there just now
  }
  look.People.clear();
  look.IsComplete = false;
}

/// On any thread.
void TBlockedMeanwhile::Tell(TLook &look, TRoutingPlatform *platform, const std::stop_token &stop) {
  if (platform) MeetPlatform(look);
  const TOpenSessions sessions(look.Folder);
  bool areAnswered = true;
  for (const TPeople &people : look.People) {
    const RoutingVerdict verdict =
        platform ? platform->LeaveOut(people.Session, people.Addresses, stop) : RoutingVerdict::NotFound;
    areAnswered = areAnswered && verdict != RoutingVerdict::NoAnswer;
    if (!platform || verdict == RoutingVerdict::NoAnswer) look.Untold.push_back(people);
    if (verdict == RoutingVerdict::NoAnswer || verdict == RoutingVerdict::NotFound) look.IsComplete = false;
    if (verdict == RoutingVerdict::Asking) look.Asking[people.Session] = platform->AnswerPage(people.Session, stop);
    if (verdict == RoutingVerdict::InDoubt) look.InDoubt[people.Session] = platform->Doubtful(people.Session, stop);
    const bool isOver = verdict == RoutingVerdict::Over || verdict == RoutingVerdict::InDoubt;
    const bool isUntold = verdict == RoutingVerdict::NoAnswer || verdict == RoutingVerdict::NotFound;
    try {
      if (isOver && FindTooLate(look, *platform, people, stop)) continue; // closed when they are named
      if (!isOver)
        sessions.AddNoes(people.Session, people.Addresses,
                         isUntold ? std::optional(look.Time - look.Interval) : std::nullopt);
      if ((verdict == RoutingVerdict::Confirmed || verdict == RoutingVerdict::Held) && !people.Addresses.empty())
        sessions.AddLeftOut(people.Session, people.Addresses), sessions.DeleteGone(people.Session, people.Addresses);
      if (verdict == RoutingVerdict::Refused) sessions.Close(people.Session, TOpenSessions::Ended::Stopped);
      if (verdict == RoutingVerdict::Over) sessions.Close(people.Session, TOpenSessions::Ended::Delivered);
      if (verdict == RoutingVerdict::InDoubt && !CampaignOf(people.Session, look.CampaignsFolder).empty())
        sessions.Close(people.Session, TOpenSessions::Ended::Lost); // its campaign asks about them
    } catch (const ETovarelle &) {                                  // it is asked about again
      look.IsComplete = false;
    }
  }
  if (look.Forgetful && areAnswered) TellAgain(look, stop);
  FindLeftOut(look);
}

/// On any thread. Also true when the platform doesn't say: it is asked again.
bool TBlockedMeanwhile::FindTooLate(TLook &look, TRoutingPlatform &platform, const TPeople &people,
                                    const std::stop_token &stop) {
  const std::map<std::string, int64_t> late = TOpenSessions(look.Folder).HeardLate(people.Session);
  if (late.empty()) return false;
  const std::optional<TSessionOver> over = platform.HowItWent(people.Session, stop);
  if (!over) return true;
  const std::set<std::string> leftOut(over->LeftOut.begin(), over->LeftOut.end());
  std::vector<std::string> reached;
  for (const std::string &address : people.Addresses)
    if (const auto no = late.find(address);
        no != late.end() && no->second <= look.Time - over->Seconds && !leftOut.contains(address))
      reached.push_back(address);
  if (reached.empty()) return false;
  look.TooLate[people.Session] = std::move(reached);
  return true;
}

/// On any thread.
void TBlockedMeanwhile::TellAgain(TLook &look, const std::stop_token &stop) {
  try {
    std::vector<std::string> unknown;
    look.IsComplete = TellServiceAgain(*look.Forgetful, unknown, stop) && look.IsComplete;
    for (const std::string &id : unknown) {
      if (CampaignOf(id, look.CampaignsFolder).empty()) look.Kept.push_back(KeepPeople(look, id));
      else look.Unknown.push_back(id);
      TOpenSessions(look.Folder).Close(id, TOpenSessions::Ended::Lost);
    }
  } catch (const ETovarelle &) {
    look.IsComplete = false;
  }
}

/// On any thread. Nobody else knows them any more: all of the session when nobody is named. The file where they are now.
std::string TBlockedMeanwhile::KeepPeople(const TLook &look, const std::string &session,
                                          std::vector<std::string> people) {
  if (people.empty()) people = TOpenSessions(look.Folder).AddressesOf(session);
  const TOpenSession &open = look.Open.at(session);
  const std::string path = GetMyDocsFolder() + (open.Campaign.empty() ? session : open.Campaign) +
                           FormatDateTime(" yyyy-mm-dd hh.nn", StartOf(open)) + ".txt";
  std::string text = "Email\r\n";
  for (const std::string &address : people) text += address + "\r\n";
  ForcePath(GetMyDocsFolder());
  WriteFile(path, text);
  return path;
}

/// What wasn't told is so the next time, and so are those freed who couldn't be now.
void TBlockedMeanwhile::Told(const TLook &told) {
  if (session_.Campaign.Folder == told.Campaign && !session_.Flags.GetAppFlag(AppFlag::Sending))
    for (const std::string &id : told.WithLeftOut) routing_.FreeLeftOut(id);
  seen_ = told.IsComplete ? told.Seen : "";
  timer_.start(interval_);
  AskService(told);
}

/// Who has never worked with a service asks for none. Names what was found once it is clear which life of the service it is
/// about: else the person would hear it again.
void TBlockedMeanwhile::AskService(const TLook &told) {
  const bool isKnown =
      !session_.Account.Life.empty() || !TServiceMemory(session_.Folders.ApplicationData()).Mark().empty();
  if ((!isKnown && told.Open.empty()) || service_.Running()) return Name(told);
  service_ = tracking_.TestUrl({.Url = LocUrl("~qvservice"), .ToService = true, .IsAwaited = false},
                               [this, told](const TTrackingAnswer &answer) {
                                 const int status = answer.LastStatus;
                                 if (status == 200) TakeAccount(answer.AnswerText);
                                 QTimer::singleShot(0, this, [=, this] { // the next look asks while a message is shown
                                   NameRefused(told, status);
                                   Name(told);
                                 });
                               });
}

void TBlockedMeanwhile::TakeAccount(const std::string &answer) {
  TAccountAnswer account;
  if (!ReadAccountAnswer(answer, account)) return;
  const std::string life = std::exchange(account_, account).Life;
  const bool isOther = life != account.Life;
  if (isOther && !life.empty()) named_.clear(); // a restored service asks anew
  if (isOther && Forgetful() && timer_.isActive()) timer_.start(0);
  if (IsOfFormerAddress(session_.Account) && !session_.Flags.GetAppFlag(AppFlag::Sending)) tracking_.AskForAccount();
}

std::string TBlockedMeanwhile::NameOf(const TLook &told, const std::string &id) {
  const std::string name = CampaignOf(id, told.CampaignsFolder);
  const auto open = told.Open.find(id);
  return !name.empty() ? name : open == told.Open.end() || open->second.Campaign.empty() ? id : open->second.Campaign;
}

void TBlockedMeanwhile::NameTooLate(const TLook &told) {
  std::vector<std::string> people;
  for (const auto &[id, addresses] : told.TooLate) try {
      TOpenSessions(told.Folder)
          .Close(id, told.InDoubt.contains(id) ? TOpenSessions::Ended::Lost : TOpenSessions::Ended::Delivered);
      for (const std::string &address : addresses) people.push_back(address + " (" + NameOf(told, id) + ")");
    } catch (const ETovarelle &) { // the next look finds them again
    }
  if (!people.empty()) session_.Ask.Tell(LocFormat("qsBlockedTooLate", AllNamesOf(people)), Picture::Stopped);
}

/// A service that has got another key says nothing of them any more, nor who has unsubscribed; nor does one whose new address is
/// wrong here. The platform goes on all the same; what this program has planned itself may have to wait.
void TBlockedMeanwhile::NameRefused(const TLook &told, int status) {
  std::set<std::string> atPlatform, own;
  for (const auto &[id, open] : told.Open) atPlatform.insert(NameOf(told, id));
  for (const TPlannedSend &planned : PlannedSends(session_.Settings))
    if (!planned.HasBegun) own.insert(LastFolder(planned.CampaignFolder));
  if (atPlatform.empty() && own.empty()) return;
  if (status == 200) isRefused_ = false;
  const bool isLost = status != 0 && status != 200 && IsOfFormerAddress(session_.LastAccount());
  if ((!IsServiceRefusal(status) && !isLost) || std::exchange(isRefused_, true)) return;
  std::string text = ServiceFailure(status);
  for (const auto &[key, campaigns] : {std::pair("qsRefusedSessions", atPlatform), {"qsRefusedCampaigns", own}}) {
    std::string names;
    for (const std::string &name : campaigns) names += "|\t" + name;
    if (!names.empty()) text += "||" + LocFormat(key, names);
  }
  routing_.Ask();
  session_.Ask.Tell(text, Picture::Stopped);
}

/// No campaign asks about these people, perhaps since everybody was included again: their files, of which the person hears now.
std::vector<std::string> TBlockedMeanwhile::KeepDoubtful(const TLook &told) {
  std::vector<std::string> kept;
  for (const auto &[id, people] : told.InDoubt) try {
      if (!CampaignOf(id, told.CampaignsFolder).empty() || !named_.insert(id).second) continue;
      kept.push_back(KeepPeople(told, id, people));
      TOpenSessions(told.Folder).Close(id, TOpenSessions::Ended::Lost);
    } catch (const ETovarelle &) { // the next start tries it again
    }
  return kept;
}

/// Whoever planned a campaign and went away must hear that it doesn't leave.
void TBlockedMeanwhile::Name(const TLook &told) {
  for (const TPeople &people : told.People) { // whoever has answered hears of it again when it waits once more
    const bool isUntold = std::ranges::find(told.Untold, people.Session, &TPeople::Session) != told.Untold.end();
    if (!isUntold && !told.Asking.contains(people.Session) && !told.InDoubt.contains(people.Session))
      named_.erase(people.Session);
  }
  const auto names = [&](const std::vector<std::string> &sessions) {
    std::set<std::string> campaigns;
    for (const std::string &id : sessions)
      if (named_.insert(id).second) campaigns.insert(NameOf(told, id));
    std::string text;
    for (const std::string &name : campaigns) text += "|\t" + name;
    return text;
  };
  const auto files = [](const std::vector<std::string> &paths) {
    std::string text;
    for (const std::string &path : paths) text += "|\t" + path;
    return text;
  };
  std::string asking;
  for (const auto &[id, page] : told.Asking)
    if (!page.empty() && named_.insert(id).second)
      asking += "|" +
                QString("<a href=\"%1\">%2</a>")
                    .arg(QString::fromStdString(page).toHtmlEscaped(),
                         QString::fromStdString(NameOf(told, id)).toHtmlEscaped())
                    .toStdString() +
                " (" + InterfaceDateTime(StartOf(told.Open.at(id))) + ")";
  const std::vector<std::string> doubtful = KeepDoubtful(told);
  NameTooLate(told);
  std::vector<std::string> uncertain;
  for (const auto &[id, people] : told.InDoubt) uncertain.push_back(id);
  const std::string lost = names(told.Unknown), inDoubt = names(uncertain);
  if (!lost.empty() || !asking.empty() || !inDoubt.empty()) routing_.Ask();
  if (!lost.empty() && lost != "|\t" + session_.Campaign.Name()) // the open one asks by itself
    session_.Ask.Tell(LocFormat("qsLostCampaigns", lost), Picture::Stopped);
  if (!told.Kept.empty()) session_.Ask.Tell(LocFormat("qsLostGoneCampaigns", files(told.Kept)), Picture::Stopped);
  if (!asking.empty())
    session_.Ask.Ask({.text = LocFormat("qsAskingCampaigns", asking), .picture = Picture::Stopped, .html = true});
  if (!inDoubt.empty() && inDoubt != "|\t" + session_.Campaign.Name()) // the open one asks by itself
    session_.Ask.Tell(LocFormat("qsDoubtfulCampaigns", inDoubt), Picture::Stopped);
  if (!doubtful.empty()) session_.Ask.Tell(LocFormat("qsDoubtfulGoneCampaigns", files(doubtful)), Picture::Stopped);
}

TBlockedMeanwhile::TLook TBlockedMeanwhile::FindAtOnce(bool asksAll) {
  finding_.Drop();
  looking_.Drop();
  timer_.start(interval_); // the end may be called off
  TLook look = NextLook();
  look.Forgetful.reset(); // the next start has more time
  look.AsksAll = asksAll;
  Find(look);
  if (!asksAll) std::erase_if(look.People, [](const TPeople &people) { return people.Addresses.empty(); });
  return look;
}

void TBlockedMeanwhile::TellAtOnce(TLook &look, const std::shared_ptr<TRoutingPlatform> &platform) {
  const TPatience patience(mostAtEnd);
  look.Service = session_.Account.Service;
  Tell(look, platform.get(), patience.Token());
}

void TBlockedMeanwhile::TellAtOnce() {
  const std::shared_ptr<TRoutingPlatform> platform = routing_.Platform();
  if (!platform) return;
  TLook look = FindAtOnce(false);
  if (look.People.empty()) return;
  TellAtOnce(look, platform);
  seen_ = look.IsComplete ? look.Seen : "";
}

/// A program that was only just started doesn't know yet where it is.
std::shared_ptr<TRoutingPlatform> TBlockedMeanwhile::FindPlatformAtOnce() {
  if (auto platform = routing_.Platform()) return platform;
  std::shared_ptr<TRoutingPlatform> found;
  QEventLoop loop;
  finding_ = routing_.FindPlatform([&](const std::shared_ptr<TRoutingPlatform> &platform) {
    found = platform;
    loop.quit();
  });
  QTimer::singleShot(mostAtEnd, &loop, &QEventLoop::quit);
  loop.exec(QEventLoop::ExcludeUserInputEvents);
  finding_.Drop();
  return found;
}

/// A line for each campaign. Who was left out before, and is blocked still, doesn't count.
std::string TBlockedMeanwhile::TextOfUntold(const TLook &look) {
  std::string text;
  for (const TPeople &people : look.Untold) try {
      const std::string campaign = CampaignOf(people.Session, look.CampaignsFolder);
      const std::vector<std::string>
          leftOut = TOpenSessions(look.Folder).LeftOut(people.Session),
          others = campaign.empty() ? people.Addresses
                                    : TSessionPeople(look.CampaignsFolder + campaign + "/", people.Session).Read();
      std::set<std::string> awaiting(others.begin(), others.end());
      for (const std::string &address : leftOut) awaiting.erase(address);
      const std::set<std::string> blocked(people.Addresses.begin(), people.Addresses.end());
      const auto count =
          std::ranges::count_if(blocked, [&](const auto &address) { return awaiting.contains(address); });
      const TOpenSession &open = look.Open.at(people.Session);
      if (count > 0)
        text += "|\t" + LocFormat("qsUntoldCampaign", campaign.empty() ? open.Campaign : campaign,
                                  DateAndTimeInWords(StartOf(open)), static_cast<int>(count));
    } catch (const ETovarelle &) { // a disk that isn't there just now
    }
  return text;
}

bool TBlockedMeanwhile::MayEnd() {
  for (;;) {
    TLook look = FindAtOnce(true);
    if (look.People.empty()) return true;
    const std::shared_ptr<TRoutingPlatform> platform = FindPlatformAtOnce();
    session_.Ask.RunWithProgress(Loc("qsWaitingSessionAsked"), false, [&](TProgress &) { TellAtOnce(look, platform); });
    seen_ = look.IsComplete ? look.Seen : "";
    const std::string untold = TextOfUntold(look);
    if (untold.empty()) return true;
    const TAct act = AskAct(session_.Ask, {.text = LocFormat("qsUntoldCampaigns", untold),
                                           .caption = Loc("qsDialogCaptionAttention"),
                                           .picture = Picture::Stopped,
                                           .acts = {"qsRetry", "qsUntoldQuit"}});
    if (act != "qsRetry") return act.has_value();
  }
}
