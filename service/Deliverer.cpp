#include "service/Deliverer.h"
#include "base/Files.h"
#include "deliverability/bounces/AnswerCause.h"
#include "sending/smtp/ServerAnswer.h"
#include "service/DeliveryRecord.h"
#include "service/MergeMessage.h"
#include "service/MissedPeople.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <chrono>
#include <ctime>
#include <fmt/format.h>
#include <limits>
#include <map>
#include <random>
#include <regex>
#include <set>
#include <unordered_set>

namespace {

constexpr int64_t longestTry = 24 * 60 * 60;      // seconds for which a server may put somebody off
constexpr int64_t longestLimit = 7 * longestTry;  // the same for what is said of all: a mailbox may be meant after all
constexpr int64_t countedEach = 100;              // messages
constexpr std::chrono::seconds betweenLooks{5};   // for people who have unsubscribed on pages of senders
constexpr int64_t longestDoubt = 30 * longestTry; // for which an upload or a restored session waits for an answer
constexpr int mostFailures = 3;                   // in a row, then the server gets a rest
constexpr int mostLimits = 20; // the same for answers that may be of the providers that mailboxes are at

/// "550 5.1.1 unknown" is 5.1.1, which says more than 550.
std::string CauseOf(const std::string &reply) {
  static const std::regex detailed("[245]\\d\\d[ -]([245]\\.\\d{1,3}\\.\\d{1,3})(?!\\d)");
  constexpr size_t longest = 1000; // expressions take stack for each letter
  std::smatch found;
  const std::string line = reply.substr(0, std::min(reply.find_first_of("\r\n"), longest));
  const bool isDetailed = std::regex_search(line, found, detailed, std::regex_constants::match_continuous);
  const std::string code = isDetailed ? found[1].str() : reply.substr(0, 3);
  if (code.find_first_not_of("0123456789.") != std::string::npos) return "501"; // no address at all
  return CauseOfAnswer(code, line);
}

/// The mail server's own words, which come last. What stands before them is advice for whoever sends by himself.
std::string WordsOf(const std::string &error) { return error.substr(error.rfind('\n') + 1); } // npos + 1 is 0

/// Servers put addresses, times and numbers of their own into answers that say the same.
std::string GistOf(const std::string &reply) {
  std::string gist = CauseOf(reply);
  for (const std::string &word : ParseTokens(reply, " \r\n\t"))
    if (word.find_first_of("0123456789@") == std::string::npos) gist += " " + word;
  return gist;
}

/// Whom the company has taken out of a session since it came. More may come while it is being sent.
class TLeftOut {
public:
  explicit TLeftOut(std::string path) : path_(std::move(path)) {}
  bool Has(std::string_view line) {
    if (const int64_t size = FileSize(path_); size != size_) {
      const std::vector<std::string> keys = ParseTokens(ReadFile(path_), "\n");
      keys_ = {keys.begin(), keys.end()};
      size_ = size;
    }
    return !keys_.empty() && keys_.contains(lowercaseStringToMd5(line.substr(0, line.find('\t'))));
  }

private:
  const std::string path_;
  int64_t size_ = 0;
  std::unordered_set<std::string> keys_;
};

} // namespace

struct TDeliverer::TPass {
  const TSessionRow &session;
  const std::unique_ptr<TMergeMessage> message;
  TDeliveryRecord record;
  TSPAM client;
  int64_t delivered = 0, bounced = 0;
  int failures = 0, limits = 0; // in a row
  struct TLimit {
    int inRow = 0;
    std::vector<int64_t> skipped = {}; // who needn't be tried now
  };
  std::map<std::string, TLimit> limited = {}; // domains
  std::set<std::string> answering = {};       // two that take messages, or refuse some people for themselves
  bool hasBegun = false, isStopped = false, isHeld = false, hasProblem = !session.Problem.empty();
  bool isPutOff = false; // by one provider after the other
  TAnswers &answers;
  struct TRefusal {
    int64_t number;
    std::string address, reply;
    bool isAboutAll;
  };
  std::vector<TRefusal> refusals = {}; // since somebody was reached
  void NoteAnswer(const std::string &address) {
    if (answering.size() < 2) answering.insert(EmailDomain(address));
  }
  TBuiltMessage built = {};
};

