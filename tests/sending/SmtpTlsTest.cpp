// STARTTLS against a server whose certificate comes from an authority that the test makes itself. The check is
// on in both tests; what differs is whether this machine knows the authority.
#include "message/MsgBuilder.h"
#include "sending/smtp/SPAM.h"
#include "support/ScriptedServer.h"
#include <chrono>
#include <cstdlib>
#include <deque>
#include <gmock/gmock.h>
#include <openssl/ssl.h>

namespace {

// Makes a test authority and a certificate for localhost signed by it, as files in folder. TMPDIR
// has to be set and openssl has to be on the path. The files stay after the object is gone.
struct TCertificates {
  std::string folder = std::string(std::getenv("TMPDIR")) + "/certificates/";
  TCertificates() {
    // With set -e the shell stops at the first command that fails, so one failing openssl call
    // makes the whole status nonzero. The name in subjectAltName has to be the one that SetupFor
    // connects to, or a client that checks the certificate would refuse it.
    const std::string commands =
        "set -e; mkdir -p '" + folder + "'; cd '" + folder +
        "'; exec 2>/dev/null\n"
        "openssl req -x509 -newkey rsa:2048 -nodes -keyout ca.key -out ca.pem -days 2 -subj '/CN=Test authority'\n"
        "openssl req -newkey rsa:2048 -nodes -keyout server.key -out server.csr -subj '/CN=localhost'\n"
        "printf 'subjectAltName=DNS:localhost' > names\n"
        "openssl x509 -req -in server.csr -CA ca.pem -CAkey ca.key -CAcreateserial -out server.pem -days 2 -extfile "
        "names\n";
    if (std::system(commands.c_str()) != 0) throw std::runtime_error("no certificates could be made");
  }
};

// The static is built at the first call, so the keys are made once per process and later tests
// reuse them. If the constructor throws, the next call tries again.
const TCertificates &Certificates() {
  static const TCertificates certificates;
  return certificates;
}

/// Offers STARTTLS and takes a login only behind it.
class TTlsMailServer {
public:
  // InMessage ends the session at the first line of the text, BeforeAnswer after the final dot but
  // without a reply, AfterAnswer after the reply to that dot. Never lets it run until the client
  // leaves.
  enum TBreak { Never, InMessage, BeforeAnswer, AfterAnswer };
  std::deque<TBreak> breaks; // where each session in turn breaks off
  // Both hold commands with their line ends as the client sent them. The text of a message and its
  // closing dot are kept in neither.
  std::vector<std::string> encrypted, plain;
  // Counts closing dots that came in, so a message whose answer was held back counts, too.
  int messages = 0;
  bool isEncryptedFromStart = false;
  // Declared after the fields that Play uses, so that they exist before the first connection and
  // outlive the last one.
  TScriptedServer server{[this](TScriptedServer::TConnection &connection, int) { Play(connection); }};

private:
  void Play(TScriptedServer::TConnection &connection) {
    if (isEncryptedFromStart) return PlayEncrypted(connection.Handle());
    connection.Write("220 mail\r\n");
    for (std::string line = connection.ReadLine(); !line.empty(); line = connection.ReadLine()) {
      plain.push_back(line);
      if (line.starts_with("STARTTLS")) {
        connection.Write("220 go\r\n");
        return PlayEncrypted(connection.Handle());
      }
      // A hyphen after the code says that more lines follow, a space marks the last one. AUTH
      // LOGIN is offered here already, so a client that logged in too early would leave its AUTH
      // line in plain.
      connection.Write(line.starts_with("EHLO") ? "250-mail\r\n250-STARTTLS\r\n250 AUTH LOGIN\r\n" : "250 ok\r\n");
    }
  }

  static std::string Answer(const std::string &line) {
    return line.starts_with("EHLO")   ? "250 AUTH LOGIN\r\n"
           : line.starts_with("AUTH") ? "334 UGFzc3dvcmQ6\r\n"
           : line == "c2VjcmV0\r\n"   ? "235 welcome\r\n"
           : line.starts_with("DATA") ? "354 go\r\n"
                                      : "250 ok\r\n";
  }

