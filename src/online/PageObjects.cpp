#include "online/PageObjects.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "online/HttpClient.h"
#include "online/IECache.h"
#include "online/ProxyAuthenticate.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <chrono>

namespace {
constexpr int64_t largestObject = 64 << 20;
} // namespace

/// Fetches on a worker with what was set when it was made.
class TPageObjects::TFetcher {
public:
  int timeout = 15000;
  bool skipCache = false;
  TLocalServers localServers;
  int64_t room = 0;
  TCredentials proxy;
  std::function<bool(const std::string &url)> canReach;

  void Fetch(TGetUrl &object, std::stop_token stop, TProgress &progress) {
    object = {object.Url};
    if (object.Url.empty() || TakeCopy(object) || !canReach(object.Url)) return;
    const auto start = std::chrono::steady_clock::now();
    const auto goOn = [&] { return std::chrono::steady_clock::now() - start < std::chrono::milliseconds(2 * timeout); };
    TRequestHttpParams params;
    params.Attempts = 1;
    params.Timeout = timeout;
    params.Proxy = proxy;
    params.LocalServers = localServers;
    params.LargestAnswer = std::min(room, largestObject);
    params.Stop = std::move(stop);
    int64_t done = 0, total = 0;
    params.OnProgress = [&](int64_t nowDone, int64_t nowTotal, std::string_view, bool &) {
      done = nowDone, total = nowTotal;
    };
    params.KeepWaiting = [&] { return progress.Step(done, total) && goOn(); };
    params.SetAddress(ParseURL(object.Url));
    const int status = RequestHttp(params);
    object.Status = status < 1000 ? status : -1;
    if (!goOn()) object.ErrorText = "Timeout";
    else if (status >= 1000) object.ErrorText = "[" + std::to_string(params.ErrorNumber) + "] " + params.ErrorText;
    if (!IsStatusError(object.Status)) object.Content = std::move(params.Content);
    room -= static_cast<int64_t>(object.Content.size());
  }

private:
  bool TakeCopy(TGetUrl &object) const {
    if (skipCache) return false;
    const std::optional<TCacheEntry> copy = TIECache().GetEntryInfo(object.Url);
    if (!copy) return false;
    try {
      object.Content = ReadFile(copy->LocalFileName);
    } catch (const EFileError &) {
      return false;
    }
    object.Status = 200;
    return true;
  }
};

TPageObjects::TFetcher TPageObjects::MakeFetcher() const {
  TFetcher fetcher;
  fetcher.timeout = session_.Options.TimeOut_Get;
  fetcher.skipCache = SkipCache;
  fetcher.room = Room;
  fetcher.localServers = TLocalServers::Of(session_.Account);
  fetcher.localServers.All = IsOnThisMachine(Page);
  fetcher.localServers.Network = !IsUnasked || LeadsToOwnNetwork(Page);
  fetcher.proxy = TProxyAuthenticate::InitProxyAuthenticate(session_.Folders.ApplicationData()).Authenticate();
  const bool connected = internet_.GetConnected();
  fetcher.canReach = [connected](const std::string &url) { return connected || IsOnThisMachine(url); };
  return fetcher;
}

bool TPageObjects::InitGet(const std::string &url, std::function<void(const TGetUrl &)> onGetDone) {
  if (busy_) return false;
  busy_ = true;
  TFetcher objects = MakeFetcher();
  const TMessageContent &message = session_.Campaign.Content;
  if (std::ranges::find(message.ObjList(), url) != message.ObjList().end()) // it names the object, and not the person
    objects.localServers.Network = IsTakenPage(message.SourceUrl()) && LeadsToOwnNetwork(message.SourceUrl());
  job_ = session_.Jobs.Start<TGetUrl>(
      [url, fetcher = std::move(objects)](TJob &job, TGetUrl &object) mutable {
        object.Url = url;
        fetcher.Fetch(object, job.Stop(), job);
      },
      {.OnEnd = [this, onGetDone = std::move(onGetDone)](const TGetUrl &object) {
        busy_ = false;
        if (onGetDone) onGetDone(object);
      }});
  return true;
}

int TPageObjects::MultipleGetUrl(std::vector<TGetUrl> &urls) {
  if (busy_) return Modal::Abort;
  if (urls.empty()) return Modal::None;
  busy_ = true;
  wasStopped_ = false;
  auto fetchAll = [&, fetcher = MakeFetcher()](TProgress &progress) mutable {
    for (TGetUrl &object : urls) {
      progress.Say(ShortDisplayUrl(object.Url));
      if ((wasStopped_ = !progress.Step(0, 0))) return;
      fetcher.Fetch(object, {}, progress);
    }
    wasStopped_ = !progress.Step(0, 0);
  };
  try {
    session_.Ask.RunWithProgress(Loc("qsGetObjects"), true, fetchAll);
  } catch (...) {
    busy_ = false;
    throw;
  }
  busy_ = false;
  return wasStopped_ || IsStatusError(urls.back().Status) ? Modal::Abort : Modal::Ok;
}