TDeliverer::TDeliverer(TSessionStore &store, std::string data, const TPublicAddress &address,
                       const TSmtpSetup &mailServer, int retrySeconds)
    : store_(store), data_(std::move(data)), address_(address), mailServer_(mailServer), retryTime_(retrySeconds),
      thread_([this] { Run(); }) {}

TDeliverer::~TDeliverer() {
  thread_.request_stop();
  changed_.notify_all();
  {
    const std::lock_guard lock(mutex_);
    if (TSPAM *client = client_) client->Interrupt();
  }
  thread_.join();
}

void TDeliverer::Wake() {
  const std::lock_guard lock(mutex_);
  woken_ = true;
  changed_.notify_all();
}

void TDeliverer::LeaveOut(const std::string &id, const std::vector<std::string> &addresses) {
  const std::lock_guard lock(mutex_);
  for (const std::string &address : addresses) leftOut_[id].insert(lowercaseStringToMd5(address));
}

/// Campaigns that waited behind one that a restart interrupted still do.
void TDeliverer::RememberBusyTime() {
  for (const TSessionRow &session : store_.Open())
    if (const std::string record = TSessionFiles(data_, session.Id).Record();
        session.Stage == SessionStage::Sending && session.Since > 0 && FileExists(record))
      busy_.GoOn(session.Since, FileTime(record) / 1'000'000'000);
}

void TDeliverer::Run() {
  const std::stop_token stop = thread_.get_stop_token();
  try {
    RememberBusyTime();
  } catch (const std::exception &) { // then its owner is asked whether it leaves
  }
  std::string told; // a line for each try would fill the disk of the journal
  for (int64_t behind = 0; !stop.stop_requested();) {
    bool isIdle = true;
    try {
      isIdle = !SendNext(behind);
      if (isIdle) DeleteForgotten(std::time(nullptr));
      told.clear();
    } catch (const std::exception &error) { // a full disk, say: it may have room later
      const std::string words = WordsOf(error.what());
      if (told != words) fmt::print(stderr, "Delivery: {}\n", words);
      told = words;
    }
    if (!isIdle) continue;
    behind = 0;
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, stop, std::chrono::seconds(1), [this] { return woken_; });
    woken_ = false;
  }
}

/// The next session behind this number. False when there is none.
bool TDeliverer::SendNext(int64_t &behind) {
  const int64_t now = std::time(nullptr);
  const std::optional<TSessionRow> session = store_.TakeNext(now, behind);
  if (!session) return false;
  behind = session->Number;
  const auto retry = retries_.find(session->Id);
  const bool isPutOff = retry != retries_.end() && retry->second > TTicks::now();
  if (isPutOff && AreOthersLeft(*session)) return true;
  if (session->Stage == SessionStage::Confirmed && busy_.IsLate(*session, now)) {
    store_.AskAsLate(session->Id, now);
    return true;
  }
  if (session->Waits(store_.Life()) || MayHaveMissedNoes(*session)) return true;
  if (!isPutOff && session->Stage == SessionStage::Confirmed && LetOthersFirst(*session)) return true;
  retries_[session->Id] = TTicks::now() + retryTime_; // unless it ends well
  isFinalRefusal_ = false;
  Outcome outcome = Outcome::Later;
  try {
    outcome = isPutOff ? Outcome::Done : Deliver(*session);
  } catch (const std::exception &error) {
    PutOff(session->Id);
    store_.SetProblem(session->Id, WordsOf(error.what()));
    throw;
  }
  if (outcome == Outcome::Later) {
    PutOff(session->Id);
    return true;
  }
  retries_.erase(session->Id);
  tried_.erase(session->Id);
  answers_.erase(session->Id);
  leftOutSizes_.erase(session->Id);
  outcome == Outcome::Broken ? store_.Break(session->Id) : store_.End(session->Id);
  TSessionFiles(data_, session->Id).Delete();
  return true;
}

