// The real servers that the program talks to, each with a configuration, a folder and free ports of its own, and
// reached only from this machine.
#pragma once
#include "base/Files.h"
#include "peers/ChildProcess.h"
#include "support/TemporaryFolder.h"
#include <memory>
#include <string>
#include <vector>

/// Our own online service.
class TServicePeer {
public:
  /// `files`: how many files and connections the system lets it have; 0: as many as usual. `settings`: more lines for
  /// [Service].
  explicit TServicePeer(int files = 0, const std::string &settings = "");
  /// Also after Kill: with the same data and ports.
  void Start();
  void Kill() { process_->Kill(); }
  /// As "systemctl restart" does, where systemd holds the ports.
  void Restart();
  /// "--backup FILE", say. Its exit code. `before`: for the shell.
  int Run(const std::string &command, const std::string &before = "") const;
  /// It is another machine afterwards: only the backup is left.
  void Restore(const std::string &backup);
  pid_t Pid() const { return process_->Pid(); }
  /// What its journal would hold.
  std::string Output() const { return ReadFile(folder_ / "output"); }
  std::string Data() const { return folder_ / "data/"; }
  std::string ProgramsUrl() const { return "http://127.0.0.1:" + std::to_string(programsPort_); }
  std::string RecipientsUrl() const { return "http://127.0.0.1:" + std::to_string(recipientsPort_); }
  int RecipientsPort() const { return recipientsPort_; }
  int ProgramsPort() const { return programsPort_; }
  /// What its programs know.
  std::string Secret() const;
  /// Makes the program with this application-data folder one of them.
  void LetIn(const std::string &applicationData) const;

private:
  TTemporaryFolder folder_;
  int files_, programsPort_ = FreePort(), recipientsPort_ = FreePort();
  std::unique_ptr<TChildProcess> process_;
  std::vector<int> held_; // sockets
};

/// "cert.pem" and "key.pem" for localhost, signed by nobody else.
void MakeCertificate(const std::string &folder);

/// nginx with a folder of files; also over https, with a certificate that nobody signed.
class TWebPeer {
public:
  /// `fast`: as nginx runs in earnest, with a process for each core and without a log.
  explicit TWebPeer(bool fast = false);
  std::string Folder() const { return folder_ / "files/"; }
  std::string Url() const { return "http://127.0.0.1:" + std::to_string(port_) + "/"; }
  std::string SecureUrl() const { return "https://localhost:" + std::to_string(securePort_) + "/"; }
  std::string Certificate() const { return folder_ / "cert.pem"; }
  int Port() const { return port_; }
  /// "GET /page without a login", a line for each request.
  std::string Log() const;

private:
  TTemporaryFolder folder_;
  int port_ = FreePort(), securePort_ = FreePort();
  std::unique_ptr<TChildProcess> process_;
};

/// PHP's own web server for a folder that is somebody else's.
class TPhpPeer {
public:
  explicit TPhpPeer(const std::string &folder);
  std::string Url() const { return "http://127.0.0.1:" + std::to_string(port_) + "/"; }

private:
  TTemporaryFolder folder_;
  int port_ = FreePort();
  std::unique_ptr<TChildProcess> process_;
};

/// A proxy that asks for the login "worker" with the password "password1".
class TProxyPeer {
public:
  TProxyPeer();
  std::string Url() const { return "http://127.0.0.1:" + std::to_string(port_); }
  std::string Log() const;

private:
  TTemporaryFolder folder_;
  int port_ = FreePort();
  std::unique_ptr<TChildProcess> process_;
};

/// An FTP server for the login "me" with the password "secret".
class TFtpPeer {
public:
  /// `configuration`: more lines for the server.
  explicit TFtpPeer(const std::string &configuration = "");
  std::string Folder() const { return folder_ / "files/"; }
  int Port() const { return port_; }

private:
  TTemporaryFolder folder_;
  int port_ = FreePort();
  std::unique_ptr<TChildProcess> process_;
};

/// A POP3 server for the login "me" with the password "secret", in the clear and by APOP.
class TPopPeer {
public:
  /// `encrypted`: from the first byte, with a certificate that nobody signed.
  explicit TPopPeer(bool encrypted = false);
  /// The mails, each a file.
  std::string Folder() const { return folder_ / "mail/new/"; }
  void AddMail(const std::string &name, const std::string &mail) const;
  int Count() const;
  int Port() const { return port_; }
  void Kill() { process_->Kill(); }

private:
  TTemporaryFolder folder_;
  int port_ = FreePort();
  std::unique_ptr<TChildProcess> process_;
};
