/*
 * Runs the mail client TSPAM against scripted servers on this machine and checks what it leaves in
 * each delivery, how many connections it opened and which messages arrived. Most tests prepare the
 * replies of a TMailServer, build a TMessage, send it through a TClient made from the server's
 * Setup and then read what the server kept. Tests that need a stranger dialogue give
 * TScriptedServer a script of their own. The replies must be set before the client sends, since
 * the server picks them while it is talking. States are compared as numbers: 1 is delivered, -2
 * refused, 3 handed over without a usable answer.
 */
#include "base/Files.h"
#include "message/MsgBuilder.h"
#include "sending/smtp/SPAM.h"
#include "shared/Loc.h"
#include "support/ScriptedServer.h"
#include <deque>
#include <gmock/gmock.h>
#include <map>
#include <set>

using testing::HasSubstr;
using testing::Not;

namespace {

using TConnection = TScriptedServer::TConnection;

/// A mail server that knows everybody but "nobody@..." and keeps what it was told.
struct TMailServer {
  // The answer to EHLO. A hyphen after the code announces another line, a space marks the last
  // one.
  std::string extensions = "250-mail.x.fr\r\n250 AUTH LOGIN\r\n";
  /// What it answers out of the ordinary: to "220" (its greeting), to commands, to "." (the end of a message). The
  /// replies to one command come in turn, then the usual ones. An empty one: it hangs up.
  std::map<std::string, std::deque<std::string>> replies;
  /// Sees each line, "." for the end of a message; its answer comes in the place of the usual one unless it is empty.
  std::function<std::string(const std::string &line)> onLine;
  // Sends each byte of a reply in a write of its own.
  bool inBytes = false;
  // Commands and login lines go to lines, the text of messages only to messages.
  std::vector<std::string> lines, messages;
  // Set by Answer for each reply. It keeps Play from reading a message after a DATA that was
  // refused.
  bool takesMessage = false;
  std::mutex mutex;
  // Must stay the last member: those its script uses are then built before it and destroyed after
  // it.
  TScriptedServer server{[this](TConnection &connection, int) { Play(connection); }};

  std::string Usual(const std::string &line) {
    if (line == "220") return "220 mail.x.fr\r\n";
    if (line.starts_with("EHLO")) return extensions;
    if (line.starts_with("RCPT TO:<nobody")) return "550-No\r\n550 such user\r\n";
    if (line.starts_with("DATA")) return "354 go\r\n";
    if (line.starts_with("AUTH")) return "334 VXNlcm5hbWU6\r\n";
    if (line == "bWU=\r\n") return "334 UGFzc3dvcmQ6\r\n"; // "me"
    if (line == "c2VjcmV0\r\n") return "235 welcome\r\n";  // "secret"
    if (line == "d3Jvbmc=\r\n") return "535 no\r\n";       // "wrong"
    return "250 ok\r\n";
  }

  // Chooses the reply in three steps, each overruling the one before: the usual one, that of
  // onLine, the next one in replies. False means that the reply was empty and the connection is to
  // end.
  bool Answer(TConnection &connection, const std::string &line) {
    std::string reply = Usual(line);
    if (const std::string own = onLine ? onLine(line) : ""; !own.empty()) reply = own;
    for (auto &[command, own] : replies) {
      // A key is the beginning of a line, so "RCPT" fits each recipient and "RCPT TO:<grey" just
      // one. If several keys fit, each of them gives up a reply and the last in the order of the
      // map is sent. A queue that has run out leaves the usual reply in place.
      if (!line.starts_with(command) || own.empty()) continue;
      reply = own.front();
      own.pop_front();
    }
    takesMessage = reply.starts_with("354");
    if (!inBytes) connection.Write(reply);
    else
      for (char c : reply) connection.Write(std::string(1, c));
    return !reply.empty();
  }

  void Play(TConnection &connection) {
    // The greeting goes through Answer like a reply to a command "220", so that tests can replace
    // it in the same way.
    if (!Answer(connection, "220")) return;
    for (std::string line = connection.ReadLine(); !line.empty(); line = connection.ReadLine()) {
      {
        const std::lock_guard lock(mutex);
        // Kept before it is answered, so a command that makes the server hang up is in the list
        // too.
        lines.push_back(line);
      }
      if (line.starts_with("QUIT") || !Answer(connection, line)) return;
      if (line.starts_with("DATA") && takesMessage && !TakeMessage(connection)) return;
    }
  }

