// Everybody once, whatever the mail server and the machine do. The server greylists after the message, takes a few messages
// for each connection, hangs up, answers late or never, and goes away for a while; the program is killed and stopped as a
// closed laptop stops it. PEOPLE=20000 AWAY=120 STOPS=180 KILLS=20 in the environment make it a long run.
#include "campaign/CampaignFiles.h"
#include "shared/Loc.h"
#include "support/MailServer.h"
#include "support/TemporaryFolder.h"
#include "workspace/sending/CampaignFolder.h"
#include <algorithm>
#include <atomic>
#include <csignal>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>
#include <thread>

using namespace std::chrono_literals;

namespace {

class TMoodyServer {
public:
  explicit TMoodyServer(unsigned seed)
      : random_(seed), server_(std::make_unique<TMailServer>()), port_(server_->Port()) {
    SetUp();
  }
  int Port() const { return port_; }
  void GoAway(std::chrono::seconds time) {
    server_.reset();
    std::this_thread::sleep_for(time);
    server_ = std::make_unique<TMailServer>(port_);
    SetUp();
  }
  int Messages() const { return messages_; }
  /// Everybody who got a message; somebody who got two stands there twice.
  const std::vector<std::string> &Reached() {
    server_.reset();
    return reached_;
  }
  std::map<std::string, int> Moods; // how often it had each

private:
  void SetUp() {
    server_->IdleSeconds = 5;
    server_->OnRecipient = [this](const std::string &) { return Chance(300) ? Mood("hangs up", "-") : ""; };
    server_->OnData = [this](const TMailServer::TMail &) {
      return ++attempts_ % 97 == 0 ? Mood("throttles", "421 4.7.0 too many messages, slow down") : "";
    };
    server_->OnMessage = [this](const TMailServer::TMail &mail) {
      ++messages_;
      const std::string answer = AnswerTo(mail);
      if (answer.empty() || answer == "+") reached_.push_back(mail.Recipients.front());
      return answer;
    };
  }
  std::string AnswerTo(const TMailServer::TMail &mail) {
    const bool isNew = known_.insert(mail.Recipients.front()).second;
    if (isNew) return Mood("greylists", "451 4.7.1 greylisted, come back later");
    if (Chance(400)) return Mood("closes", "421 closing");
    if (Chance(100)) {
      Mood("is late", "");
      std::this_thread::sleep_for(std::chrono::milliseconds(random_() % 500));
    }
    return Chance(700) ? Mood("loses its answer", "+") : "";
  }
  bool Chance(unsigned sides) { return random_() % sides == 0; }
  std::string Mood(const char *name, const char *answer) { return ++Moods[name], answer; }

  std::mt19937 random_;
  std::unique_ptr<TMailServer> server_;
  const int port_;
  std::atomic<int> messages_ = 0; // that came whole
  int attempts_ = 0;
  std::set<std::string> known_;
  std::vector<std::string> reached_;
};

} // namespace

TEST(MoodyServer, EverybodyHasTheMessageOnceOrIsNamed) {
  SetLanguage("us");
  ASSERT_TRUE(LoadLanguage());
  const int people = FromEnvironment("PEOPLE", 600), kills = FromEnvironment("KILLS", 3);
  const std::chrono::seconds away(FromEnvironment("AWAY", 2)), stop(FromEnvironment("STOPS", 6));
  setenv("LATER_PAUSE", "1", 1);
  const TTemporaryFolder disk;
  const std::string folder = disk / "Spring/", output = disk / "output";
  const int seed = FromEnvironment("SEED", 60);
  SCOPED_TRACE("SEED=" + std::to_string(seed));
  TMoodyServer server(static_cast<unsigned>(seed));
  MakeCampaign(folder, people, server.Port());
  std::mt19937 random(static_cast<unsigned>(seed));

  enum Disturbance { Absence, Sleep, Kill };
  const auto disturb = [&](Disturbance kind, TChildProcess &program) {
    if (kind == Kill) return program.Kill();
    if (kind == Absence) return server.GoAway(away);
    kill(program.Pid(), SIGSTOP);
    std::this_thread::sleep_for(stop);
    kill(program.Pid(), SIGCONT);
  };
  std::vector<Disturbance> disturbances(static_cast<size_t>(kills), Kill);
  disturbances.insert(disturbances.end(), {Absence, Sleep});
  std::shuffle(disturbances.begin(), disturbances.end(), random);
  // Most people need two tries.
  const int between = 2 * people / static_cast<int>(disturbances.size() + 1);
  std::string told;
  int runs = 0;
  for (int next = between; told.find("Ended: OK") == told.npos && runs < kills + 30; ++runs) {
    TChildProcess program(SendCommand(folder), output);
    for (; program.Running(); std::this_thread::sleep_for(1ms)) {
      if (disturbances.empty() || server.Messages() < next) continue;
      disturb(disturbances.back(), program);
      disturbances.pop_back();
      next = server.Messages() + between;
    }
    told = ReadFile(output);
  }
  EXPECT_TRUE(disturbances.empty());
  TCampaignDocument campaign;
  campaign.Load(folder);
  const std::string history = campaign.History.ToText();
  const std::vector<std::string> &all = server.Reached();
  const std::set<std::string> reached(all.begin(), all.end());
  EXPECT_EQ(all.size(), reached.size()) << "somebody got it twice";
  int leftOut = 0;
  for (int i = 0; i < people; ++i) {
    const std::string address = AddressOf(i);
    if (reached.contains(address)) continue;
    ++leftOut;
    EXPECT_NE(history.find("\t" + address), history.npos) << address << " was left out, and nobody is told";
  }
  EXPECT_EQ(campaign.SentCount(), people) << told;
  std::printf("SEED=%d: %d people, %d kills, %d runs, %zu reached, %d left out and named\n", seed, people, kills, runs,
              reached.size(), leftOut);
  for (const auto &[mood, times] : server.Moods) std::printf("  %s: %d\n", mood.c_str(), times);
}
