// A list goes through a server that fails in another way for each person, once. Everybody must have the message
// once, whatever the server does.
#include "message/MsgBuilder.h"
#include "sending/smtp/SPAM.h"
#include "support/ScriptedServer.h"
#include <deque>
#include <gtest/gtest.h>
#include <map>
#include <set>

namespace {

/// The number in front of an address says how the server fails at the first attempt to reach it.
class TFaultyServer {
public:
  // Faults must stay last, as it is the number of the entries before it, now 21. Person 39 gets 39
  // % 21 = 18, KnowsNobody, and person 42 gets None again.
  enum TFault {
    None,
    HangsUp,
    ClosesAtRecipient,
    SpeaksAfterAnswer,
    PutsOff,
    IsFull,
    Babbles,
    AnswersTwice,
    RefusesData,
    HangsUpAtData,
    BreaksAtOnce,
    BreaksInTheMiddle,
    RefusesInTheMiddle,
    RefusesMessage,
    ClosesAfterMessage,
    LosesAnswer,
    BabblesAfterMessage,
    HangsUpAfterAnswer,
    KnowsNobody,
    AnswersInBytes,
    AnswersEndlessly,
    Faults
  };
  std::map<std::string, int> taken; // by address
  TScriptedServer server{[this](TScriptedServer::TConnection &connection, int) { Play(connection); }};

  static TFault FaultOf(int person) { return static_cast<TFault>(person % Faults); }

private:
  using TConnection = TScriptedServer::TConnection;

  /// The person's fault, when it is one of these and its time has come.
  TFault Take(const std::string &line, std::initializer_list<TFault> faults) {
    const int person = std::atoi(line.c_str() + line.find('<') + 1);
    const TFault fault = FaultOf(person);
    if (std::find(faults.begin(), faults.end(), fault) == faults.end()) return None;
    // A fault is marked as played only at the step it belongs to, because the line above leaves
    // earlier at the others. At the next attempt insert finds the person and the server behaves.
    // KnowsNobody is left out of this, so that an unknown person stays unknown however often the
    // client asks.
    if (fault != KnowsNobody && !played_.insert(person).second) return None;
    return fault;
  }

  void Play(TConnection &connection) {
    connection.Write("220 mail\r\n");
    std::string address;
    for (std::string line = connection.ReadLine(); !line.empty(); line = connection.ReadLine()) {
      // "RCPT TO:<" has nine characters, so the address starts at 9 and ends before the '>'. It is
      // kept because DATA doesn't name the recipient.
      if (line.starts_with("RCPT")) address = line.substr(9, line.find('>') - 9);
      const bool goesOn = line.starts_with("RCPT")   ? Recipient(connection, line)
                          : line.starts_with("DATA") ? Message(connection, address)
                                                     : connection.Write("250 ok\r\n");
      if (!goesOn || line.starts_with("QUIT")) return;
    }
  }

