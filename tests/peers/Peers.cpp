/*
 * Runs real servers for the tests: our own service, nginx, PHP, tinyproxy, proftpd and dovecot.
 * Each constructor follows the same path: it writes what the server needs into a temporary folder,
 * starts it as a TChildProcess with its output in a file there, and waits for its port. An object
 * that has been made is therefore ready for requests, and a server that fails to start ends in an
 * exception with its output. Only the service can be started again, over the same data and ports.
 */
#include "peers/Peers.h"
#include "base/Files.h"
#include "shared/ServiceSecret.h"
#include "support/TestFolders.h"
#include <cstdlib>
#include <filesystem>
#include <fmt/format.h>
#include <fstream>
#include <grp.h>
#include <pwd.h>
#include <stdexcept>
#include <unistd.h>

namespace {

// The command goes through a shell, so pipes and && work; the status is that of the whole line,
// and the error text is the command itself.
void RunCommand(const std::string &command) {
  if (std::system(command.c_str()) != 0) throw std::runtime_error(command);
}

/// Servers that are started by root work as another user, who must reach the folder.
void OpenFolder(const TTemporaryFolder &folder) { RunCommand("chmod 755 " + folder.Path()); }

} // namespace

// The certificate is signed by itself and names localhost both as subject and as alternative name,
// which is where clients look. The folder must end with a slash, as the file names are attached
// directly.
void MakeCertificate(const std::string &folder) {
  RunCommand("openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=localhost -addext "
             "subjectAltName=DNS:localhost -keyout " +
             folder + "key.pem -out " + folder + "cert.pem 2>/dev/null");
}

// The further settings come before the [Account] line and so belong to [Service]. The --begin
// command has to succeed before the first start; if it fails, its output becomes the error text.
TServicePeer::TServicePeer(int files, const std::string &settings) : files_(files) {
  WriteFile(folder_ / "Service.ini", "[Service]\nPrograms=127.0.0.1:" + std::to_string(programsPort_) +
                                         "\nRecipients=127.0.0.1:" + std::to_string(recipientsPort_) +
                                         "\nData=" + Data() + "\n" + settings + "\n[Account]\nst=9\n");
  if (Run("--begin") != 0) throw std::runtime_error(ReadFile(folder_ / "command"));
  Start();
}

std::string TServicePeer::Secret() const { return ServiceSecret(Data()); }

// Stores the service's secret where a program with this data folder looks for it, so it must be
// called before that program asks the service.
void TServicePeer::LetIn(const std::string &applicationData) const {
  SetServiceSecret(ServiceSecretFolder(applicationData), Secret());
}

// The text in before is put directly in front of the program, so it has to end with a space. The
// result is that of std::system, where an exit code of 1 appears as 256: compare it with 0 only.
// Each run overwrites the output of the last.
int TServicePeer::Run(const std::string &command, const std::string &before) const {
  return std::system((before + ProgramFolderOfBuild() + "TovarelleService --settings " + (folder_ / "Service.ini") +
                      " " + command + " >" + (folder_ / "command") + " 2>&1")
                         .c_str());
}

// The process goes first, so that nothing writes into the data while they are removed and
// replaced.
void TServicePeer::Restore(const std::string &backup) {
  Kill();
  std::filesystem::remove_all(Data());
  if (Run("--restore " + backup) != 0) throw std::runtime_error(ReadFile(folder_ / "command"));
  Start();
}

void TServicePeer::Restart() {
  process_->Terminate();
  // The ports can be taken only after the service has let go of them. From the first restart on,
  // the test keeps both sockets open, so clients that connect while no service runs wait in the
  // queue instead of being refused. Later restarts use the same sockets.
  if (held_.empty()) held_ = {HoldPort(programsPort_), HoldPort(recipientsPort_)};
  Start();
}

void TServicePeer::Start() {
  const std::string output = folder_ / "output";
  std::vector<std::string> command = {ProgramFolderOfBuild() + "TovarelleService", "--settings",
                                      folder_ / "Service.ini", "--test-faults"};
  // Hands the sockets over as systemd does: they start at descriptor 3, programs before
  // recipients, and LISTEN_PID must be the number of the process that uses them. exec keeps the
  // number of the shell, so $$ is right. After -c and its script, bash takes the program as $0 and
  // the rest as $@.
  if (!held_.empty()) {
    const std::string shell =
        fmt::format("LISTEN_PID=$$ LISTEN_FDS=2 exec \"$0\" \"$@\" 3<&{} 4<&{}", held_[0], held_[1]);
    command.insert(command.begin(), {"/bin/bash", "-c", shell});
  }
  // Put in front of everything else, since the limit passes on to what prlimit starts. It replaces
  // itself too, so the process number stays the same. With 0 the usual limit holds.
  if (files_ > 0) command.insert(command.begin(), {"/usr/bin/prlimit", "--nofile=" + std::to_string(files_)});
  process_ = std::make_unique<TChildProcess>(command, output);
  // With held sockets this returns at once, because the system takes connections before the
  // service does; the first requests then wait in the queue.
  WaitForPort(programsPort_, *process_, output);
}

