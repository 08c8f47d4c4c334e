#include "online/FtpUpload.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "online/DesktopProxy.h"
#include "online/HttpClient.h"
#include "online/Transfer.h"
#include "online/Unencrypted.h"
#include "shared/OwnNetwork.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "shared/WorkFolder.h"
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <set>
#include <unistd.h>

namespace {

constexpr std::string_view AnonymousUser = "anonymous";

/// The answer to one request on the control connection.
struct TFtpReply {
  CURLcode result = CURLE_OK;
  std::string text, before; // the last line, and the one before it

  bool Ok() const { return result == CURLE_OK; }
  bool Stopped() const { return result == CURLE_ABORTED_BY_CALLBACK; }
  /// Who goes on trying is soon locked out, whatever password he has then.
  bool Denied() const { return result == CURLE_LOGIN_DENIED; }
  /// The server spoke, and refused: trying in another way may help.
  bool Refused() const {
    return result == CURLE_QUOTE_ERROR || result == CURLE_UPLOAD_FAILED || result == CURLE_REMOTE_ACCESS_DENIED;
  }
};

/// After a stop the server is still told to delete what it has of new files. Whoever stopped waits no longer than this.
constexpr std::chrono::milliseconds LastWord{800}, AllLastWords{10000};

/// The name under which a file travels. It keeps its ending: a web site shows nobody the text of its programs.
std::string NameOnTheWay(const std::string &name) {
  const size_t dot = name.rfind('.');
  return dot == std::string::npos || dot == 0 ? name + ".part" : name.substr(0, dot) + ".part" + name.substr(dot);
}

} // namespace

struct TFtpConnection::TParts {
  TParts() { curl_share_setopt(Sessions.get(), CURLSHOPT_SHARE, CURL_LOCK_DATA_SSL_SESSION); }
  // Many servers take files only from who goes on with the encryption of the login.
  const std::unique_ptr<CURLSH, decltype(&curl_share_cleanup)> Sessions{curl_share_init(), curl_share_cleanup};
  TOpenConnections Open;
  Encryption Protection = Encryption::Checked; // as its server needs it
};

TFtpConnection::TFtpConnection() : parts_(std::make_unique<TParts>()) {}

TFtpConnection::~TFtpConnection() = default;

class TFtpSession {
public:
  TFtpSession(TProgress &progress, const TFtpUpload &upload, std::function<void(FtpState)> onState,
              TFtpConnection *connection = nullptr)
      : progress_(progress), upload_(upload), onState_(std::move(onState)),
        connection_(*(connection ? connection : &own_)->parts_) {}

  TFtpResult Run() {
    const TFtpFile file{upload_.localFile, upload_.ftpFile};
    if (!IsSafe({file})) return result_;
    for (int attempt = 0; attempt < upload_.NbRetries && result_.State == FtpState::Error && !result_.IsDenied;
         ++attempt)
      result_.State = Attempt(file);
    if (result_.State == FtpState::Done && upload_.TestWebAccess && !upload_.TestOnly) result_.State = CheckWeb();
    Tell(result_.State);
    return result_;
  }

  TFtpResult Run(const std::vector<TFtpFile> &files) {
    if (!IsSafe(files)) return result_;
    sizes_ = 0;
    for (const TFtpFile &file : files) sizes_ += FileSize(file.localFile);
    // The old files stay whole until the last new one is there.
    for (const TFtpFile &file : files) {
      progress_.Say(FileNameOf(file.ftpFile));
      TFtpReply reply{.result = CURLE_FAILED_INIT};
      for (int attempt = 0; attempt < upload_.NbRetries && !reply.Ok() && !reply.Stopped() && !reply.Denied();
           ++attempt)
        reply = PutNew(file);
      if (!Note(reply)) return result_;
      sentBefore_ += FileSize(file.localFile);
    }
    // From here on half of it would be worse than all: a stop waits for the end, as long as the server answers.
    isReplacing_ = true;
    for (const TFtpFile &file : files)
      if (onTheWay_.contains(file.ftpFile) && !Note(Replace(file))) return result_;
    result_.State = progress_.Step(sizes_, sizes_) ? FtpState::Done : FtpState::Cancelled;
    return result_;
  }

