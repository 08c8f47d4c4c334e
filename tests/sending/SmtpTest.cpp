#include "message/MsgBuilder.h"
#include "sending/SPAM.h"
#include "shared/Files.h"
#include "support/ScriptedServer.h"
#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

namespace {

using TConnection = TScriptedServer::TConnection;

/// A mail server that knows everybody but "nobody@..." and keeps what it was told.
struct TMailServer {
  std::string greeting = "220 mail.x.fr\r\n", extensions = "250-mail.x.fr\r\n250 AUTH LOGIN\r\n";
  std::vector<std::string> dataReplies = {"250 taken\r\n"}; // of the messages in turn; the last one stays; empty: hangs up
  std::string closeAt;                                      // hangs up instead of answering this command
  int closes = 0;                                           // so many times
  std::vector<std::string> lines, messages;
  std::mutex mutex;
  TScriptedServer server{[this](TConnection &connection, int) { Play(connection); }};

  std::string Answer(const std::string &line) {
    if (line.starts_with("EHLO")) return extensions;
    if (line.starts_with("RCPT TO:<nobody")) return "550-No\r\n550 such user\r\n";
    if (line.starts_with("DATA")) return "354 go\r\n";
    if (line.starts_with("AUTH")) return "334 VXNlcm5hbWU6\r\n";
    if (line == "bWU=\r\n") return "334 UGFzc3dvcmQ6\r\n"; // "me"
    if (line == "c2VjcmV0\r\n") return "235 welcome\r\n";  // "secret"
    if (line == "d3Jvbmc=\r\n") return "535 no\r\n";       // "wrong"
    return "250 ok\r\n";
  }

  void Play(TConnection &connection) {
    connection.Write(greeting);
    for (std::string line = connection.ReadLine(); !line.empty(); line = connection.ReadLine()) {
      {
        const std::lock_guard lock(mutex);
        lines.push_back(line);
      }
      if (line.starts_with("QUIT")) return;
      if (!closeAt.empty() && line.starts_with(closeAt) && closes-- > 0) return;
      connection.Write(Answer(line));
      if (line.starts_with("DATA") && !TakeMessage(connection)) return;
    }
  }

  bool TakeMessage(TConnection &connection) {
    std::string message;
    for (std::string line = connection.ReadLine(); line != ".\r\n"; line = connection.ReadLine()) {
      if (line.empty()) return false;
      message += line;
    }
    const std::lock_guard lock(mutex);
    messages.push_back(message);
    const std::string reply = dataReplies.front();
    if (dataReplies.size() > 1) dataReplies.erase(dataReplies.begin());
    if (!reply.empty()) connection.Write(reply);
    return !reply.empty();
  }

  TSmtpSetup Setup(const std::string &password = {}) const {
    return {.Server = "localhost", .Sender = "shop@x.fr", .Authentification = !password.empty(), .UserName = "me", .Password = password, .Timeout = 5, .Port = server.Port()};
  }
};

struct TMessage {
  TMsgBuilder builder;
  TBuiltMessage built;
  explicit TMessage(bool eightBit = false) : builder([&] {
    TMessageSnapshot campaign;
    campaign.HeaderLines = {{"Subject", "Hello"}};
    campaign.Text = "Hello\r\n.\r\n..\r\n.x";
    campaign.EightBitBodies = eightBit;
    return campaign;
  }()) {
    builder.Substitute(nullptr, built);
  }
};

std::vector<int> States(const std::vector<TDelivery> &deliveries) {
  std::vector<int> states;
  for (const auto &delivery : deliveries) states.push_back(static_cast<int>(delivery.State));
  return states;
}

} // namespace

TEST(Smtp, OneRefusedAmongAccepted) {
  TMailServer server;
  TMessage message;
  TSPAM client(server.Setup());
  std::vector<TDelivery> deliveries = {{"a@x.fr"}, {"nobody@x.fr"}, {"evil>\r\nRCPT TO:<b@x.fr"}, {"c@x.fr"}};
  client.send(deliveries, message.built);
  EXPECT_EQ(States(deliveries), (std::vector<int>{1, -1, -1, 1}));
  EXPECT_EQ(deliveries[1].Reply, "550 such user");
  client.send(deliveries = {{"nobody@x.fr"}}, message.built);
  EXPECT_EQ(States(deliveries), (std::vector<int>{-1}));
  client.CloseSession();
  ASSERT_EQ(server.messages.size(), 1u);
  EXPECT_THAT(server.messages[0], testing::StartsWith("Subject: Hello\r\n"));
  EXPECT_EQ(server.server.Connections(), 1);
}