TWebPeer::TWebPeer(bool fast) {
  OpenFolder(folder_);
  const std::string path = folder_.Path();
  ForcePath(Folder());
  MakeCertificate(path);
  // Doubled braces are single ones in the file. The map joins both login headers: two empty ones
  // give '' and "without a login", anything else "with a login". The server must stay in the
  // foreground, as the options of the other servers see to as well, else the watched process would
  // end at once.
  WriteFile(path + "nginx.conf",
            fmt::format(R"(
daemon off;
{processes};
pid {path}pid;
error_log {path}error;
events {{ worker_connections 2048; }}
http {{
  map $http_authorization$http_proxy_authorization $login {{ '' 'without a login'; default 'with a login'; }}
  log_format logins '$request_method $uri $login';
  access_log {log};
  keepalive_requests 1000000;
  client_body_temp_path {path}t1; proxy_temp_path {path}t2; fastcgi_temp_path {path}t3; uwsgi_temp_path {path}t4;
  scgi_temp_path {path}t5;
  root {files};
  server {{ listen 127.0.0.1:{port}; }}
  server {{ listen 127.0.0.1:{securePort} ssl; ssl_certificate {path}cert.pem; ssl_certificate_key {path}key.pem; }}
}}
)",
                        fmt::arg("processes", fast ? "worker_processes auto" : "master_process off"),
                        fmt::arg("log", fast ? "off" : path + "log logins"), fmt::arg("path", path),
                        fmt::arg("files", Folder()), fmt::arg("port", port_), fmt::arg("securePort", securePort_)));
  process_ = std::make_unique<TChildProcess>(
      std::vector<std::string>{"/usr/sbin/nginx", "-p", path, "-c", path + "nginx.conf"}, path + "output");
  WaitForPort(port_, *process_, path + "output");
}

std::string TWebPeer::Log() const { return ReadFileIfExists(folder_ / "log").value_or(""); }

TPhpPeer::TPhpPeer(const std::string &folder) {
  const std::string output = folder_ / "output";
  process_ = std::make_unique<TChildProcess>(
      std::vector<std::string>{"/usr/bin/php", "-S", "127.0.0.1:" + std::to_string(port_), "-t", folder}, output);
  WaitForPort(port_, *process_, output);
}

TProxyPeer::TProxyPeer() {
  const std::string path = folder_.Path();
  // Requests without this login get 407 from the proxy itself and do not reach the web server.
  WriteFile(path + "conf", "Port " + std::to_string(port_) + "\nListen 127.0.0.1\nTimeout 60\nLogFile \"" + path +
                               "log\"\nLogLevel Info\nMaxClients 50\nBasicAuth worker password1\n");
  process_ = std::make_unique<TChildProcess>(std::vector<std::string>{"/usr/bin/tinyproxy", "-d", "-c", path + "conf"},
                                             path + "output");
  WaitForPort(port_, *process_, path + "output");
}

std::string TProxyPeer::Log() const { return ReadFileIfExists(folder_ / "log").value_or(""); }

TFtpPeer::TFtpPeer(const std::string &configuration) {
  OpenFolder(folder_);
  const std::string path = folder_.Path();
  ForcePath(Folder());
  // Writes one line in the form of a passwd file: user me with number 0 and group 0, the hash of
  // the password, and the served folder as home. Since the number is 0, the configuration below
  // must have RootLogin on.
  RunCommand(
      fmt::format("printf 'me:%s:0:0::{0}:/bin/sh\\n' \"$(openssl passwd -6 secret)\" > {1}users && chmod 600 {1}users",
                  Folder(), path));
  // The caller's lines come last and at the top level, so they may hold whole sections such as
  // <Anonymous>.
  WriteFile(path + "conf", fmt::format(R"(
ServerType standalone
DefaultAddress 127.0.0.1
SocketBindTight on
Port {port}
AuthUserFile {path}users
AuthOrder mod_auth_file.c
RequireValidShell off
RootLogin on
DefaultRoot {files}
AllowOverwrite on
UseReverseDNS off
DelayEngine off
WtmpLog off
TransferLog none
PidFile {path}pid
ScoreboardFile {path}scoreboard
User root
Group root
{more}
)",
                                       fmt::arg("port", port_), fmt::arg("path", path), fmt::arg("files", Folder()),
                                       fmt::arg("more", configuration)));
  std::vector<std::string> command = {"/usr/sbin/proftpd", "-n", "-c", path + "conf"};
  // It changes its user for each login, which only root may: whoever runs the tests is root in a namespace.
  if (geteuid() != 0) command.insert(command.begin(), {"/usr/bin/unshare", "--map-root-user"});
  process_ = std::make_unique<TChildProcess>(command, path + "output");
  WaitForPort(port_, *process_, path + "output");
}