  bool Delete() {
    isLastWord_ = true;
    return Command(upload_.ftpFile, {"DELE " + FileNameOf(upload_.ftpFile)}).Ok();
  }

private:
  void Tell(FtpState state) {
    if (onState_) onState_(state);
  }

  /// An address with encoded line ends would send commands of its own.
  bool IsSafe(const std::vector<TFtpFile> &files) {
    result_.State = FtpState::Error;
    std::vector<std::string> parts{upload_.HostName, upload_.FtpProxyServer, upload_.UserName, upload_.Password};
    for (const TFtpFile &file : files) parts.push_back(file.ftpFile);
    if (std::ranges::all_of(parts, [](const std::string &part) { return TrimCtrlChars(part) == part; })) return true;
    result_.LastFtpError = NetErrorText(CURLE_URL_MALFORMAT);
    Tell(result_.State);
    return false;
  }

  /// False when it goes no further: then nothing new is left on the server.
  bool Note(const TFtpReply &reply) {
    const bool isReason = reply.Ok() || reply.text.starts_with('4') || reply.text.starts_with('5');
    result_.LastFtpError = isReason ? reply.text : NetErrorText(reply.result); // "150 Go on" is none
    if (reply.Ok()) return true;
    result_.State = reply.Stopped() ? FtpState::Cancelled : FtpState::Error;
    result_.IsDenied = reply.Denied();
    if (!reply.Denied()) DropOnTheWay();
    return false;
  }

  FtpState Attempt(const TFtpFile &file) {
    isConnected_ = false;
    Tell(FtpState::Opening);
    Tell(FtpState::Connecting);
    const TFtpReply reply = upload_.TestOnly ? Test() : Upload(file);
    Note(reply);
    if (reply.Stopped()) return FtpState::Cancelled;
    Tell(FtpState::Disconnected);
    return reply.Ok() ? FtpState::Done : FtpState::Error;
  }

  TFtpReply Test() {
    const auto look = [this](const std::string &path) {
      TTransfer transfer;
      SetUp(transfer, path);
      transfer.Set(CURLOPT_NOBODY, 1L);
      return Exchange(transfer);
    };
    const TFtpReply folder = look(AddEndSlash(upload_.ftpFile));
    if (folder.result != CURLE_REMOTE_ACCESS_DENIED || upload_.ftpFile.ends_with('/')) return folder;
    const TFtpReply file = look(upload_.ftpFile);
    return file.Ok() ? file : folder;
  }

  TFtpReply Upload(const TFtpFile &file) {
    sizes_ = FileSize(file.localFile);
    const TFtpReply reply = PutNew(file);
    return reply.Ok() && !onTheWay_.empty() ? Replace(file) : reply;
  }

  /// Beside the old file; in its place when the server takes no other name.
  TFtpReply PutNew(const TFtpFile &file) {
    const std::string name = FileNameOf(file.ftpFile);
    onTheWay_.insert(file.ftpFile);
    TFtpReply reply = Put(file, NameOnTheWay(name));
    // Some servers write over no file, and a killed program may have left one.
    if (reply.Refused() && Command(file.ftpFile, {"DELE " + NameOnTheWay(name)}).Ok())
      reply = Put(file, NameOnTheWay(name));
    if (!reply.Refused()) return reply;
    onTheWay_.erase(file.ftpFile);
    return Put(file, name);
  }