/// Who is still put off gets the earlier message before this one, which may be its reminder.
bool TDeliverer::LetOthersFirst(const TSessionRow &session) {
  if (letOthersFirst_.erase(session.Id) > 0) return false;
  bool areAny = false;
  for (const TSessionRow &other : store_.Open())
    if (other.Stage == SessionStage::Sending && retries_.erase(other.Id) > 0) areAny = true;
  if (areAny) letOthersFirst_.insert(session.Id);
  return areAny;
}

/// While nobody has its message it is tried again soon: once it is late its owner must say whether it leaves. Servers lock accounts
/// that try often.
void TDeliverer::PutOff(const std::string &id) {
  constexpr int soon = 15; // times
  const std::optional<TSessionRow> session = store_.Find(id);
  const bool hasBegun = session && session->Stage == SessionStage::Sending;
  retries_[id] = TTicks::now() + (hasBegun || isFinalRefusal_ ? retryTime_ : retryTime_ / soon);
}

static std::string_view NextLine(std::string_view &lines) {
  const std::string_view line = lines.substr(0, lines.find("\r\n"));
  lines.remove_prefix(std::min(line.size() + 2, lines.size()));
  return line;
}

/// Somebody may stop a send while a server puts the last people off: nobody need wait for its next try.
bool TDeliverer::AreOthersLeft(const TSessionRow &session) {
  const TSessionFiles files(data_, session.Id);
  const int64_t size = FileSize(files.LeftOut());
  if (session.Stage != SessionStage::Sending || size <= 0 || std::exchange(leftOutSizes_[session.Id], size) == size ||
      !FileExists(files.Recipients()))
    return true;
  const TBuiltMessage recipients = TBuiltMessage::OfFile(files.Recipients());
  std::string_view lines = recipients.Pieces().front();
  TDeliveryRecord record(files.Record(), session.Recipients);
  TLeftOut leftOut(files.LeftOut());
  NextLine(lines); // the columns
  for (int64_t number = 0; number < session.Recipients; ++number) {
    const std::string_view line = NextLine(lines);
    const Delivery state = record.Get(number);
    if (state != Delivery::Waiting && state != Delivery::Tried) continue;
    if (!leftOut.Has(line) && !IsLeftOut(session, line)) return true;
    record.Set(number, Delivery::LeftOut);
  }
  store_.AddMissed(session.Id, MissedPeople(record, recipients.Pieces().front(), session.Recipients));
  return false;
}

/// Its time came while the service was away, or just after. The programs tell every 20 seconds whom their people have blocked.
bool TDeliverer::MayHaveMissedNoes(const TSessionRow &session) const {
  constexpr std::chrono::seconds enough{45};
  const auto wait = std::min(enough, retryTime_);
  const bool isFromBefore =
      session.Created < started_ || session.Created > std::time(nullptr); // by a clock that was ahead
  return isFromBefore && TTicks::now() < begun_ + wait;                   // clocks are set right after a start
}

void TDeliverer::DeleteForgotten(int64_t now) {
  if (now < nextCleaning_) return;
  nextCleaning_ = now + 60 * 60;
  for (const std::string &id : store_.Forgotten(now - longestDoubt))
    if (store_.Refuse(id)) TSessionFiles(data_, id).Delete();
  for (const std::string &id : store_.Unanswered(now - longestDoubt)) GiveUp(store_, data_, id);
}