TPopPeer::TPopPeer(bool encrypted) {
  OpenFolder(folder_);
  const std::string path = folder_.Path();
  for (const char *name : {"mail/new", "mail/cur", "mail/tmp", "run"}) ForcePath(path + name);
  // The password is kept readable because APOP needs it: the server hashes it together with a text
  // that changes for each connection, which a stored hash would not allow.
  WriteFile(path + "users", "me:{PLAIN}secret\n");
  if (encrypted) MakeCertificate(path);
  const bool isRoot = geteuid() == 0;
  // The mails belong to another user, who must get through the test's own folders.
  for (std::filesystem::path parent = path; isRoot && parent.has_relative_path(); parent = parent.parent_path())
    std::filesystem::permissions(parent, std::filesystem::perms::others_exec, std::filesystem::perm_options::add);
  if (isRoot) RunCommand("chown -R mail:mail " + path + "mail && chmod 644 " + path + "users");
  // Started by somebody else, each of its processes runs as that person.
  const std::string self = getpwuid(geteuid())->pw_name;
  const std::string ownUsers =
      fmt::format("default_login_user = {0}\ndefault_internal_user = {0}\ndefault_internal_group = {1}", self,
                  getgrgid(getegid())->gr_name);
  // One port serves either plain or encrypted connections, and port 0 turns the second listener
  // off. The empty chroot lines are for a start without root, who alone may change the root
  // folder. As root the mails belong to the user mail, whose low number needs first_valid_uid = 1.
  WriteFile(
      path + "conf",
      fmt::format(R"(
base_dir = {path}run
log_path = {path}log
protocols = pop3
listen = 127.0.0.1
{ssl}
disable_plaintext_auth = no
auth_mechanisms = plain apop
pop3_no_flag_updates = yes
mail_location = maildir:{path}mail
{user}
passdb {{
  driver = passwd-file
  args = username_format=%u {path}users
}}
userdb {{
  driver = static
  args = uid={uid} gid={gid} home={path}mail
}}
service pop3-login {{
  inet_listener pop3 {{
    port = {port}
    ssl = {encrypted}
  }}
  inet_listener pop3s {{
    port = 0
  }}
  chroot =
}}
service auth {{
  user = {self}
}}
service anvil {{
  chroot =
}}
)",
                  fmt::arg("path", path), fmt::arg("port", port_), fmt::arg("encrypted", encrypted ? "yes" : "no"),
                  fmt::arg("ssl", encrypted
                                      ? "ssl = yes\nssl_cert = <" + path + "cert.pem\nssl_key = <" + path + "key.pem"
                                      : "ssl = no"),
                  fmt::arg("user", isRoot ? "first_valid_uid = 1" : ownUsers), fmt::arg("self", self),
                  fmt::arg("uid", isRoot ? "mail" : std::to_string(geteuid())),
                  fmt::arg("gid", isRoot ? "mail" : std::to_string(getegid()))));
  process_ = std::make_unique<TChildProcess>(std::vector<std::string>{"/usr/sbin/dovecot", "-F", "-c", path + "conf"},
                                             path + "output");
  WaitForPort(port_, *process_, path + "output");
}

void TPopPeer::AddMail(const std::string &name, const std::string &mail) const {
  std::ofstream(Folder() + name) << mail; // without the care of WriteFile: there may be thousands
}

int TPopPeer::Count() const {
  int count = 0;
  // A server moves mails from new to cur once it has seen them, so both folders are needed for the
  // whole number; tmp holds only unfinished ones.
  for (const char *name : {"mail/new", "mail/cur"}) count += static_cast<int>(FilesBelow(folder_ / name).size());
  return count;
}