  bool TakeMessage(TConnection &connection) {
    std::string message;
    for (std::string line = connection.ReadLine(); line != ".\r\n"; line = connection.ReadLine()) {
      // The client broke off; what came so far is dropped and doesn't count as a message.
      if (line.empty()) return false;
      message += line;
    }
    const std::lock_guard lock(mutex);
    // Kept before the answer goes out: a message counts even if its answer is a refusal or gets
    // lost, which is how the tests notice a second sending. The lock is still held in Answer, so
    // an onLine that locked the mutex would wait for itself.
    messages.push_back(message);
    return Answer(connection, ".");
  }

  // Without a password the client is told not to log in.
  TSmtpSetup Setup(const std::string &password = {}) const {
    return {.Server = "localhost",
            .Sender = "shop@x.fr",
            .Authentification = !password.empty(),
            .UserName = "me",
            .Password = password,
            .Timeout = 2,
            .Port = server.Port()};
  }
};

/// Wastes no time on loopback.
struct TClient : TSPAM {
  explicit TClient(const TSmtpSetup &setup, std::string log = {}) : TSPAM(setup, std::move(log)) {
    RetryPause = std::chrono::milliseconds(0);
    QuietTime = std::chrono::milliseconds(30);
  }
};

struct TMessage {
  TMsgBuilder builder;
  TBuiltMessage built;
  // The lambda makes the campaign in the initialiser, because the builder needs it complete.
  // Substitute has to wait for the body of the constructor, when built exists as well.
  explicit TMessage(bool eightBit = false)
      : builder([&] {
          TMessageSnapshot campaign;
          campaign.HeaderLines = {{"Subject", "Hello"}};
          // Three of the lines start with a dot, the case SMTP treats specially: a line with
          // nothing but a dot would end the message.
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
  TClient client(server.Setup());
  std::vector<TDelivery> deliveries = {{"a@x.fr"}, {"nobody@x.fr"}, {"evil>\r\nRCPT TO:<b@x.fr"}, {"c@x.fr"}};
  client.send(deliveries, message.built);
  EXPECT_EQ(States(deliveries), (std::vector<int>{1, -2, -2, 1}));
  // The two lines of the server's reply come as one, with the code only at the front.
  EXPECT_EQ(deliveries[1].Reply, "550 No such user");
  // The assignment refills the same vector and passes it on, so the states can be read from it
  // afterwards.
  client.send(deliveries = {{"nobody@x.fr"}}, message.built);
  EXPECT_EQ(States(deliveries), (std::vector<int>{-2}));
  client.CloseSession();
  // One message for both calls: with nobody accepted, the second call sent no text.
  ASSERT_EQ(server.messages.size(), 1u);
  EXPECT_THAT(server.messages[0], testing::StartsWith("Subject: Hello\r\n"));
  EXPECT_EQ(server.server.Connections(), 1);
}

TEST(Smtp, ALoneDotEndsNothing) {
  TMailServer server;
  TMessage message(true);
  TClient client(server.Setup());
  std::vector<TDelivery> deliveries = {{"a@x.fr"}};
  client.send(deliveries, message.built);
  ASSERT_EQ(server.messages.size(), 1u);
  // Each leading dot is doubled on the way: "." becomes "..", ".." becomes "..." and ".x" becomes
  // "..x". The server here keeps the lines as they came, without taking the dots off again.
  EXPECT_THAT(server.messages[0], HasSubstr("\r\nHello\r\n..\r\n...\r\n..x\r\n"));
}

TEST(Smtp, ARefusedMessageIsTheResultOfItsRecipient) {
  TMailServer server;
  server.replies["."] = {"451 later\r\n", "554 no\r\n"};
  // Five messages use up both queues. The first two get 354 and then 451 and 554 at their end, the
  // third and fourth are turned away at DATA with 550 and 451, and the fifth meets the usual
  // replies. Codes from 400 give 4, codes from 500 give -2, and none of this costs the connection.
  server.replies["DATA"] = {"354 go\r\n", "354 go\r\n", "550 not for her\r\n", "451 disk\r\n"};
  TMessage message;
  TClient client(server.Setup());
  std::vector<int> states;
  std::vector<std::string> replies;
  for (int i = 0; i < 5; ++i) {
    std::vector<TDelivery> deliveries = {{"a@x.fr"}};
    client.send(deliveries, message.built);
    states.push_back(States(deliveries)[0]);
    replies.push_back(deliveries[0].Reply);
  }
  EXPECT_EQ(states, (std::vector<int>{4, -2, -2, 4, 1}));
  EXPECT_THAT(replies, testing::ElementsAre("451 later", "554 no", "550 not for her", "451 disk", ""));
  EXPECT_EQ(server.server.Connections(), 1);
}

TEST(Smtp, SeveralPeopleRefusedInARowEndTheSession) {
  TMailServer server;
  // More refusals than there are recipients, so that no message gets through by the queue running
  // out.
  for (int i = 0; i < 20; ++i) server.replies["."].push_back("554 no more today\r\n");
  TMessage message;
  TClient client(server.Setup());
  std::vector<TDelivery> deliveries;
  for (int i = 0; i < 8; ++i) deliveries.push_back({std::to_string(i) + "@x.fr"});
  try {
    client.send(deliveries, message.built);
    ADD_FAILURE();
  } catch (const ESpamError &error) {
    EXPECT_THAT(error.what(), HasSubstr("554 no more today"));
  }
  // The states are filled in although send throws: five were refused, and the last three keep -1
  // because the session ended before their turn.
  EXPECT_EQ(States(deliveries), (std::vector<int>{-2, -2, -2, -2, -2, -1, -1, -1}));
}

TEST(Smtp, OneOfManyWhoMakesTheServerRefuseCostsTheOthersNothing) {
  TMailServer server;
  std::set<std::string> reached;
  std::vector<std::string> now;
  // now holds the recipients of the message under way. At its end the whole message is refused if
  // 37 is among them; otherwise each of them is noted, and a second arrival of the same address
  // fails the test. An empty string leaves the usual reply. It is written as std::string() because
  // all returns of a lambda must have the same type.
  server.onLine = [&](const std::string &line) {
    if (line.starts_with("MAIL")) now.clear();
    if (line.starts_with("RCPT")) now.push_back(line.substr(9, line.find('>') - 9));
    if (line != ".") return std::string();
    if (std::find(now.begin(), now.end(), "37@x.fr") != now.end()) return std::string("552 mailbox full\r\n");
    for (const std::string &address : now) EXPECT_TRUE(reached.insert(address).second) << address;
    return std::string();
  };
  TMessage message;
  TClient client(server.Setup());
  std::vector<TDelivery> deliveries;
  for (int i = 0; i < 100; ++i) deliveries.push_back({std::to_string(i) + "@x.fr"});
  client.send(deliveries, message.built);
  // All of the 100 but number 37, whom the client has to find by sending to smaller groups.
  EXPECT_EQ(reached.size(), 99U);
  EXPECT_EQ(deliveries[37].State, DeliveryState::Refused);
}

struct TLimit {
  int recipients, messages; // of a message, of a connection; 0: none
  const char *reply;
};

class SmtpLimits : public testing::TestWithParam<std::tuple<TLimit, bool>> {};

TEST_P(SmtpLimits, EverybodyIsReachedAllTheSame) {
  const auto &[limit, ahead] = GetParam();
  std::map<std::string, int> reached;
  // limit and ahead are copied into the script under the same names. The counters inside belong to
  // one connection, so a new connection starts with a clean limit; reached is shared by all of
  // them.
  TScriptedServer server([&, limit = limit, ahead = ahead](TConnection &connection, int) {
    connection.Write("220 x\r\n");
    int messages = 0;
    std::vector<std::string> now;
    for (std::string line = connection.ReadLine(); !line.empty(); line = connection.ReadLine()) {
      // Worked out anew for each line: either this message has its full number of accepted
      // recipients, or this connection has taken its full number of messages. It matters only at
      // RCPT.
      const bool isFull = (limit.recipients && static_cast<int>(now.size()) == limit.recipients) ||
                          (limit.messages && messages == limit.messages);
      // PIPELINING allows the client to send commands without waiting for each reply. DATA may
      // then arrive although no recipient was accepted, which is what the 503 below answers.
      if (line.starts_with("EHLO")) connection.Write(ahead ? "250-x\r\n250 PIPELINING\r\n" : "250 x\r\n");
      else if (line.starts_with("MAIL") || line.starts_with("RSET")) now.clear(), connection.Write("250 ok\r\n");
      else if (line.starts_with("RCPT TO:<nobody")) connection.Write("550 5.1.1 no such user\r\n");
      else if (line.starts_with("RCPT") && isFull) connection.Write(std::string(limit.reply) + "\r\n");
      else if (line.starts_with("RCPT")) now.push_back(line), connection.Write("250 ok\r\n");
      else if (line.starts_with("DATA") && now.empty()) connection.Write("503 nobody\r\n");
      else if (line.starts_with("DATA")) {
        connection.Write("354 go\r\n");
        while (line != ".\r\n" && !line.empty()) line = connection.ReadLine();
        if (line.empty()) return;
        // Recipients count as reached only when the whole message has arrived, not when they were
        // accepted.
        for (const std::string &address : now) ++reached[address];
        now.clear();
        ++messages;
        connection.Write("250 ok\r\n");
      } else return;
    }
  });
  TMessage message;
  TClient client({.Server = "127.0.0.1", .Sender = "a@x.fr", .Timeout = 5, .Port = server.Port()});
  int refused = 0;
  // A limit on recipients needs many in one call, 100 against 30. A limit on messages needs many
  // calls with one person each, 400 against 100 a connection.
  const int group = limit.recipients ? 100 : 1;
  for (int i = 0; i < 400; i += group) {
    std::vector<TDelivery> deliveries;
    for (int j = i; j < i + group; ++j)
      deliveries.push_back({(j % 20 == 7 ? "nobody" : "a") + std::to_string(j) + "@x.fr"});
    client.send(deliveries, message.built);
    for (const TDelivery &delivery : deliveries) refused += delivery.State == DeliveryState::Refused;
  }
  // The unknown ones are 7, 27, 47 and so on up to 387, which makes 20 of 400. More would mean
  // that the server's limit, which some cases also answer with 550 or 552, was taken for a refusal
  // of the person.
  EXPECT_EQ(refused, 20);
  EXPECT_EQ(reached.size(), 380U);
  for (const auto &[address, times] : reached) EXPECT_EQ(times, 1) << address;
  // 380 messages at 100 a connection need at least four connections; the bound leaves room for
  // some more, but not for one a message.
  EXPECT_LT(server.Connections(), 12);
}

// Five limits, each with and without PIPELINING, make ten tests.
INSTANTIATE_TEST_SUITE_P(
    Smtp, SmtpLimits,
    testing::Combine(testing::Values(TLimit{30, 0, "552 too many recipients"}, TLimit{30, 0, "550 enough"},
                                     TLimit{30, 0, "452 4.5.3 too many"}, TLimit{0, 100, "452 try later"},
                                     TLimit{0, 100, "550 enough"}),
                     testing::Bool()));

TEST(Smtp, OneTryAfterAFaultAtEachStep) {
  // The empty reply hangs up, 421 closes politely, and the last two are no replies at all: one has
  // no code, the other just one digit.
  for (const std::string reply : {"", "421 closing\r\n", "what?\r\n", "2\r\n"})
    for (const char *step : {"220", "EHLO", "MAIL", "RCPT", "DATA"}) {
      if (std::string(step) == "EHLO" && !reply.empty()) continue; // HELO follows
      TMailServer server;
      // The queue holds a single reply, so the fault happens once and the second connection meets
      // a normal server.
      server.replies[step] = {reply};
      TMessage message;
      TClient client(server.Setup());
      std::vector<TDelivery> deliveries = {{"a@x.fr"}, {"b@x.fr"}};
      client.send(deliveries, message.built);
      EXPECT_EQ(States(deliveries), (std::vector<int>{1, 1})) << step << reply;
      // Exactly one connection more, and below exactly one message: the try that failed left
      // nothing behind that the second one repeats.
      EXPECT_EQ(server.server.Connections(), 2) << step << reply;
      EXPECT_EQ(server.messages.size(), 1u) << step << reply;
    }
}

TEST(Smtp, OnlyAClearRefusalOfAMessageIsFollowedByAnotherTry) {
  // state is what the accepted recipient must get, messages is how many the server must have kept
  // after the first call. Only 421 makes it 2, as there the server says that it won't take the
  // message. Where the answer can't be understood the message may have been taken, so it isn't
  // sent again and the state is 3.
  struct {
    const char *reply;
    int state;
    size_t messages;
  } const cases[] = {{"", 3, 1},
                     {"what?\r\n", 3, 1},
                     {"25\r\n", 3, 1},
                     {"354 go\r\n", 3, 1},
                     {"\r\n", 3, 1},
                     {"250", 3, 1},
                     {"250-a\r\n250 b\r\n", 1, 1},
                     {"250\r\n", 1, 1},
                     {"421 bye\r\n", 1, 2},
                     {"554-no\r\n554 no\r\n", -2, 1}};
  for (const auto &[reply, state, messages] : cases) {
    TMailServer server;
    server.replies["."] = {reply};
    TMessage message;
    TClient client(server.Setup());
    // The reply "250" without a line end is never complete, and the server stays connected; this
    // limit ends the wait.
    client.AnswerTimeOut = std::chrono::seconds(1);
    std::vector<TDelivery> deliveries = {{"a@x.fr"}, {"nobody@x.fr"}};
    client.send(deliveries, message.built);
    EXPECT_EQ(States(deliveries), (std::vector<int>{state, -2})) << reply;
    // The session may be out of step: the next message gets another one.
    client.send(deliveries = {{"b@x.fr"}}, message.built);
    EXPECT_EQ(States(deliveries), (std::vector<int>{1})) << reply;
    // The second call adds one message: after "421 bye" that makes 3, in the other cases 2.
    EXPECT_EQ(server.messages.size(), messages + 1) << reply;
  }
}

TEST(Smtp, RepliesNobodyAskedForMisleadNobody) {
  TMailServer server;
  server.replies["RCPT"] = {"250 ok\r\n250 ok\r\n"}; // the second one would count for the next address
  // Here the 250 comes before the message has been sent. Taken for the answer to its end, it would
  // report a message as delivered that the server never got whole.
  server.replies["DATA"] = {"354 go\r\n250 taken\r\n"};
  TMessage message;
  TClient client(server.Setup());
  std::vector<TDelivery> deliveries = {{"a@x.fr"}, {"nobody@x.fr"}, {"c@x.fr"}};
  client.send(deliveries, message.built);
  EXPECT_EQ(States(deliveries), (std::vector<int>{1, -2, 1}));
  // One connection is given up for the double reply to RCPT, one for the early 250 after DATA, and
  // the third goes through.
  EXPECT_EQ(server.server.Connections(), 3);
  EXPECT_EQ(server.messages.size(), 1u);
}

TEST(Smtp, ServersThatTalkInTheirOwnWay) {
  TMessage message;
  {
    TMailServer server;
    server.inBytes = true;
    // A greeting of three lines: a very long one, one with nothing after the hyphen, and a last
    // one that is just the code. The login that follows comes in single bytes as well.
    server.replies["220"] = {"220-" + std::string(2000, 'x') + "\r\n220-\r\n220\r\n"};
    TClient client(server.Setup("secret"));
    std::vector<TDelivery> deliveries = {{"a@x.fr"}};
    client.send(deliveries, message.built);
    EXPECT_EQ(States(deliveries), (std::vector<int>{1}));
  }
  // One that hangs up after each message.
  int messages = 0;
  TScriptedServer server([&](TConnection &connection, int) {
    connection.Write("220 x\r\n");
    // Only the commands named here are answered. The lines of the message pass through the same
    // loop in silence until the lone dot ends it.
    for (std::string line = connection.ReadLine(); line != ".\r\n"; line = connection.ReadLine()) {
      if (line.empty()) return;
      if (line.starts_with("DATA")) connection.Write("354 go\r\n");
      else if (line.starts_with("EHLO") || line.starts_with("MAIL") || line.starts_with("RCPT"))
        connection.Write("250 ok\r\n");
    }
    ++messages;
    // Both replies go out in one write. The first belongs to the message, which is delivered; the
    // 421 must not turn that into a failure, but the next message needs a new connection.
    connection.Write("250 ok\r\n421 one a connection\r\n");
  });
  TClient client({.Server = "127.0.0.1", .Sender = "a@x.fr", .Timeout = 2, .Port = server.Port()});
  for (int i = 0; i < 5; ++i) {
    std::vector<TDelivery> deliveries = {{"a@x.fr"}};
    client.send(deliveries, message.built);
    EXPECT_EQ(States(deliveries), (std::vector<int>{1}));
  }
  EXPECT_EQ(messages, 5);
  EXPECT_EQ(server.Connections(), 5);
}

TEST(Smtp, AFaultInTheProgressBarMailsNobodyTwice) {
  TMailServer server;
  TMessage message;
  TClient client(server.Setup());
  // The callback is the caller's code and may throw at any call. The message must still go out
  // once and be reported as delivered.
  client.OnProgress = [](int) { throw std::runtime_error("window gone"); };
  std::vector<TDelivery> deliveries = {{"a@x.fr"}};
  client.send(deliveries, message.built);
  EXPECT_EQ(States(deliveries), (std::vector<int>{1}));
  EXPECT_EQ(server.messages.size(), 1u);
}

TEST(Smtp, ARefusalInTheMiddleOfAMessageIsTold) {
  TScriptedServer server([&](TConnection &connection, int) {
    connection.Write("220 x\r\n");
    // Says yes to everything before DATA, so the test needs no dialogue of its own.
    for (std::string line = connection.ReadLine(); !line.starts_with("DATA"); line = connection.ReadLine())
      connection.Write("250 ok\r\n");
    connection.Write("354 go\r\n");
    // Reads 1000 of 500,000 lines and then refuses, while the client is still busy writing.
    for (int i = 0; i < 1000; ++i) connection.ReadLine();
    connection.Write("552 too big\r\n");
  });
  TMessageSnapshot campaign;
  // 17 bytes a line make 8.5 million, far too much to vanish into the buffers of the connection
  // before the refusal comes.
  for (int i = 0; i < 500'000; ++i) campaign.Text += "A long message.\r\n";
  TMsgBuilder builder(campaign);
  TBuiltMessage message;
  builder.Substitute(nullptr, message);
  TClient client({.Server = "127.0.0.1", .Sender = "a@x.fr", .Timeout = 5, .Port = server.Port()});
  // With a single try the reply checked below is the one to this message.
  client.MaxTry = 1;
  std::vector<int> percents;
  client.OnProgress = [&](int percent) { percents.push_back(percent); };
  std::vector<TDelivery> deliveries = {{"a@x.fr"}};
  client.send(deliveries, message);
  EXPECT_NE(deliveries[0].State, DeliveryState::Delivered);
  // The reason must reach the caller even though it came before the end of the message, where an
  // answer is normally read.
  EXPECT_THAT(deliveries[0].Reply, HasSubstr("552 too big"));
  ASSERT_FALSE(percents.empty());
  // The progress must not claim a message that was broken off as complete.
  EXPECT_LT(percents.back(), 100);
}

TEST(Smtp, EndlessAnswersEnd) {
  // Makes a script that writes the greeting, waits for one line if there was a greeting, and then
  // repeats the text until the client has closed the connection and Write fails. The pause is in
  // microseconds.
  const auto endless = [](const char *greeting, const char *text, int pause) {
    return [=](TConnection &connection, int) {
      connection.Write(greeting);
      if (*greeting) connection.ReadLine(); // EHLO
      while (connection.Write(text)) std::this_thread::sleep_for(std::chrono::microseconds(pause));
    };
  };
  TMessage message;
  // A greeting whose last line never comes, a line that grows by one byte every 0.3 seconds, and a
  // login that asks for more each time. In the second case there is always news before a second is
  // over, so a wait that starts afresh with each byte would never end.
  for (const auto &play :
       {endless("", "220-x\r\n", 0), endless("", "x", 300'000), endless("220 x\r\n", "250 ok\r\n334 aG0=\r\n", 0)}) {
    TScriptedServer server(play);
    TClient client(
        {.Server = "127.0.0.1", .Sender = "a@x.fr", .Authentification = true, .Timeout = 1, .Port = server.Port()});
    client.MaxTry = 1;
    std::vector<TDelivery> deliveries = {{"a@x.fr"}};
    EXPECT_THROW(client.send(deliveries, message.built), ESpamError);
  }
}

TEST(Smtp, NoSenderSlipsACommandIn) {
  TMailServer server;
  TMessage message;
  auto setup = server.Setup();
  // Put into MAIL FROM as it stands, this would end the command and add a recipient of its own.
  setup.Sender = "a@x.fr>\r\nRCPT TO:<b@x.fr";
  TClient client(setup);
  std::vector<TDelivery> deliveries = {{"a@x.fr"}};
  EXPECT_THROW(client.send(deliveries, message.built), ESpamError);
  // The exception alone isn't enough: no line with the smuggled address may have reached the
  // server.
  EXPECT_THAT(server.lines, Not(testing::Contains(HasSubstr("b@x.fr"))));
}

TEST(Smtp, WhoIsPutOffComesLater) {
  TMailServer server;
  // It could also mean the message, or the connection: they are asked for once more in another one, and over another.
  server.replies["RCPT TO:<grey"] =
      std::deque<std::string>(3, "450-4.2.0 Greylisted\r\n450 come back in 5 minutes\r\n");
  // Three replies each, for the first try, another message and another connection. With the queue
  // used up, the second call below meets a server that accepts the address.
  server.replies["RCPT TO:<full"] = std::deque<std::string>(3, "552 mailbox full\r\n");
  TMessage message;
  TClient client(server.Setup());
  std::vector<TDelivery> deliveries = {{"a@x.fr"}, {"grey@x.fr"}, {"full@x.fr"}};
  client.send(deliveries, message.built);
  using enum DeliveryState;
  EXPECT_EQ(States(deliveries), (std::vector<int>{int(Delivered), int(Later), int(Refused)}));
  // The lines of the reply are joined by spaces, and the code stays only at the front.
  EXPECT_EQ(deliveries[1].Reply, "450 4.2.0 Greylisted come back in 5 minutes");
  client.send(deliveries = {{"grey@x.fr"}}, message.built);
  EXPECT_EQ(States(deliveries), (std::vector<int>{1}));
  // The group and the repeated attempts needed two connections; the later call adds none.
  EXPECT_EQ(server.server.Connections(), 2);
}

TEST(Smtp, AServerThatBreaksOffInEveryMessageHasNone) {
  // It hangs up with what it didn't read, as a crashed program does, or after a short part of it.
  for (const int linesRead : {0, 3}) {
    TScriptedServer server([&](TConnection &connection, int) {
      connection.Write("220 x\r\n");
      // Accepts all commands up to DATA, so the failure always falls into the message itself.
      for (std::string line = connection.ReadLine(); !line.starts_with("DATA"); line = connection.ReadLine())
        connection.Write("250 ok\r\n");
      connection.Write("354 go\r\n");
      // With 0 the script ends while the whole text is still unread; with 3 it has taken the
      // beginning.
      for (int i = 0; i < linesRead; ++i) connection.ReadLine();
    });
    TMessage message;
    TClient client({.Server = "127.0.0.1", .Sender = "a@x.fr", .Timeout = 5, .Port = server.Port()});
    // It may be about one person, but not about five.
    std::vector<TDelivery> deliveries;
    // Starts at 1, so it makes one call fewer than MostFailedInRow allows. These put the person
    // off; the next failure in a row is held against the server and throws.
    for (int i = 1; i < client.MostFailedInRow; ++i) {
      client.send(deliveries = {{"a@x.fr"}}, message.built);
      EXPECT_EQ(deliveries[0].State, DeliveryState::Later);
    }
    EXPECT_THROW(client.send(deliveries = {{"a@x.fr"}}, message.built), ESpamError);
  }
}

TEST(Smtp, ThreeLostAnswersInARowEndTheSession) {
  TMailServer server;
  // Two lost answers, a good one that starts the count again, then three lost ones in a row.
  server.replies["."] = {"", "", "250 ok\r\n", "", "", ""};
  TMessage message;
  TClient client(server.Setup());
  std::vector<int> states;
  std::vector<TDelivery> deliveries;
  for (int i = 0; i < 5; ++i) {
    client.send(deliveries = {{"a@x.fr"}}, message.built);
    states.push_back(States(deliveries)[0]);
  }
  EXPECT_EQ(states, (std::vector<int>{3, 3, 1, 3, 3}));
  EXPECT_THROW(client.send(deliveries = {{"a@x.fr"}}, message.built), ESpamError);
  // The message of the call that throws has been handed over as well, so it is marked 3 and not
  // left as unsent.
  EXPECT_EQ(States(deliveries), (std::vector<int>{3}));
  // Six calls, six messages: none was sent again after a lost answer.
  EXPECT_EQ(server.messages.size(), 6u);
}

TEST(Smtp, TheServerChoosesTheLogin) {
  // PLAIN carries name and password in one line, LOGIN sends them in two, each after a prompt.
  const std::string plain = "AUTH PLAIN AG1lAHNlY3JldA==\r\n", name = "bWU=\r\n", password = "c2VjcmV0\r\n";
  // offer answers EHLO, prompts answer the AUTH line, and login is what the client must have sent,
  // in this order. Later prompts are the usual ones of TMailServer. The fifth case asks for the
  // password at once, so the name must be left out.
  struct {
    const char *offer;
    std::deque<std::string> prompts;
    std::vector<std::string> login;
  } const cases[] = {
      {"250-x\r\n250-AUTH CRAM-MD5 plain\r\n250 SIZE\r\n", {"235 in\r\n"}, {plain}},
      {"250-x\r\n250 AUTH=PLAIN LOGIN\r\n", {"334 VXNlcm5hbWU6\r\n"}, {"AUTH LOGIN\r\n", name, password}},
      {"250 AUTH LOGIN\r\n", {"334 VXNlciBOYW1lAA==\r\n"}, {"AUTH LOGIN\r\n", name, password}}, // "User Name"
      {"250 AUTH LOGIN\r\n", {"334 \r\n"}, {"AUTH LOGIN\r\n", name, password}},
      {"250 AUTH LOGIN\r\n", {"334 UGFzc3dvcmQ6\r\n"}, {"AUTH LOGIN\r\n", password}},
      {"502 what?\r\n", {}, {}}, // no EHLO, so no login either
  };
  for (const auto &each : cases) {
    TMailServer server;
    server.extensions = each.offer;
    server.replies["AUTH"] = each.prompts;
    TMessage message;
    TClient client(server.Setup("secret"));
    std::vector<TDelivery> deliveries = {{"a@x.fr"}};
    client.send(deliveries, message.built);
    EXPECT_EQ(States(deliveries), (std::vector<int>{1})) << each.offer;
    std::vector<std::string> login;
    // Picks the login out of all the lines, so that the other commands don't matter here.
    for (const auto &line : server.lines)
      if (line.starts_with("AUTH") || line == name || line == password) login.push_back(line);
    EXPECT_EQ(login, each.login) << each.offer;
  }
}

TEST(Smtp, AnUnknownLoginIsNotCalledAWrongPassword) {
  TMailServer server;
  // The only method on offer is one the client doesn't know, so it can't log in at all.
  server.extensions = "250-x\r\n250 AUTH CRAM-MD5\r\n";
  TMessage message;
  TClient client(server.Setup("secret"));
  std::vector<TDelivery> deliveries = {{"a@x.fr"}};
  try {
    client.send(deliveries, message.built);
    // Leaves the test at once, as sending without the login that was asked for is the worst
    // outcome.
    FAIL() << "sent without a login";
  } catch (const EFinalRefusal &error) {
    // The text is looked up by its key, so the test holds in each language.
    EXPECT_THAT(error.what(), HasSubstr(Loc("qsSmtpAuthUnknown")));
  }
}

TEST(Smtp, PasswordsAreCheckedAndNeverLogged) {
  TMailServer server;
  TMessage message;
  const std::string log = std::string(std::getenv("TMPDIR")) + "/TestSession.log";
  {
    // In a block of its own, so that the client is gone before the log is read.
    TClient client(server.Setup("secret"), log);
    std::vector<TDelivery> deliveries = {{"a@x.fr"}};
    client.send(deliveries, message.built);
    EXPECT_EQ(States(deliveries), (std::vector<int>{1}));
  }
  const std::string protocol = ReadFile(log);
  EXPECT_THAT(protocol, HasSubstr("RCPT TO:<a@x.fr>"));
  // The password must be missing in both forms, as it goes over the line and as it was typed. The
  // address above proves that the log isn't just empty.
  EXPECT_THAT(protocol, Not(HasSubstr("c2VjcmV0")));
  EXPECT_THAT(protocol, Not(HasSubstr("secret")));
  TClient client(server.Setup("wrong"));
  std::vector<TDelivery> deliveries = {{"a@x.fr"}};
  EXPECT_THROW(client.send(deliveries, message.built), EFinalRefusal);
  // One connection for each client: a refused password is final and isn't tried again.
  EXPECT_EQ(server.server.Connections(), 2); // the account isn't at risk by further tries
}

TEST(Smtp, ASilentServerAndAStopEndTheWait) {
  // Never greets: it waits for a line from the client, which in turn waits for the greeting.
  TScriptedServer silent([](TConnection &connection, int) { connection.ReadLine(); });
  TMessage message;
  TClient client({.Server = "127.0.0.1", .Timeout = 1, .Port = silent.Port()});
  client.MaxTry = 1;
  std::vector<TDelivery> deliveries = {{"a@x.fr"}};
  EXPECT_THROW(client.send(deliveries, message.built), ESpamError);
  // A timeout far longer than the test should take, so only the call of Interrupt can end this
  // wait.
  TClient stopped({.Server = "127.0.0.1", .Timeout = 60, .Port = silent.Port()});
  std::thread stopper([&] {
    // Time for send to get into its wait, so that the stop meets it there.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    stopped.Interrupt();
  });
  EXPECT_THROW(stopped.send(deliveries, message.built), EAbort);
  // Nothing was handed over, so the stop leaves the delivery as it was at the start.
  EXPECT_EQ(States(deliveries), (std::vector<int>{0})); // it may be sent later
  stopper.join();
}

TEST(Smtp, AStopWaitsForTheAnswerAboutAMessageButNotForLong) {
  TMailServer server;
  // The server takes the message and hangs up without an answer.
  server.replies["."] = {""};
  TMessage message;
  TClient client(server.Setup());
  client.StoppedAnswerTime = std::chrono::milliseconds(300);
  // Declared after client and so destroyed before it: the destructor asks the thread to stop and
  // waits for it, and no Interrupt can come once client is gone.
  std::jthread impatient;
  // Starts the thread from within send, which then stops the client again and again, ten times a
  // second, like a person who keeps pressing the button.
  client.AtEnd = [&] {
    impatient = std::jthread([&](const std::stop_token &end) {
      while (!end.stop_requested()) {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        client.Interrupt();
      }
    });
  };
  std::vector<TDelivery> deliveries = {{"a@x.fr"}};
  client.send(deliveries, message.built);
  // send returns normally instead of throwing EAbort: the text was already out, so the result is 3
  // and not 0, which would invite a second sending.
  EXPECT_EQ(States(deliveries), (std::vector<int>{3}));
}