TDeliverer::Outcome TDeliverer::Deliver(const TSessionRow &session) {
  const TSessionFiles files(data_, session.Id);
  // Without the record all would get it again.
  const bool isRecordLost = session.Delivered > 0 && !FileExists(files.Record());
  if (isRecordLost || !FileExists(files.Message()) || !FileExists(files.Recipients())) {
    fmt::print(stderr, "Session {}: its {} is lost\n", session.Id, isRecordLost ? "record" : "message");
    return Outcome::Broken;
  }
  const TBuiltMessage recipients = TBuiltMessage::OfFile(files.Recipients());
  std::string_view people = recipients.Pieces().front();
  auto message = std::make_unique<TMergeMessage>(files.Message(), TServiceMove{session.Address, address_.Get()});
  message->SetColumns(NextLine(people));
  TSmtpSetup setup = mailServer_;
  if (setup.Authentification) setup.Password = Trim(ReadFile(data_ + "mail-password")); // another since the last try
  if (setup.Sender.empty()) setup.Sender = message->Sender();
  TPass pass{.session = session,
             .message = std::move(message),
             .record = TDeliveryRecord(files.Record(), session.Recipients),
             .client = TSPAM(setup),
             .answers = answers_[session.Id]};
  pass.client.MaxTry = 1; // between two tries the record must say that nobody got anything
  pass.client.MostFailedInRow = std::numeric_limits<int>::max(); // Send counts them itself
  pass.delivered = pass.record.Count(Delivery::Sent) + pass.record.Count(Delivery::InDoubt);
  pass.bounced = pass.record.Count(Delivery::Refused);
  pass.hasBegun = session.Stage == SessionStage::Sending;
  TLeftOut leftOut(files.LeftOut());
  pass.client.MayGet = [&](const std::string &address) {
    return !leftOut.Has(address) && !IsLeftOut(session, address) && !HasSaidNo(session, address);
  };
  pass.client.BeforeEnd = [&](const std::vector<TDelivery> &deliveries) {
    if (pass.hasBegun) return;
    if (!store_.Begin(session.Id)) { // until now it could be taken back, or its owner be asked whether it leaves
      const std::optional<TSessionRow> now = store_.Find(session.Id);
      pass.isHeld = now && now->Stage == SessionStage::Asking;
      pass.isStopped = !pass.isHeld;
      throw ESpamError("stopped");
    }
    const std::string &address = deliveries.front().Address;
    if (leftOut.Has(address) || IsLeftOut(session, address)) throw ESpamError("left out just now");
    store_.SetCounts(session.Id, 1, pass.bounced); // without its record all would get it again
    pass.hasBegun = true;
  };
  struct TInUse { // Interrupt finds the client for as long as it lives
    TDeliverer &owner;
    ~TInUse() {
      const std::lock_guard lock(owner.mutex_);
      owner.client_ = nullptr;
    }
  } const inUse{*this};
  client_ = &pass.client;
  const auto count = [&] { store_.SetCounts(session.Id, pass.delivered, pass.bounced); };
  TTicks::time_point nextLook; // for those who unsubscribe meanwhile
  int64_t &tried = tried_[session.Id];
  const Delivery turn = pass.record.Count(Delivery::Waiting) > 0 ? Delivery::Waiting : Delivery::Tried;
  const auto sendTo = [&](int64_t from, int64_t to) {
    std::string_view lines = people;
    for (int64_t number = 0; number < to && !pass.isStopped && !thread_.get_stop_token().stop_requested(); ++number) {
      const std::string_view line = NextLine(lines);
      if (number < from || pass.record.Get(number) != turn) continue;
      tried = number + 1;
      if (const auto now = TTicks::now(); now >= nextLook) {
        store_.TakeUnsubscriptions();
        nextLook = now + betweenLooks;
        pass.isHeld = !MayGoOn(session.Id);
      }
      if (pass.isHeld) return;
      if (leftOut.Has(line) || IsLeftOut(session, line) || HasSaidNo(session, line)) {
        pass.record.Set(number, Delivery::LeftOut);
        continue;
      }
      if (const auto full = pass.limited.find(EmailDomain(line.substr(0, line.find('\t'))));
          full != pass.limited.end() && full->second.inRow >= mostFailures) { // others needn't wait for its people
        full->second.skipped.push_back(number);
        continue;
      }
      Send(pass, number, line);
      if (pass.isPutOff) return;
      if ((pass.delivered + pass.bounced) % countedEach == 0) count();
    }
  };
  try {
    const int64_t first = tried;
    sendTo(first, session.Recipients);
    if (!pass.isHeld && !pass.isPutOff) sendTo(0, first);
    if (pass.isStopped) return Outcome::Done;
    if (!pass.isPutOff) tried = PutBehind(pass);
    if (!pass.isPutOff && !thread_.get_stop_token().stop_requested()) { // else they get another try
      ForgetServersFault(pass);
      TakeRefusals(pass);
    }
  } catch (...) {
    count();
    throw;
  }
  count();
  // Before the files go, and others may be put off for a day; what is known already changes nothing.
  if (pass.record.Count(Delivery::InDoubt) + pass.record.Count(Delivery::LeftOut) > 0)
    store_.AddMissed(session.Id, MissedPeople(pass.record, recipients.Pieces().front(), session.Recipients));
  const int64_t left = pass.record.Count(Delivery::Waiting) + pass.record.Count(Delivery::Tried);
  if (left > 0) TellProblem(pass, people);
  return left > 0 ? Outcome::Later : Outcome::Done;
}

