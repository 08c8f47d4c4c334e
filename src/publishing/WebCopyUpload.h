// Publishes a campaign's web copy: the message as a page on the person's site, with what it shows and the values of those
// who get it now. Each send and each test has a folder of its own there, which no later one touches: its links show what
// was mailed as long as the site stands.
//
//   TWebCopyUpload copies(session);
//   copies.Try(order);     when it is planned or begins, while somebody can answer
//   copies.Publish(order); right before the first message, since the list may have changed
#pragma once
#include "message/WebCopyCode.h"
#include "online/FtpUpload.h"
#include "sending/SendOrder.h"
#include "session/Session.h"
#include <string>

class TWebCopyUpload {
public:
  explicit TWebCopyUpload(TSession &session) : session_(session) {}

  /// Asks for the login that the site may need, and makes sure that it runs the pages: no stranger must read the
  /// addresses there. Empty when all is well, else why not.
  std::string Try(const TSendOrder &order);
  /// Empty when the copies are whole on the site, else why not. Throws what stops a message from being built.
  std::string Publish(const TSendOrder &order);
  /// "Shop, ftp.shop.example/www/2012-5-31_14-5": who has published on the wrong site finds them there.
  std::string PlaceOf(const TSendOrder &order) const;

private:
  std::string WhyNotHere(const std::string &folder);
  TFtpResult Upload(const TSendOrder &order);
  void TakeNewLogin();

  TSession &session_;
  // As they were tried
  TUploadFtpSite site_;
  TFtpUpload login_;
  std::string denied_; // why the site doesn't take this login
  TWebCopyPageType type_ = TWebCopyPageType::wcptPHP;
};
