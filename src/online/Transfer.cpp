#include "online/Transfer.h"
#include "online/DesktopProxy.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>

using namespace std::chrono_literals;

namespace {

using TTransferClock = std::chrono::steady_clock;

void InitCurlOnce() {
  static const CURLcode done = curl_global_init(CURL_GLOBAL_DEFAULT);
  if (done != CURLE_OK) throw std::bad_alloc();
}

} // namespace

TTransfer::TTransfer() {
  InitCurlOnce();
  easy_.reset(curl_easy_init());
  if (!easy_) throw std::bad_alloc();
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_QUICK_EXIT, 1L); // a name server that doesn't answer holds nobody up when the program closes
  Set(CURLOPT_CONNECTTIMEOUT_MS, 30000L);
  Set(CURLOPT_BUFFERSIZE, 64L * 1024);
  Set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  // Where a company keeps the certificates that it signed itself.
  if (const char *file = std::getenv("SSL_CERT_FILE")) Set(CURLOPT_CAINFO, file);

  Set(CURLOPT_HEADERFUNCTION, &TTransfer::TakeHeader);
  Set(CURLOPT_HEADERDATA, this);
  Set(CURLOPT_WRITEFUNCTION, &TTransfer::TakeData);
  Set(CURLOPT_WRITEDATA, this);
}

std::string TTransfer::TextInfo(CURLINFO info) const {
  const char *text = Info<const char *>(info);
  return text ? text : "";
}

void TTransfer::SetUrl(const std::string &url, const std::stop_token &stop) {
  SetUrl(url);
  if (const auto proxy = DesktopProxyFor(url, stop)) Set(CURLOPT_PROXY, *proxy);
}

void TTransfer::AddHeader(const std::string &line) {
  if (line.empty()) return;
  curl_slist *longer = curl_slist_append(headers_.get(), line.c_str());
  if (!longer) throw std::bad_alloc();
  headers_.release();
  headers_.reset(longer);
}

void TTransfer::AddHeaders(std::string_view lines) {
  for (const std::string &line : ParseTokens(lines, "\r\n")) AddHeader(line);
}

void TTransfer::SetProxyLogin(const TCredentials &login) {
  if (login.userName.empty()) return;
  Set(CURLOPT_PROXYUSERNAME, login.userName);
  Set(CURLOPT_PROXYPASSWORD, login.password);
  Set(CURLOPT_PROXYAUTH, CURLAUTH_ANY);
}

void TTransfer::SetBody(std::istream &body) {
  body_ = &body;
  Set(CURLOPT_READFUNCTION, &TTransfer::GiveBody);
  Set(CURLOPT_READDATA, this);
  Set(CURLOPT_SEEKFUNCTION, &TTransfer::SeekBody);
  Set(CURLOPT_SEEKDATA, this);
  SeekBody(this, 0, SEEK_SET);
}

CURLcode TTransfer::Run(const std::stop_token &stop, TSilence silence, TOpenConnections *connections) {
  failure_ = nullptr;
  Set(CURLOPT_HTTPHEADER, headers_.get());
  TOpenConnections own;
  TOpenConnections &used = connections ? *connections : own;
  CURLM *const multi = used.Take();
  curl_multi_add_handle(multi, Handle());
  const CURLcode result = Drive(multi, stop, silence);
  curl_multi_remove_handle(multi, Handle());
  used.Return(multi);
  if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
  return result;
}

CURLcode TTransfer::Drive(CURLM *multi, const std::stop_token &stop, TSilence silence) {
  const std::stop_callback wake(stop, [multi] { curl_multi_wakeup(multi); });
  auto lastMove = TTransferClock::now();
  int64_t lastCount = -1;
  while (!stop.stop_requested()) {
    int running = 0;
    curl_multi_perform(multi, &running);
    if (!Step()) return CURLE_ABORTED_BY_CALLBACK;
    if (running == 0) {
      int left = 0;
      const CURLMsg *message = curl_multi_info_read(multi, &left);
      return message ? message->data.result : CURLE_FAILED_INIT;
    }
    const int64_t count = Sent() + Received() + Info<long>(CURLINFO_HEADER_SIZE) + Info<long>(CURLINFO_REQUEST_SIZE);
    const bool connecting = Info<curl_off_t>(CURLINFO_PRETRANSFER_TIME_T) == 0; // has a limit of its own
    const auto now = TTransferClock::now();
    if (count != lastCount || connecting) lastMove = now;
    lastCount = count;
    const auto limit = Sent() < ToSend() ? silence.sending : silence.receiving;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(lastMove + limit - now);
    if (limit > 0ms && left <= 0ms) return CURLE_OPERATION_TIMEDOUT;
    curl_multi_poll(multi, nullptr, 0,
                    static_cast<int>((limit > 0ms ? std::min<std::chrono::milliseconds>(left, 1s) : 1s).count()),
                    nullptr);
  }
  return CURLE_ABORTED_BY_CALLBACK;
}

