// Puts a file on an FTP server, in place of the one that is there. The new file is uploaded beside the old one and
// takes its name when it is whole; missing folders are made. Afterwards it can be checked that the web site behind
// the server delivers the same file.
#pragma once
#include "jobs/Jobs.h"
#include "online/LocalServers.h"
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// What is told on the way. The last one is final.
enum class FtpState : uint8_t {
  Done = 0, // also while nothing has begun
  Opening = 1,
  Connecting = 2,
  Connected = 3,
  Uploading = 4,
  Uploaded = 5,
  Disconnected = 7,
  Cancelled = 8,
  Error = 9,
  WebOpening = 12,
  WebDownloading = 14,
  WebComparing = 15,
  WebClosed = 17,
  WebCancelled = 18, // the file is uploaded, though
  WebError = 19
};
enum class WebAccess : uint8_t { NotChecked = 0, Same = 1, Different = 2 };

struct TFtpUpload {
  std::string HostName;
  int Port = 21;
  std::string UserName, Password;
  bool MayBeUnencrypted = false; // else the password only goes behind encryption, or into the own network
  bool Passive = true, Binary = true;
  std::string localFile;
  std::string ftpFile;           // remote path; with TestOnly a folder, or a file that must be there
  bool TestOnly = false;         // nothing is changed on the server
  int Timeout = 10000;           // milliseconds to connect, and in which nothing moves
  int NbRetries = 1;             // attempts; without any it fails
  bool DirectConnection = false; // not through the proxy that the system names
  std::string FtpProxyServer;    // an FTP proxy, which logs in for us
  int FtpProxyPort = 21;

  std::optional<TLocalServers> LocalServers = {}; // as in THttpParams

  bool TestWebAccess = false;
  std::string WebAccessPath; // the address of the folder on the web site
  TCredentials ProxyHttp;    // the login of the system's proxy

  /// As servers want it that let everybody in.
  void LogInAnonymously();
};

struct TFtpResult {
  FtpState State = FtpState::Done; // Done, Cancelled, Error, WebCancelled or WebError
  ::WebAccess WebAccess = ::WebAccess::NotChecked;
  std::string LastFtpError;   // the last reply of the server, or why there is none
  bool IsUnencrypted = false; // it failed for want of encryption
  bool IsDenied = false;      // the server takes this name with this password from nobody
};

struct TFtpCallbacks {
  std::function<void(const TFtpResult &)> OnEnd;
  std::function<void(FtpState)> OnState;
  TJobProgress OnProgress;
};
[[nodiscard]] TJobHandle StartFtpUpload(TJobs &jobs, TFtpUpload upload, TFtpCallbacks callbacks);

/// A connection that stays open from one upload to the next, so that the server asks for one login only.
class TFtpConnection {
public:
  TFtpConnection();
  ~TFtpConnection();
  TFtpConnection(const TFtpConnection &) = delete;
  TFtpConnection &operator=(const TFtpConnection &) = delete;

private:
  friend class TFtpSession;
  struct TParts;
  std::unique_ptr<TParts> parts_;
};

// The same for work that has a thread already, and returns at the end. They throw EFileError.

TFtpResult FtpUpload(const TFtpUpload &upload, TProgress &progress, TFtpConnection *connection = nullptr);

struct TFtpFile {
  std::string localFile, ftpFile;
};
/// Files that are of no use without one another: the old ones are replaced when all new ones are there, in their order.
/// When it is stopped or fails before that, the server has what it had.
TFtpResult FtpUploadTogether(const TFtpUpload &site, const std::vector<TFtpFile> &files, TProgress &progress,
                             TFtpConnection *connection = nullptr);
/// Deletes `ftpFile`. False when it isn't there.
bool FtpDelete(const TFtpUpload &upload, TProgress &progress, TFtpConnection *connection = nullptr);

/// "ftp://user:password@host:21/path"; other addresses give empty texts. Percent escapes are decoded.
struct TFtpAddress {
  std::string Host, User, Password, Path;
  int Port = 21;
};
TFtpAddress ParseFTPURL(std::string_view url);