  bool Recipient(TConnection &connection, const std::string &line) {
    switch (Take(line, {HangsUp, ClosesAtRecipient, PutsOff, IsFull, Babbles, AnswersTwice, KnowsNobody, AnswersInBytes,
                        AnswersEndlessly})) {
    case HangsUp: return false;
    case ClosesAtRecipient: connection.Write("421 too many\r\n"); return false;
    // One reply of two lines: the hyphen after the code says that more follows.
    case PutsOff: return connection.Write("450-greylisted\r\n450 later\r\n");
    case IsFull: return connection.Write("452 too much\r\n");
    case Babbles: return connection.Write("hello?\r\n");
    case AnswersTwice: return connection.Write("250 ok\r\n250 ok\r\n");
    case KnowsNobody: return connection.Write("550 no such user\r\n");
    case AnswersInBytes:
      // One write for each byte, so that the client can't count on getting a line, or even a code,
      // in one piece.
      for (const char c : std::string("250-well\r\n250 ok\r\n")) connection.Write(std::string(1, c));
      return true;
    // There is no line end in it, so a client that reads until one comes would collect text
    // without limit.
    case AnswersEndlessly: return connection.Write(std::string(100'000, 'x'));
    default: return connection.Write("250 ok\r\n");
    }
  }

  bool Message(TConnection &connection, const std::string &address) {
    // Take looks for the number behind a '<', which the stored address has lost.
    const TFault fault = Take("<" + address, {RefusesData, HangsUpAtData, BreaksAtOnce, BreaksInTheMiddle,
                                              RefusesInTheMiddle, RefusesMessage, ClosesAfterMessage, LosesAnswer,
                                              BabblesAfterMessage, HangsUpAfterAnswer, SpeaksAfterAnswer});
    if (fault == RefusesData) return connection.Write("451 disk\r\n");
    if (fault == HangsUpAtData) return false;
    connection.Write("354 go\r\n");
    if (fault == BreaksAtOnce) return false;
    for (int lines = 0;; ++lines) {
      const std::string line = connection.ReadLine();
      // An empty line means that the client is gone. With lines counted from 0, the break comes
      // after the 51st line has been read.
      if (line.empty() || (fault == BreaksInTheMiddle && lines == 50)) return false;
      // The reply is sent, but "&& false" ends the connection whatever Write returns.
      if (fault == RefusesInTheMiddle && lines == 50) return connection.Write("452 too big now\r\n") && false;
      if (line == ".\r\n") break;
    }
    if (fault == RefusesMessage) return connection.Write("451 not now\r\n");
    if (fault == ClosesAfterMessage) return connection.Write("421 closing\r\n") && false;
    // The line between the faults: before it the server doesn't have the message and the client
    // must send it again, after it the server has it and a second try would make this 2.
    ++taken[address];
    if (fault == LosesAnswer) return false;
    if (fault == SpeaksAfterAnswer) return connection.Write("250 taken\r\n250 by the way\r\n");
    if (fault == BabblesAfterMessage) return connection.Write("thanks\r\n");
    return connection.Write("250 taken\r\n") && fault != HangsUpAfterAnswer;
  }

  std::set<int> played_;
};

} // namespace

TEST(SmtpFaults, EverybodyHasTheMessageOnce) {
  constexpr int People = 1000;
  TFaultyServer faulty;
  TMessageSnapshot campaign;
  for (int i = 0; i < 1000; ++i) campaign.Text += "A line of the message.\r\n";
  TMsgBuilder builder(campaign);
  TBuiltMessage message;
  builder.Substitute(nullptr, message);
  TSPAM client({.Server = "127.0.0.1", .Sender = "a@x.fr", .Timeout = 5, .Port = faulty.server.Port()});
  client.RetryPause = std::chrono::milliseconds(0);
  client.QuietTime = std::chrono::milliseconds(10);
  client.AnswerTimeOut = std::chrono::seconds(5);

  std::deque<int> waiting;
  for (int i = 0; i < People; ++i) waiting.push_back(i);
  std::map<DeliveryState, int> results;
  while (!waiting.empty()) {
    const int person = waiting.front();
    waiting.pop_front();
    std::vector<TDelivery> deliveries = {{std::to_string(person) + "@x.fr"}};
    client.send(deliveries, message);
    ++results[deliveries[0].State];
    // Whoever is put off goes to the back of the queue and is asked for again after the others. As
    // a fault is played once, the queue runs empty.
    if (deliveries[0].State == DeliveryState::Later) waiting.push_back(person);
  }
  for (int i = 0; i < People; ++i) {
    // operator[] makes an entry of 0 for an address that never arrived, so a lost message shows up
    // as 0 instead of 1.
    EXPECT_EQ(faulty.taken[std::to_string(i) + "@x.fr"],
              TFaultyServer::FaultOf(i) == TFaultyServer::KnowsNobody ? 0 : 1)
        << i << ": fault " << TFaultyServer::FaultOf(i);
  }
  EXPECT_EQ(results[DeliveryState::Failed], 0);
}