  // Goes on with the same socket after the handshake. SSL_free doesn't close a handle that came
  // through SSL_set_fd, so closing it stays with the scripted server.
  void PlayEncrypted(int handle) {
    // The break is taken off the queue once per encrypted session, before the handshake. When the
    // queue is empty the session runs as Never.
    const TBreak breaks = this->breaks.empty() ? Never : this->breaks.front();
    if (!this->breaks.empty()) this->breaks.pop_front();
    SSL_CTX *context = SSL_CTX_new(TLS_server_method());
    SSL_CTX_use_certificate_file(context, (Certificates().folder + "server.pem").c_str(), SSL_FILETYPE_PEM);
    SSL_CTX_use_PrivateKey_file(context, (Certificates().folder + "server.key").c_str(), SSL_FILETYPE_PEM);
    SSL *session = SSL_new(context);
    SSL_set_fd(session, handle);
    // If the client turns the certificate down, this isn't 1. The loop below then starts with an
    // empty line, and nothing is recorded.
    const bool isAccepted = SSL_accept(session) == 1;
    if (isAccepted && isEncryptedFromStart) SSL_write(session, "220 mail\r\n", 10);
    std::string input;
    // One read can bring several lines or part of one, so what follows the line feed waits in
    // input. A returned line keeps its line end, which is why an empty one can only mean that the
    // session is over.
    const auto readLine = [&] {
      size_t end;
      while ((end = input.find('\n')) == std::string::npos) {
        char buffer[1000];
        const int count = SSL_read(session, buffer, sizeof buffer);
        if (count <= 0) return std::string();
        input.append(buffer, static_cast<size_t>(count));
      }
      const std::string line = input.substr(0, end + 1);
      input.erase(0, end + 1);
      return line;
    };
    bool inMessage = false;
    for (std::string line = isAccepted ? readLine() : ""; !line.empty(); line = readLine()) {
      if (inMessage && line != ".\r\n") {
        if (breaks == InMessage) break;
        continue;
      }
      // Within a message only the lone dot gets as far as this line. It is counted before
      // BeforeAnswer leaves the loop: the server has the mail, and the client can't know.
      if (inMessage) ++messages;
      else encrypted.push_back(line);
      if (inMessage && breaks == BeforeAnswer) break;
      const std::string reply = Answer(line);
      SSL_write(session, reply.data(), static_cast<int>(reply.size()));
      if (inMessage && breaks == AfterAnswer) {
        SSL_shutdown(session);
        break;
      }
      // Set after the reply, so the line behind DATA is the first one of the text and the closing
      // dot leads back to commands.
      inMessage = line.starts_with("DATA");
    }
    SSL_free(session);
    SSL_CTX_free(context);
  }
};

TSmtpSetup SetupFor(const TTlsMailServer &server) {
  return {.Server = "localhost",
          .Sender = "a@x.fr",
          .Authentification = true,
          .UserName = "me",
          .Password = "secret",
          .Timeout = 10,
          .Port = server.server.Port()};
}

} // namespace

TEST(SmtpTls, ThePasswordTravelsEncrypted) {
  // OpenSSL takes its default authorities from SSL_CERT_FILE, so from here on the test authority
  // is a known one. It has to be set before the client connects.
  setenv("SSL_CERT_FILE", (Certificates().folder + "ca.pem").c_str(), 1);
  TTlsMailServer server;
  TSPAM client(SetupFor(server));
  client.OpenSession();
  client.CloseSession();
  EXPECT_THAT(server.encrypted, testing::Contains("c2VjcmV0\r\n"));
  EXPECT_EQ(server.plain.size(), 2u); // EHLO and STARTTLS
}

