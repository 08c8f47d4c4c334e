#include "online/SilentServers.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"

void TSilentServers::Note(const std::string &server, const std::string &why) {
  const std::lock_guard lock(mutex_);
  servers_.emplace(LowerText(server), why.empty() ? Loc("qsUpdateUnreachable") : why);
}

std::string TSilentServers::Why(const std::string &server) const {
  const std::lock_guard lock(mutex_);
  const auto found = servers_.find(LowerText(server));
  return found == servers_.end() ? "" : found->second;
}

std::string ServerOf(const TUrlParts &address) { return address.Host + ":" + address.Port; }

int RequestHttp(TRequestHttpParams &params, TSilentServers *silent) {
  if (!silent) return RequestHttp(params);
  const std::string server = params.Host + ":" + params.Port;
  if (const std::string why = silent->Why(server); !why.empty()) {
    params.ErrorText = why;
    return HttpResult::NotExchanged;
  }
  params.Attempts = 1;
  const int status = RequestHttp(params);
  // A login that nobody gives, a filter that lets nothing through and a wrong key stay as they are too.
  constexpr int wrongKey = 403;
  if (status == wrongKey) silent->Note(server, Loc("qsServiceSecretUnknown"));
  else if (status == HttpResult::NotExchanged || status == HttpResult::NoCredentials || params.Filtered)
    silent->Note(server, params.Filtered ? Loc(params.Content) : params.ErrorText);
  return status;
}