  TFtpReply Replace(const TFtpFile &file) {
    const std::string name = FileNameOf(file.ftpFile), beside = NameOnTheWay(name);
    const std::string rename = "RNFR " + beside, to = "RNTO " + name;
    TFtpReply reply{.result = CURLE_QUOTE_ERROR};
    if (!deletesFirst_) reply = Command(file.ftpFile, {rename, to});
    // Some servers rename over no file: then the old one goes first, now that the new one is there. A refusal costs a new
    // login, so that is tried once only.
    if (reply.result == CURLE_QUOTE_ERROR) {
      reply = Command(file.ftpFile, {"*DELE " + name, rename, to});
      deletesFirst_ = reply.Ok();
    }
    if (reply.Refused() && (reply = Put(file, name)).Ok()) Command(file.ftpFile, {"*DELE " + beside});
    if (reply.Ok()) onTheWay_.erase(file.ftpFile);
    return reply;
  }

  void DropOnTheWay() {
    isLastWord_ = true;
    const auto end = std::chrono::steady_clock::now() + AllLastWords;
    for (const std::string &file : std::exchange(onTheWay_, {}))
      if (std::chrono::steady_clock::now() > end || !Command(file, {"*DELE " + NameOnTheWay(FileNameOf(file))}).Ok())
        break;
    isLastWord_ = false;
  }

