// Asks for every link of a message whether it leads anywhere, many at a time, without holding up the interface.
#pragma once
#include "online/FtpUpload.h"
#include "online/InternetContext.h"
#include "online/InternetHttpRequest.h"
#include "session/Session.h"
#include <QTimer>
#include <functional>
#include <memory>
#include <string>
#include <vector>

class TLinkCheck {
public:
  TLinkCheck(TSession &session, const TInternetContext &internet);
  ~TLinkCheck();

  /// The status of a web link, "-1" for one that can't be tested, else a text. They come as servers answer.
  std::function<void(size_t index, const std::string &result)> OnResult;
  std::function<void()> OnEnd;
  /// False when a check runs already.
  bool InitCheck(std::vector<std::string> addresses);
  bool Running() const { return running_; }
  /// Ends it without a further event; not to be called from one.
  void Cancel();

private:
  class TAsking;
  void StartNext(TAsking &asking);
  void Finish(TAsking &asking, const std::string &result);

  TSession &session_;
  const TInternetContext &internet_;
  std::vector<std::string> addresses_;
  size_t next_ = 0, finished_ = 0;
  bool running_ = false;
  TInternetSession requests_;
  TCredentials proxyLogin_;
  TLocalServers localServers_;
  std::vector<std::unique_ptr<TAsking>> asking_; // each asks for one link after the other
};