/// The answer that holds up most people: whoever sends can do something about it.
void TDeliverer::TellProblem(TPass &pass, std::string_view lines) {
  struct TProblem {
    std::string reply;
    int64_t people = 0;
  };
  std::map<std::string, TProblem> problems; // by what they say
  std::map<std::string, TProblem *> ofDomains;
  for (const auto &[domain, answer] : pass.answers) {
    TProblem &problem = problems[GistOf(answer.Reply)];
    problem.reply = answer.Reply;
    ofDomains[domain] = &problem;
  }
  for (int64_t number = 0; number < pass.session.Recipients && !problems.empty(); ++number) {
    const std::string_view line = NextLine(lines);
    if (!IsLeft(pass.record.Get(number))) continue;
    const auto found = ofDomains.find(EmailDomain(line.substr(0, line.find('\t'))));
    if (found != ofDomains.end()) ++found->second->people;
  }
  const auto most = std::ranges::max_element(problems, {}, [](const auto &item) { return item.second.people; });
  if (most != problems.end() && most->second.people > 0)
    store_.SetProblem(pass.session.Id, most->second.reply, most->second.people);
}

/// Who was skipped doesn't come before those of other providers again. When there are none, it may be about those who were
/// tried, and he does. Returns where the next pass begins: anywhere among them, so that no three hold up the others for good.
int64_t TDeliverer::PutBehind(TPass &pass) {
  std::vector<int64_t> all;
  for (const auto &[domain, limit] : pass.limited) {
    all.insert(all.end(), limit.skipped.begin(), limit.skipped.end());
    if (std::ranges::all_of(pass.answering, [&](const std::string &other) { return other == domain; })) continue;
    for (const int64_t number : limit.skipped) pass.record.Set(number, Delivery::Tried);
  }
  return all.empty() ? 0 : all[std::random_device()() % all.size()];
}

/// The service may notice at any time that it was put back to an earlier day.
bool TDeliverer::MayGoOn(const std::string &id) {
  const std::optional<TSessionRow> session = store_.Find(id);
  return session && (session->Stage == SessionStage::Confirmed || session->Stage == SessionStage::Sending) &&
         !session->Waits(store_.Life());
}

/// Since the session came, perhaps weeks ago. What was before is known to the program that made its list.
bool TDeliverer::IsLeftOut(const TSessionRow &session, std::string_view line) {
  const std::lock_guard lock(mutex_);
  const auto people = leftOut_.find(session.Id);
  return people != leftOut_.end() && people->second.contains(lowercaseStringToMd5(line.substr(0, line.find('\t'))));
}

bool TDeliverer::HasSaidNo(const TSessionRow &session, std::string_view line) {
  const std::string_view address = line.substr(0, line.find('\t'));
  return !session.IsTest && store_.HasSaidNo(lowercaseStringToMd5(address), address, session.Created);
}

/// Whatever a server says of all is no reason to block many: they wait until somebody has mended it.
void TDeliverer::ForgetServersFault(TPass &pass) {
  const auto isAboutAll = [](const TPass::TRefusal &refusal) { return refusal.isAboutAll; };
  if (std::ranges::count_if(pass.refusals, isAboutAll) * 10 <= pass.delivered) return;
  std::erase_if(pass.refusals, isAboutAll);
}

