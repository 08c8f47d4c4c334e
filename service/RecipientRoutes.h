// What the recipients of messages reach: followed links, the opening picture, the unsubscribe pages.
//
//   /qv/ev?...            a hit: leads to the link's address, or gives the picture of the opening
//   /qv/ub?...            asks, and unsubscribes when the person confirms by a post
//   /usb/<theme>/usb.htm  the pages alone, as the program shows them in its previews
#pragma once
#include "service/RecipientPages.h"
#include "service/Store.h"
#include "service/TrackedAddress.h"
#include "service/WebServer.h"

class TRecipientRoutes {
public:
  TRecipientRoutes(TStore &store, const TRecipientPages &pages) : store_(store), pages_(pages) {}
  void AddTo(TWebServer &server);

private:
  void Hit(const httplib::Request &request, httplib::Response &response);
  void Question(const httplib::Request &request, httplib::Response &response);
  void ShowPage(const httplib::Request &request, httplib::Response &response) const;
  void Follow(const TTrackedAddress &address, const std::string &registered, const TPageVisitor &visitor,
              httplib::Response &response) const;
  void NoLink(const TPageVisitor &visitor, httplib::Response &response) const;
  TStore &store_;
  const TRecipientPages &pages_;
};