bool TTransfer::Step() {
  try {
    return !OnStep || OnStep();
  } catch (...) {
    failure_ = std::current_exception();
    return false;
  }
}

TOpenConnections::~TOpenConnections() {
  for (CURLM *multi : idle_) curl_multi_cleanup(multi);
}

CURLM *TOpenConnections::Take() {
  const std::lock_guard lock(mutex_);
  if (idle_.empty()) {
    CURLM *const multi = curl_multi_init();
    if (!multi) throw std::bad_alloc();
    return multi;
  }
  CURLM *const multi = idle_.back();
  idle_.pop_back();
  return multi;
}

void TOpenConnections::Return(CURLM *multi) {
  const std::lock_guard lock(mutex_);
  idle_.push_back(multi);
}

size_t TTransfer::Take(const std::function<void(std::string_view)> &taker, std::string_view bytes) {
  try {
    if (taker) taker(bytes);
    return bytes.size();
  } catch (...) {
    failure_ = std::current_exception();
    return bytes.size() + 1; // any other number than what came ends the exchange
  }
}

size_t TTransfer::TakeHeader(char *bytes, size_t size, size_t count, void *self) {
  auto &transfer = *static_cast<TTransfer *>(self);
  return transfer.Take(transfer.OnHeader, {bytes, size * count});
}

size_t TTransfer::TakeData(char *bytes, size_t size, size_t count, void *self) {
  auto &transfer = *static_cast<TTransfer *>(self);
  return transfer.Take(transfer.OnData, {bytes, size * count});
}

size_t TTransfer::GiveBody(char *bytes, size_t size, size_t count, void *self) {
  std::istream &body = *static_cast<TTransfer *>(self)->body_;
  try {
    body.read(bytes, static_cast<std::streamsize>(size * count));
  } catch (...) {
    return CURL_READFUNC_ABORT;
  }
  return body.bad() ? CURL_READFUNC_ABORT : static_cast<size_t>(body.gcount());
}

int TTransfer::SeekBody(void *self, curl_off_t offset, int) {
  std::istream &body = *static_cast<TTransfer *>(self)->body_;
  body.clear();
  body.seekg(offset);
  return body.good() ? CURL_SEEKFUNC_OK : CURL_SEEKFUNC_FAIL;
}

std::string NetErrorText(int curlCode) {
  switch (curlCode) {
  case CURLE_OK: return "";
  case CURLE_COULDNT_RESOLVE_HOST: return Loc("qsNetErrorHost");
  case CURLE_COULDNT_RESOLVE_PROXY:
  case CURLE_PROXY: return Loc("qsNetErrorProxy");
  case CURLE_COULDNT_CONNECT: return Loc("qsNetErrorConnect");
  case CURLE_OPERATION_TIMEDOUT: return Loc("qsNetErrorTimeout");
  case CURLE_PEER_FAILED_VERIFICATION: return Loc("qsNetErrorCertificate");
  case CURLE_SSL_CONNECT_ERROR: return Loc("qsNetErrorSecure");
  case CURLE_GOT_NOTHING:
  case CURLE_PARTIAL_FILE:
  case CURLE_SEND_ERROR:
  case CURLE_RECV_ERROR: return Loc("qsNetErrorBroken");
  case CURLE_LOGIN_DENIED:
  case CURLE_REMOTE_ACCESS_DENIED: return Loc("qsNetErrorLogin");
  case CURLE_ABORTED_BY_CALLBACK: return Loc("qsNetErrorStopped");
  default: return LocFormat("qsNetErrorOther", curl_easy_strerror(static_cast<CURLcode>(curlCode)));
  }
}
