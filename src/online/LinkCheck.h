// Asks for every link of a message whether it leads anywhere, one after the other, without holding up the interface.
#pragma once
#include "message/MessageSnapshot.h"
#include "online/FtpUpload.h"
#include "online/InternetContext.h"
#include "online/InternetHttpRequest.h"
#include "session/Session.h"
#include <QTimer>
#include <functional>
#include <string>
#include <vector>

class TLinkCheck {
public:
  TLinkCheck(TSession &session, const TInternetContext &internet);

  /// The status of a web link, "-1" for one that can't be tested, else a text.
  std::function<void(size_t index, const std::string &result)> OnResult;
  std::function<void()> OnEnd;
  /// False when a check runs already.
  bool InitCheck(std::vector<std::string> addresses);
  void Cancel();

private:
  void NextCheck();
  void CheckWeb(const std::string &url);
  void TestFTPSiteAccess(const std::string &url);
  void CheckStateChange(TInternetHttpRequest &request, bool &abort);
  void Finish(const std::string &result);

  TSession &session_;
  const TInternetContext &internet_;
  std::vector<std::string> addresses_;
  size_t index_ = 0;
  bool running_ = false, timedOut_ = false;
  TInternetSession requests_;
  TInternetHttpRequest request_;
  TJobHandle ftp_;
  QTimer giveUp_, next_;
};

/// The address behind a link: the unsubscribe page of the service for the link that stands for it. Fields of the
/// recipient are still in it.
std::string AddressToCheck(const TMessageSnapshot &campaign, const std::string &url, const std::string &sender);