TEST(SmtpTls, ABrokenSessionMailsNobodyTwice) {
  setenv("SSL_CERT_FILE", (Certificates().folder + "ca.pem").c_str(), 1);
  TMessageSnapshot campaign;
  // 200,000 lines of 17 bytes are 3.4 million bytes, so the server breaks off after the first line
  // with nearly the whole text still to come.
  for (int i = 0; i < 200'000; ++i) campaign.Text += "A long message.\r\n";
  TMsgBuilder builder(campaign);
  TBuiltMessage message;
  builder.Substitute(nullptr, message);
  TTlsMailServer server;
  server.breaks = {TTlsMailServer::InMessage, TTlsMailServer::BeforeAnswer, TTlsMailServer::AfterAnswer,
                   TTlsMailServer::AfterAnswer};
  TSPAM client(SetupFor(server));
  client.RetryPause = std::chrono::milliseconds(0);
  client.MaxTry = 2; // no try is lost on a session that the server has closed
  std::vector<DeliveryState> states;
  for (int i = 0; i < 4; ++i) {
    std::vector<TDelivery> deliveries = {{"a@x.fr"}};
    client.send(deliveries, message);
    states.push_back(deliveries[0].State);
  }
  using enum DeliveryState;
  // The first send loses session 1 within the text, tries again, and loses session 2 after the
  // dot: it may have arrived, so there is no third try. The other sends take sessions 3, 4 and 5.
  // That makes 4 messages over 5 connections.
  EXPECT_EQ(states, (std::vector{Unconfirmed, Delivered, Delivered, Delivered}));
  client.CloseSession();
  EXPECT_EQ(server.messages, 4);
  EXPECT_EQ(server.server.Connections(), 5);
}

TEST(SmtpTls, AnUnknownAuthorityGetsNoPassword) {
  unsetenv("SSL_CERT_FILE");
  TTlsMailServer server;
  TSPAM client(SetupFor(server));
  EXPECT_THROW(client.OpenSession(), ESpamError);
  client.CloseSession();
  EXPECT_TRUE(server.encrypted.empty());
}

// The authority is as unknown as in the test before, but without a login no password is at stake:
// the session goes on, and the EHLO behind the handshake proves that it is encrypted.
TEST(SmtpTls, WithoutALoginAnyCertificateIsBetterThanNone) {
  unsetenv("SSL_CERT_FILE");
  TTlsMailServer server;
  auto setup = SetupFor(server);
  setup.Authentification = false;
  TSPAM client(setup);
  client.OpenSession();
  EXPECT_THAT(server.encrypted, testing::Contains(testing::StartsWith("EHLO")));
}

/// It says nothing before, at a port where others speak first.
TEST(SmtpTls, TheNextSendKnowsThatAPortWaitsForEncryption) {
  setenv("SSL_CERT_FILE", (Certificates().folder + "ca.pem").c_str(), 1);
  TTlsMailServer server;
  server.isEncryptedFromStart = true;
  const auto connect = [&] {
    const auto begun = std::chrono::steady_clock::now();
    TSPAM client(SetupFor(server));
    client.GreetingTime = std::chrono::seconds(2);
    client.OpenSession();
    return std::chrono::steady_clock::now() - begun;
  };
  // The first client waits its two seconds for a greeting that doesn't come, and encrypts then.
  // The second is a new object and still needs less than one, so what was learnt about the port
  // outlives the client. The two lines can't be swapped.
  EXPECT_GE(connect(), std::chrono::seconds(2));
  EXPECT_LT(connect(), std::chrono::seconds(1));
}

TEST(SmtpTls, EncryptionThatFailsStopsOnlyLogins) {
  TScriptedServer server([](TScriptedServer::TConnection &connection, int) {
    connection.Write("220 mail\r\n");
    for (std::string line = connection.ReadLine(); !line.empty(); line = connection.ReadLine()) {
      const bool broken = line.starts_with("STARTTLS");
      // The words after 220 stand where the answer of a TLS handshake belongs, so the encryption
      // fails right after it was agreed on.
      connection.Write(broken ? "220 go\r\nwhat is this?\r\n" : "250-x\r\n250-AUTH LOGIN\r\n250 STARTTLS\r\n");
      if (broken) return;
    }
  });
  TSmtpSetup setup{.Server = "localhost", .Sender = "a@x.fr", .Timeout = 5, .Port = server.Port()};
  TSPAM(setup).OpenSession();
  // One connection for the failed encryption and a second one without it. With a login there is no
  // such second one: the count rises by one, to 3, and the error comes out.
  EXPECT_EQ(server.Connections(), 2);
  setup.Authentification = true;
  EXPECT_THROW(TSPAM(setup).OpenSession(), ETovarelle);
  EXPECT_EQ(server.Connections(), 3);
}