  TFtpReply Put(const TFtpFile &local, const std::string &name) {
    std::ifstream file(local.localFile, std::ios::binary);
    if (!file) throw EFileError(local.localFile, ENOENT);
    TTransfer transfer;
    SetUp(transfer, FolderOf(local.ftpFile) + name);
    transfer.Set(CURLOPT_UPLOAD, 1L);
    transfer.Set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(FileSize(local.localFile)));
    transfer.Set(CURLOPT_FTP_CREATE_MISSING_DIRS, static_cast<long>(CURLFTP_CREATE_DIR_RETRY));
    transfer.SetBody(file);
    bool uploading = false;
    transfer.OnStep = [&] {
      if (transfer.Sent() > 0 && !std::exchange(uploading, true)) Tell(FtpState::Uploading);
      return progress_.Step(sentBefore_ + transfer.Sent(), sizes_);
    };
    TFtpReply reply = Exchange(transfer);
    if (reply.Ok()) Tell(FtpState::Uploaded);
    // The folder was looked for once more after its creation was refused.
    if (reply.result == CURLE_REMOTE_ACCESS_DENIED && reply.before.starts_with('5')) reply.text = reply.before;
    return reply;
  }

  TFtpReply Command(const std::string &file, const std::vector<std::string> &commands) {
    TTransfer transfer;
    SetUp(transfer, FolderOf(file));
    transfer.Set(CURLOPT_NOBODY, 1L);
    const TCommands list(commands);
    transfer.Set(CURLOPT_PREQUOTE, list.list.get());
    const auto start = std::chrono::steady_clock::now();
    if (isReplacing_ && !isLastWord_)
      transfer.OnStep = [&] {
        return progress_.Step(sizes_, sizes_) || std::chrono::steady_clock::now() - start < LastWord;
      };
    return Exchange(transfer);
  }

  struct TCommands {
    explicit TCommands(const std::vector<std::string> &commands) {
      for (const std::string &command : commands) list.reset(curl_slist_append(list.release(), command.c_str()));
    }
    std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> list{nullptr, curl_slist_free_all};
  };

  void SetUp(TTransfer &transfer, const std::string &path) {
    const bool viaProxy = !upload_.FtpProxyServer.empty();
    std::string url = "ftp://" + (viaProxy ? upload_.FtpProxyServer : upload_.HostName) + ":" +
                      std::to_string(viaProxy ? upload_.FtpProxyPort : upload_.Port) + "/";
    // "%2F" makes a path absolute: without it, it begins in the folder of the login.
    url +=
        path.starts_with('/') ? "%2F" + HTTPEncode(std::string_view(path).substr(1), false) : HTTPEncode(path, false);
    // The desktop is asked once: its answer costs as much as a small file.
    if (!isProxyKnown_) {
      desktopProxy_ = DesktopProxyFor(url, Stop());
      isProxyKnown_ = !Stop().stop_requested();
    }
    transfer.SetUrl(url, desktopProxy_);
    transfer.Set(CURLOPT_PROTOCOLS_STR, "ftp");
    transfer.Set(CURLOPT_SHARE, connection_.Sessions.get());
    // Its successor gives out each ticket once, and the second file would come without one.
    transfer.Set(CURLOPT_SSLVERSION, static_cast<long>(CURL_SSLVERSION_MAX_TLSv1_2));
    transfer.Set(CURLOPT_USERNAME, viaProxy ? upload_.UserName + "@" + upload_.HostName : upload_.UserName);
    transfer.Set(CURLOPT_PASSWORD, upload_.Password);
    transfer.Set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(Patience().count()));
    transfer.Set(CURLOPT_TRANSFERTEXT, upload_.Binary ? 0L : 1L);
    transfer.Set(CURLOPT_FTP_SKIP_PASV_IP, 1L);
    if (!upload_.Passive) transfer.Set(CURLOPT_FTPPORT, "-");
    if (upload_.DirectConnection || viaProxy) transfer.Set(CURLOPT_PROXY, "");
    transfer.SetProxyLogin(upload_.ProxyHttp);
    if (upload_.LocalServers) transfer.KeepTo(*upload_.LocalServers);
  }

  std::chrono::milliseconds Patience() const {
    const std::chrono::milliseconds usual(upload_.Timeout);
    return isLastWord_ ? std::min(usual, LastWord) : usual;
  }
  std::stop_token Stop() const { return isLastWord_ || isReplacing_ ? std::stop_token() : progress_.Stop(); }

  TFtpReply Exchange(TTransfer &transfer) {
    TFtpReply reply;
    transfer.OnHeader = [&](std::string_view line) {
      if (!std::exchange(isConnected_, true)) Tell(FtpState::Connected);
      if (!line.starts_with("221")) reply.before = std::exchange(reply.text, Trim(line)); // a farewell says nothing
    };
    transfer.LongestPause = Patience();
    const auto run = [&] {
      SetEncryption(transfer, connection_.Protection);
      reply.result = transfer.Run(Stop(), {Patience(), Patience()}, &connection_.Open);
    };
    run();
    if (const Encryption next = EncryptionAfter(reply.result); next != Encryption::Checked) {
      result_.IsUnencrypted = !MayBeUnencrypted(transfer);
      if (result_.IsUnencrypted) return {.result = reply.result};
      connection_.Protection = next;
      run();
    }
    return reply;
  }

  bool MayBeUnencrypted(const TTransfer &transfer) const {
    return upload_.MayBeUnencrypted || upload_.UserName == AnonymousUser ||
           IsInOwnNetwork(upload_.HostName, transfer.TextInfo(CURLINFO_PRIMARY_IP));
  }

  FtpState CheckWeb() {
    Tell(FtpState::WebOpening);
    TRequestHttpParams params;
    params.SetAddress(ParseURL(AddEndSlash(upload_.WebAccessPath) + HTTPEncode(FileNameOf(upload_.ftpFile))));
    params.Timeout = upload_.Timeout;
    params.Proxy = upload_.ProxyHttp;
    params.Stop = progress_.Stop();
    params.OnProgress = [this](int64_t done, int64_t total, std::string_view, bool &cancel) {
      cancel = !progress_.Step(done, total);
    };
    const TWorkFolder work;
    params.FileName = work / "download";
    Tell(FtpState::WebDownloading);
    const int status = RequestHttp(params);
    if (status == HttpResult::NotSent) return FtpState::WebCancelled;
    if (status != 200) return FtpState::WebError;
    Tell(FtpState::WebComparing);
    result_.WebAccess = SameContent(upload_.localFile, params.FileName) ? WebAccess::Same : WebAccess::Different;
    // Some sites answer each unknown address with a page. Others make pictures smaller on their way.
    if (IsPage(params.FileName) && !IsPage(upload_.localFile)) return FtpState::WebError;
    Tell(FtpState::WebClosed);
    return FtpState::Done;
  }

  static bool IsPage(const std::string &file) {
    std::ifstream content(file, std::ios::binary);
    char first = 0;
    return content >> first && first == '<';
  }

  static bool SameContent(const std::string &a, const std::string &b) {
    if (FileSize(a) != FileSize(b)) return false;
    std::ifstream first(a, std::ios::binary), second(b, std::ios::binary);
    return first && second &&
           std::equal(std::istreambuf_iterator<char>(first), {}, std::istreambuf_iterator<char>(second));
  }

  TProgress &progress_;
  const TFtpUpload &upload_;
  const std::function<void(FtpState)> onState_;
  TFtpConnection own_;
  TFtpConnection::TParts &connection_;
  std::set<std::string> onTheWay_; // new files that don't have their name yet
  int64_t sentBefore_ = 0, sizes_ = 0;
  bool isConnected_ = false, isReplacing_ = false, isLastWord_ = false;
  std::optional<std::string> desktopProxy_;
  bool isProxyKnown_ = false;
  bool deletesFirst_ = false; // the server renames over no file
  TFtpResult result_;
};

