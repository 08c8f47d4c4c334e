// What the calls of HttpClient.h share: an exchange set up from the record of a call, whose answer is read
// into that record; and trying again.
#pragma once
#include "online/AnswerBody.h"
#include "online/HttpClient.h"
#include "online/Transfer.h"

class THttpExchange {
public:
  /// `fileName`: where a successful body goes; it stays in Body until the caller commits it.
  THttpExchange(THttpParams &params, const std::string &path, const std::string &fileName = "");
  /// Make it a post, whose progress tells of sending first, then of reading.
  void SetBody(std::istream &body, int64_t size);
  void SetForm(curl_mime *form);
  /// The status or one of HttpResult.
  int Run(TTransfer::TSilence silence);
  /// Doing it again could repeat what the server did.
  bool RequestLeft() const { return Transfer.Info<long>(CURLINFO_REQUEST_SIZE) > 0; }

  TTransfer Transfer;
  std::string Headers;
  TAnswerBody Body;

private:
  void TakeHeader(std::string_view line);
  bool ReportProgress();
  bool Tell(int64_t done, int64_t total, std::string_view marker = "");
  int Conclude(CURLcode result);

  THttpParams &params_;
  std::string fileName_;
  bool posts_ = false, sending_ = false;
  int64_t told_ = -1;
};

std::string RequestAddress(const THttpParams &params, std::string_view path);

/// One more attempt helps only where there was no whole exchange, and only when it repeats nothing.
struct THttpAttempt {
  int Result = HttpResult::NotExchanged;
  bool MayRepeat = false;
};
/// With a second between the attempts.
int TryAgain(int attempts, const std::stop_token &stop, const std::function<THttpAttempt()> &attempt);
