#include "online/FtpUpload.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "online/HttpClient.h"
#include "online/Transfer.h"
#include "shared/Machine.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace {

/// The answer to one request on the control connection.
struct TFtpReply {
  CURLcode result = CURLE_OK;
  std::string text; // the last line

  bool Ok() const { return result == CURLE_OK; }
  bool Stopped() const { return result == CURLE_ABORTED_BY_CALLBACK; }
  /// The server spoke, and refused: trying in another way may help.
  bool Refused() const {
    return result == CURLE_QUOTE_ERROR || result == CURLE_UPLOAD_FAILED || result == CURLE_REMOTE_ACCESS_DENIED;
  }
};

class TFtpSession {
public:
  TFtpSession(TProgress &progress, const TFtpUpload &upload, std::function<void(FtpState)> onState)
      : progress_(progress), upload_(upload), onState_(std::move(onState)) {}

  TFtpResult Run() {
    result_.State = FtpState::Error;
    // An address with encoded line ends would send commands of its own.
    for (const std::string &part :
         {upload_.HostName, upload_.FtpProxyServer, upload_.UserName, upload_.Password, upload_.ftpFile})
      if (TrimCtrlChars(part) != part) {
        result_.LastFtpError = NetErrorText(CURLE_URL_MALFORMAT);
        Tell(result_.State);
        return result_;
      }
    for (int attempt = 0; attempt < upload_.NbRetries && result_.State == FtpState::Error; ++attempt)
      result_.State = Attempt();
    if (result_.State == FtpState::Done && upload_.TestWebAccess && !upload_.TestOnly) result_.State = CheckWeb();
    Tell(result_.State);
    return result_;
  }

private:
  void Tell(FtpState state) {
    if (onState_) onState_(state);
  }

  FtpState Attempt() {
    Tell(FtpState::Opening);
    Tell(FtpState::Connecting);
    const TFtpReply reply = upload_.TestOnly ? Test() : Upload();
    result_.LastFtpError = reply.text.empty() ? NetErrorText(reply.result) : reply.text;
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

  TFtpReply Upload() {
    const std::string name = FileNameOf(upload_.ftpFile), beside = name + ".part";
    const std::string rename = "RNFR " + beside, to = "RNTO " + name;
    TFtpReply reply = Put(beside, {rename, to});
    if (!reply.Refused()) return reply;
    // Some servers rename over no file: then the old one goes first, now that the new one is there.
    if (reply.result == CURLE_QUOTE_ERROR && (reply = Command({"DELE " + name, rename, to})).Ok()) return reply;
    if (!reply.Refused()) return reply;
    if (reply = Put(name, {}); reply.Ok()) Command({"DELE " + beside});
    return reply;
  }

  TFtpReply Put(const std::string &name, const std::vector<std::string> &commands) {
    std::ifstream file(upload_.localFile, std::ios::binary);
    if (!file) throw EFileError(upload_.localFile, ENOENT);
    const int64_t size = FileSize(upload_.localFile);
    TTransfer transfer;
    SetUp(transfer, FolderOf(upload_.ftpFile) + name);
    transfer.Set(CURLOPT_UPLOAD, 1L);
    transfer.Set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(size));
    transfer.Set(CURLOPT_FTP_CREATE_MISSING_DIRS, static_cast<long>(CURLFTP_CREATE_DIR_RETRY));
    transfer.SetBody(file);
    const TCommands after(commands);
    transfer.Set(CURLOPT_POSTQUOTE, after.list.get());
    bool uploading = false;
    transfer.OnStep = [&] {
      if (transfer.Sent() > 0 && !std::exchange(uploading, true)) Tell(FtpState::Uploading);
      return progress_.Step(transfer.Sent(), size);
    };
    const TFtpReply reply = Exchange(transfer);
    if (reply.Ok()) Tell(FtpState::Uploaded);
    return reply;
  }

  TFtpReply Command(const std::vector<std::string> &commands) {
    TTransfer transfer;
    SetUp(transfer, FolderOf(upload_.ftpFile));
    transfer.Set(CURLOPT_NOBODY, 1L);
    const TCommands after(commands);
    transfer.Set(CURLOPT_POSTQUOTE, after.list.get());
    return Exchange(transfer);
  }

