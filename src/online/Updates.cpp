/*
 * Finds out from the answer of the service whether a newer version is offered, and fetches its
 * file in a job. ReadUpdateAnswer fills a TUpdate, which DownloadUpdate takes; the file counts
 * only when its SHA-256 is the announced one. The result then has either the path or an error, and
 * neither when the job was stopped.
 */
#include "online/Updates.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "online/ProxyAuthenticate.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Logs.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <QCryptographicHash>
#include <QFile>
#include <array>
#include <charconv>
#include <filesystem>

namespace {

constexpr int DownloadTimeout = 60'000; // milliseconds in which nothing moves

using TNumbers = std::array<int, 4>;

/// Missing parts are 0.
std::optional<TNumbers> NumbersOf(std::string_view version) {
  TNumbers numbers{};
  const std::vector<std::string> parts = StringToList(version, '.');
  if (parts.size() > numbers.size()) return std::nullopt;
  // Each part must be a number to its last character: "2.10" gives 2, 10, 0, 0, while "2.1b" and a
  // version of five parts give nothing.
  for (size_t i = 0; i < parts.size(); ++i) {
    const char *end = parts[i].data() + parts[i].size();
    if (const auto [stop, error] = std::from_chars(parts[i].data(), end, numbers[i]);
        error != std::errc() || stop != end)
      return std::nullopt;
  }
  return numbers;
}

std::string DigestOf(const std::string &path) {
  QFile file(QString::fromStdString(path));
  QCryptographicHash hash(QCryptographicHash::Sha256);
  // Empty when the file can't be read, which Download must not mistake for a match.
  if (!file.open(QIODevice::ReadOnly) || !hash.addData(&file)) return "";
  return hash.result().toHex().toStdString();
}

/// A new folder each time, so that nothing that lies there is taken for the update.
std::string PrivateFolder(const std::string &applicationData) {
  namespace fs = std::filesystem;
  const std::string folder = applicationData + "Updates/";
  std::error_code ignored;
  // It may not exist yet, so an error here doesn't matter. The permissions below do: that call
  // throws when it fails.
  fs::remove_all(folder, ignored);
  ForcePath(folder);
  fs::permissions(folder, fs::perms::owner_all);
  return folder;
}

void Download(TJob &job, const TUpdate &update, const std::string &applicationData, TRequestHttpParams request,
              TDownloadedUpdate &result) {
  if (update.Url.empty()) {
    result.Error = LocFormat("qsUpdateNoFile", update.Version);
    return;
  }
  request.FileName = PrivateFolder(applicationData) + GetFileName(UrlToFilename(update.Url));
  request.SetAddress(ParseURL(update.Url));
  request.Timeout = DownloadTimeout;
  ConnectToJob(request, job);
  const int status = RequestHttp(request);
  if (status != 200) {
    // What has arrived until then is no whole file. After a stop nothing is told, as the person
    // wanted it.
    DeleteFile(request.FileName);
    if (job.Stop().stop_requested()) return;
    const std::string reason = request.ErrorText.empty() ? std::to_string(status) : request.ErrorText;
    result.Error = request.Filtered ? Loc("qsUpdateBlocked") : LocFormat("qsUpdateFailed", reason);
    return;
  }
  // The test for an empty digest comes first: an unreadable file gives an empty one as well, and
  // the two would be equal.
  if (update.Sha256.empty() || !EqualNoCase(DigestOf(request.FileName), update.Sha256)) {
    DeleteFile(request.FileName);
    result.Error = Loc("qsUpdateDamaged");
    return;
  }
  MemMajHisto(applicationData, request.FileName);
  result.File = request.FileName;
}

} // namespace

UpdateState ReadUpdateAnswer(const TTrackingAnswer &answer, const TVersion &installed, TUpdate &update) {
  if (answer.Result != TrackingResult::Done) return UpdateState::Unreachable;
  // The answer has bare lines of keys and values; the section in front lets TIni find them.
  const TIni lines("[Update]\n" + answer.AnswerText);
  const auto value = [&](const char *key) { return lines.ReadString("Update", key); };
  const std::optional<TNumbers> offered = NumbersOf(value("version"));
  if (!offered || value("version").empty()) return UpdateState::Unreachable;
  // Arrays compare part by part as numbers, so 2.10 is newer than 2.9.5, which a comparison of
  // texts would get wrong. The same version is Current. `update` is written only for a newer one.
  if (*offered <= TNumbers{installed.Major, installed.Minor, installed.Release, installed.Build})
    return UpdateState::Current;
  update = {value("version"), value("url"), value("sha256")};
  return UpdateState::Newer;
}

TJobHandle DownloadUpdate(TSession &session, const TUpdate &update, TJobCallbacks<TDownloadedUpdate> callbacks) {
  const std::string data = session.Folders.ApplicationData();
  TRequestHttpParams request;
  request.Proxy = TProxyAuthenticate::InitProxyAuthenticate(data).Authenticate();
  // The job gets copies of all it needs and doesn't touch the session from its thread. Download
  // takes the request by value, as it fills in the address and file name.
  return session.Jobs.Start<TDownloadedUpdate>(
      [update, data, request](TJob &job, TDownloadedUpdate &result) { Download(job, update, data, request, result); },
      std::move(callbacks));
}