/// These were refused for themselves, since others weren't.
void TDeliverer::TakeRefusals(TPass &pass) {
  for (const auto &[number, address, reply, isAboutAll] : pass.refusals) {
    store_.AddBounce(pass.session.Id, address, CauseOf(reply));
    pass.record.Set(number, Delivery::Refused);
    ++pass.bounced;
  }
  pass.refusals.clear();
}

/// Whoever can't be reached now is left for another pass, unless the server takes nothing from anybody.
void TDeliverer::Send(TPass &pass, int64_t number, std::string_view line) {
  const bool isFirstTry = pass.record.Get(number) == Delivery::Waiting; // it may come days after the start
  pass.record.Announce(number);
  pass.record.Set(number, Delivery::Tried);
  pass.message->Fill(line, pass.built);
  std::vector<TDelivery> deliveries = {{std::string(line.substr(0, line.find('\t')))}};
  const TDelivery &delivery = deliveries.front();
  pass.client.AtEnd = [&] { pass.record.Set(number, Delivery::InDoubt); };
  std::string error;
  try {
    pass.client.send(deliveries, pass.built);
    if (delivery.State == DeliveryState::Later &&
        delivery.Breaks > 0) { // the server takes only so many over one connection
      pass.record.Set(number, Delivery::Tried);
      pass.client.send(deliveries, pass.built);
    }
  } catch (const EFinalRefusal &failure) { // of the login, say: some servers lock an account after a few
    error = failure.what();
    pass.failures = mostFailures - 1;
    isFinalRefusal_ = true;
  } catch (const ESpamError &failure) {
    if (delivery.State != DeliveryState::Refused) error = failure.what(); // else it concludes from several refusals
  } catch (...) {
    pass.record.Set(number, Delivery::Tried);
    throw;
  }
  if (delivery.State == DeliveryState::Delivered || delivery.State == DeliveryState::Unconfirmed) {
    if (delivery.State == DeliveryState::Delivered) pass.record.Set(number, Delivery::Sent);
    ++pass.delivered;
    pass.failures = pass.limits = 0;
    pass.limited.erase(EmailDomain(delivery.Address));
    if (const auto answer = pass.answers.find(EmailDomain(delivery.Address)); answer != pass.answers.end())
      answer->second.IsAboutAll = false;
    pass.NoteAnswer(delivery.Address);
    busy_.Note(std::time(nullptr));
    if (std::exchange(pass.hasProblem, false)) store_.SetProblem(pass.session.Id, "");
    return TakeRefusals(pass);
  }
  pass.record.Set(number, delivery.State == DeliveryState::LeftOut ? Delivery::LeftOut : Delivery::Tried);
  if (pass.isStopped || pass.isHeld || delivery.State == DeliveryState::LeftOut) return;
  const auto note = [&](const std::string &reply, bool isAboutAll) {
    TAnswer &answer = pass.answers[EmailDomain(delivery.Address)];
    if (isAboutAll || !answer.IsAboutAll) answer = {reply, isAboutAll};
  };
  if (!error.empty()) {
    note(WordsOf(error), false);
    // It says nothing of this address, nor of those before, which were refused in a row.
    pass.refusals.clear();
    if (++pass.failures == mostFailures) throw ESpamError(error);
    return;
  }
  const int64_t since = std::time(nullptr) - pass.session.Start;
  const std::string reply =
      WordsOf(delivery.Reply); // behind advice when the connection has ended on this person's turn
  const TServerAnswer answer(reply, AnswerTo::Recipient);
  const bool isAboutAll = answer.IsAboutAll() || (delivery.State == DeliveryState::Later && ReplyCode(reply) < 0);
  const bool isRefused = delivery.State == DeliveryState::Refused || (since > longestTry && !isFirstTry);
  if (isAboutAll || !isRefused) note(reply, isAboutAll);
  if (isAboutAll && since <= longestLimit) { // enough messages for today, say: that may go on for days
    ++pass.limited[EmailDomain(delivery.Address)].inRow;
    pass.isPutOff = ++pass.limits == mostLimits;
    return;
  }
  pass.failures = pass.limits = 0;
  pass.NoteAnswer(delivery.Address);
  if (isRefused) pass.refusals.push_back({number, delivery.Address, reply, isAboutAll});
}