void TFtpUpload::LogInAnonymously() {
  UserName = AnonymousUser;
  Password = "Kwidon@"; // the beginning of an address, as such logins expect
}

TJobHandle StartFtpUpload(TJobs &jobs, TFtpUpload upload, TFtpCallbacks callbacks) {
  return jobs.Start<TFtpResult>(
      [upload = std::move(upload), onState = std::move(callbacks.OnState)](TJob &job, TFtpResult &result) {
        result.State = FtpState::Error;
        result = TFtpSession(job, upload, [&](FtpState state) {
                   if (onState) job.Tell([state, tell = onState] { tell(state); });
                 }).Run();
      },
      {.OnEnd = std::move(callbacks.OnEnd), .OnProgress = std::move(callbacks.OnProgress)});
}

TFtpResult FtpUpload(const TFtpUpload &upload, TProgress &progress, TFtpConnection *connection) {
  return TFtpSession(progress, upload, {}, connection).Run();
}

TFtpResult FtpUploadTogether(const TFtpUpload &site, const std::vector<TFtpFile> &files, TProgress &progress,
                             TFtpConnection *connection) {
  return TFtpSession(progress, site, {}, connection).Run(files);
}

bool FtpDelete(const TFtpUpload &upload, TProgress &progress, TFtpConnection *connection) {
  return TFtpSession(progress, upload, {}, connection).Delete();
}

TFtpAddress ParseFTPURL(std::string_view url) {
  TFtpAddress address;
  if (!BeginsNoCase(url, "ftp://")) return address;
  // Its parts stand where those of a web address stand.
  const TUrlParts parts = ParseURL("http" + std::string(url.substr(3)));
  url.remove_prefix(6);
  const std::string_view server = url.substr(0, url.find('/'));
  if (const size_t at = server.rfind('@'); at != std::string_view::npos) {
    const std::string_view login = server.substr(0, at);
    const size_t colon = std::min(login.find(':'), login.size());
    address.User = HTTPDecode(login.substr(0, colon), true);
    if (colon < login.size()) address.Password = HTTPDecode(login.substr(colon + 1), true);
  }
  const std::string_view host = server.substr(server.rfind('@') + 1);
  address.Host = parts.Host;
  if (host.rfind(':') != std::string_view::npos && !host.ends_with(']'))
    address.Port = static_cast<int>(converttoint(parts.Port));
  address.Path = parts.Path.empty() ? "/" : HTTPDecode(parts.Path, true);
  return address;
}