  struct TCommands {
    explicit TCommands(const std::vector<std::string> &commands) {
      for (const std::string &command : commands) list.reset(curl_slist_append(list.release(), command.c_str()));
    }
    std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> list{nullptr, curl_slist_free_all};
  };

  void SetUp(TTransfer &transfer, const std::string &path) const {
    const bool viaProxy = !upload_.FtpProxyServer.empty();
    std::string url = "ftp://" + (viaProxy ? upload_.FtpProxyServer : upload_.HostName) + ":" +
                      std::to_string(viaProxy ? upload_.FtpProxyPort : upload_.Port) + "/";
    // "%2F" makes a path absolute: without it, it begins in the folder of the login.
    url +=
        path.starts_with('/') ? "%2F" + HTTPEncode(std::string_view(path).substr(1), false) : HTTPEncode(path, false);
    transfer.SetUrl(url, progress_.Stop());
    transfer.Set(CURLOPT_PROTOCOLS_STR, "ftp");
    transfer.Set(CURLOPT_USERNAME, viaProxy ? upload_.UserName + "@" + upload_.HostName : upload_.UserName);
    transfer.Set(CURLOPT_PASSWORD, upload_.Password);
    transfer.Set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(upload_.Timeout));
    transfer.Set(CURLOPT_TRANSFERTEXT, upload_.Binary ? 0L : 1L);
    transfer.Set(CURLOPT_FTP_SKIP_PASV_IP, 1L);
    if (!upload_.Passive) transfer.Set(CURLOPT_FTPPORT, "-");
    if (upload_.DirectConnection || viaProxy) transfer.Set(CURLOPT_PROXY, "");
    transfer.SetProxyLogin(upload_.ProxyHttp);
    if (upload_.LocalServers) transfer.KeepTo(*upload_.LocalServers);
    // Else the farewell would wait for a silent server where nobody can stop it.
    transfer.Set(CURLOPT_FORBID_REUSE, 1L);
  }

  TFtpReply Exchange(TTransfer &transfer) {
    TFtpReply reply;
    bool connected = false;
    transfer.OnHeader = [&](std::string_view line) {
      if (!std::exchange(connected, true)) Tell(FtpState::Connected);
      if (!line.starts_with("221")) reply.text = Trim(line); // a farewell says nothing
    };
    const std::chrono::milliseconds silence(upload_.Timeout);
    reply.result = transfer.Run(progress_.Stop(), {silence, silence});
    return reply;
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
    TDownload download;
    params.FileName = download.path;
    Tell(FtpState::WebDownloading);
    const int status = RequestHttp(params);
    if (status == HttpResult::NotSent) return FtpState::WebCancelled;
    if (status != 200) return FtpState::WebError;
    Tell(FtpState::WebComparing);
    result_.WebAccess = SameContent(upload_.localFile, download.path) ? WebAccess::Same : WebAccess::Different;
    Tell(FtpState::WebClosed);
    return FtpState::Done;
  }

  /// A free name in the temporary folder, whose file goes in the end.
  struct TDownload {
    std::string path = (std::filesystem::temp_directory_path() / "!uplXXXXXX").string();
    TDownload() {
      const int handle = mkstemp(path.data());
      if (handle < 0) throw EFileError(path, errno);
      close(handle);
    }
    ~TDownload() { unlink(path.c_str()); }
  };

  static bool SameContent(const std::string &a, const std::string &b) {
    if (FileSize(a) != FileSize(b)) return false;
    std::ifstream first(a, std::ios::binary), second(b, std::ios::binary);
    return first && second &&
           std::equal(std::istreambuf_iterator<char>(first), {}, std::istreambuf_iterator<char>(second));
  }

  TProgress &progress_;
  const TFtpUpload &upload_;
  const std::function<void(FtpState)> onState_;
  TFtpResult result_;
};

} // namespace

void TFtpUpload::LogInAnonymously() {
  UserName = "anonymous";
  Password = "Kwidon@" + GetHostName(); // an address, as such logins expect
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

TFtpResult FtpUpload(const TFtpUpload &upload, TProgress &progress) { return TFtpSession(progress, upload, {}).Run(); }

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
