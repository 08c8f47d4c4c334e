#include "sending/BlockedMeanwhile.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "routing/OpenSessions.h"
#include "routing/SessionPeople.h"
#include "sending/RecipientWalk.h"
#include "shared/FileTrees.h"
#include <algorithm>
#include <condition_variable>
#include <ctime>
#include <map>
#include <mutex>
#include <unordered_set>

namespace {

constexpr std::chrono::milliseconds firstLook{3000}, mostAtEnd{5000};
constexpr int64_t soon = 120;                     // seconds before a session leaves, databases are asked too
constexpr int64_t longest = int64_t{30} * 86'400; // after its time nobody waits for a session any more

std::string StateOf(const std::string &folder, const std::vector<TOpenSession> &sessions) {
  std::string text = folder;
  for (const TOpenSession &session : sessions) text += " " + session.Id;
  for (const std::string &file : GetFiles(folder, "*.*")) text += " " + std::to_string(FileTime(file));
  return text;
}

} // namespace

TBlockedMeanwhile::TBlockedMeanwhile(TSession &session, TRoutingSessions &routing, TSendRooms &rooms,
                                     const std::chrono::milliseconds &interval)
    : session_(session), routing_(routing), rooms_(rooms), interval_(interval) {
  timer_.setSingleShot(true);
  connect(&timer_, &QTimer::timeout, this, &TBlockedMeanwhile::Look);
  timer_.start(firstLook);
  connect(&session.Campaign, &TCampaign::Opened, this, [this] { seen_.clear(); }); // its people are freed now
}

TBlockedMeanwhile::TLook TBlockedMeanwhile::NextLook() {
  const std::string &folder = session_.Folders.Blacklists;
  return {.Folder = folder, .Former = std::exchange(folder_, folder), .Seen = seen_};
}

void TBlockedMeanwhile::Look() {
  TLook next = NextLook();
  next.Renew = rooms_.RenewalOfLists();
  looking_ = session_.Jobs.Start<TLook>(
      [next](TJob &, TLook &look) {
        look = next;
        Find(look);
      },
      {.OnEnd = [this](const TLook &look) { look.People.empty() ? Told(look) : Tell(look); }});
}

/// On any thread.
void TBlockedMeanwhile::Find(TLook &look) {
  try {
    const TOpenSessions sessions(look.Folder);
    if (!look.Former.empty() && look.Former != look.Folder) sessions.TakeFrom(look.Former);
    std::vector<TOpenSession> open = sessions.Items();
    const int64_t now = std::time(nullptr);
    for (const TOpenSession &session : open)
      if (session.Start + longest < now) sessions.Delete(session.Id);
    const auto isDue = [&](const TOpenSession &session) { return session.Start < now + soon; };
    if (look.Renew && std::ranges::any_of(open, isDue)) look.Renew();
    const std::string state = open.empty() ? "" : StateOf(look.Folder, open);
    const bool isNew = std::exchange(look.Seen, state) != state;
    std::map<std::vector<std::string>, TRowlistsAnswer> lists; // most campaigns mind the same
    for (const TOpenSession &session : open) {
      TPeople people{.Session = session.Id};
      if (isNew) {
        std::vector<std::string> paths;
        for (const std::string &name : session.Blacklists) paths.push_back(look.Folder + name);
        TRowlistsAnswer &known = lists[paths];
        if (!known.Lists) known = ReadRowlists(look.Folder, paths, {}, Doubtful::Wait);
        look.IsComplete = look.IsComplete && known.Error.empty();
        people.Addresses = sessions.AddressesOf(session.Id);
        std::erase_if(people.Addresses,
                      [&](const std::string &address) { return MayBeWrittenTo(address, known.Lists.get(), {}); });
      }
      if (!people.Addresses.empty() || isDue(session)) look.People.push_back(std::move(people));
    }
  } catch (const ETovarelle &) { // a disk that isn't there just now
    look.IsComplete = false;
  }
}

void TBlockedMeanwhile::Tell(const TLook &found) {
  finding_ = routing_.FindPlatform([this, found](const std::shared_ptr<TRoutingPlatform> &platform) {
    if (!platform) return Told({.IsComplete = false});
    looking_ = session_.Jobs.Start<TLook>(
        [found, platform](TJob &job, TLook &look) {
          look = found;
          Tell(look, *platform, job.Stop());
        },
        {.OnEnd = [this](const TLook &look) { Told(look); }});
  });
}

/// On any thread.
void TBlockedMeanwhile::Tell(TLook &look, TRoutingPlatform &platform, const std::stop_token &stop) {
  for (TPeople &people : look.People) {
    const RoutingVerdict verdict = platform.LeaveOut(people.Session, people.Addresses, stop);
    people.AreSurelyLeftOut = verdict == RoutingVerdict::Confirmed;
    if (verdict == RoutingVerdict::NoAnswer || verdict == RoutingVerdict::NotFound) look.IsComplete = false;
    if (verdict != RoutingVerdict::Refused) continue;
    try {
      TOpenSessions(look.Folder).Delete(people.Session);
    } catch (const ETovarelle &) { // it is asked about again
    }
  }
}

/// What wasn't told or noted is so the next time.
void TBlockedMeanwhile::Told(const TLook &told) {
  bool isComplete = told.IsComplete;
  for (const TPeople &people : told.People)
    if (people.AreSurelyLeftOut && !Free(people)) isComplete = false;
  seen_ = isComplete ? told.Seen : "";
  timer_.start(interval_);
}

/// In the open campaign. False when that has to wait.
bool TBlockedMeanwhile::Free(const TPeople &people) {
  const auto isOfSession = [&](const TDelayedRoutingID &waiting) { return waiting.Id == people.Session; };
  if (!session_.Campaign.IsOpen() || std::ranges::none_of(routing_.Waiting(), isOfSession)) return true;
  const std::vector<std::string> counted = TSessionPeople(session_.Campaign.Folder, people.Session).Read();
  const std::unordered_set<std::string> stillCounted(counted.begin(), counted.end());
  std::vector<std::string> addresses = people.Addresses;
  std::erase_if(addresses, [&](const std::string &address) { return !stillCounted.contains(address); });
  return addresses.empty() ||
         (!session_.Flags.GetAppFlag(AppFlag::Sending) && routing_.LeftOut(people.Session, addresses));
}

void TBlockedMeanwhile::TellAtOnce() {
  const std::shared_ptr<TRoutingPlatform> platform = routing_.Platform();
  if (!platform) return;
  finding_.Drop();
  looking_.Drop();
  timer_.start(interval_); // the end may be called off
  TLook look = NextLook();
  Find(look);
  std::erase_if(look.People, [](const TPeople &people) { return people.Addresses.empty(); });
  if (look.People.empty()) return;
  std::stop_source late;
  const std::jthread patience([&late](const std::stop_token &ended) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, ended, mostAtEnd, [] { return false; });
    late.request_stop();
  });
  Tell(look, *platform, late.get_token());
  seen_ = look.IsComplete ? look.Seen : "";
}