TEST(Smtp, ALoneDotEndsNothing) {
  TMailServer server;
  TMessage message(true);
  TSPAM client(server.Setup());
  std::vector<TDelivery> deliveries = {{"a@x.fr"}};
  client.send(deliveries, message.built);
  ASSERT_EQ(server.messages.size(), 1u);
  EXPECT_THAT(server.messages[0], HasSubstr("\r\nHello\r\n..\r\n...\r\n..x\r\n"));
}

TEST(Smtp, RefusedThreeTimesIsAFailure) {
  TMailServer server;
  server.dataReplies = {"451 later\r\n"};
  TMessage message;
  TSPAM client(server.Setup());
  std::vector<TDelivery> deliveries = {{"a@x.fr"}};
  EXPECT_THROW(client.send(deliveries, message.built), ESpamError);
  EXPECT_EQ(States(deliveries), (std::vector<int>{-1}));
  EXPECT_EQ(server.server.Connections(), 3);
}

TEST(Smtp, AHangUpAtEachStep) {
  struct {
    const char *step;
    int connections;
  } const cases[] = {{"HELO", 2}, {"MAIL", 2}, {"RCPT", 2}, {"DATA", 2}};
  for (const auto &[step, connections] : cases) {
    TMailServer server;
    server.closeAt = step;
    server.closes = 1;
    TMessage message;
    TSPAM client(server.Setup());
    std::vector<TDelivery> deliveries = {{"a@x.fr"}};
    client.send(deliveries, message.built);
    EXPECT_EQ(States(deliveries), (std::vector<int>{1})) << step;
    EXPECT_EQ(server.server.Connections(), connections) << step;
    EXPECT_EQ(server.messages.size(), 1u) << step;
  }
}

TEST(Smtp, ALostAnswerIsNeverFollowedByAnotherTry) {
  TMailServer server;
  server.dataReplies = {""};
  TMessage message;
  TSPAM client(server.Setup());
  std::vector<TDelivery> deliveries = {{"a@x.fr"}, {"nobody@x.fr"}};
  client.send(deliveries, message.built);
  EXPECT_EQ(States(deliveries), (std::vector<int>{3, -1}));
  client.CloseSession();
  EXPECT_EQ(server.messages.size(), 1u);
}

TEST(Smtp, PasswordsAreCheckedAndNeverLogged) {
  TMailServer server;
  TMessage message;
  const std::string log = std::string(std::getenv("TMPDIR")) + "/TestSession.log";
  {
    TSPAM client(server.Setup("secret"), log);
    std::vector<TDelivery> deliveries = {{"a@x.fr"}};
    client.send(deliveries, message.built);
    EXPECT_EQ(States(deliveries), (std::vector<int>{1}));
  }
  const std::string protocol = ReadFile(log);
  EXPECT_THAT(protocol, HasSubstr("RCPT TO:<a@x.fr>"));
  EXPECT_THAT(protocol, Not(HasSubstr("c2VjcmV0")));
  EXPECT_THAT(protocol, Not(HasSubstr("secret")));
  TSPAM client(server.Setup("wrong"));
  EXPECT_THROW(client.OpenSession(), ESpamError);
}

TEST(Smtp, ASilentServerAndAStopEndTheWait) {
  TScriptedServer silent([](TConnection &connection, int) { connection.ReadLine(); });
  TMessage message;
  TSPAM client({.Server = "127.0.0.1", .Timeout = 1, .Port = silent.Port()});
  client.MaxTry = 1;
  std::vector<TDelivery> deliveries = {{"a@x.fr"}};
  EXPECT_THROW(client.send(deliveries, message.built), ESpamError);
  TSPAM stopped({.Server = "127.0.0.1", .Timeout = 60, .Port = silent.Port()});
  std::thread stopper([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    stopped.Interrupt();
  });
  EXPECT_THROW(stopped.send(deliveries, message.built), EAbort);
  EXPECT_EQ(States(deliveries), (std::vector<int>{0})); // it may be sent later
  stopper.join();
}
