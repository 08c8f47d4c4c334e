// What the recipients of messages reach: followed links, the opening picture, the unsubscribe pages.
//
//   /qv/ev?...            a hit: leads to the link's address, or gives the picture of the opening
//   /qv/ub?...            asks, and unsubscribes when the person confirms by a post
//   /usb/<theme>/usb.htm  the pages alone, as the program shows them in its previews
#pragma once
#include "service/RecipientPages.h"
#include "service/Store.h"
#include "service/TrackedAddress.h"
#include "service/Visit.h"

class TRecipientRoutes {
public:
  TRecipientRoutes(const TStore &store, const TRecipientPages &pages) : store_(store), pages_(pages) {}

  TAnswer AnswerOf(const TVisit &visit) const;
  /// Instead of an answer whose hit must be kept, but could not be.
  TAnswer AskAgain(const TVisit &visit, const TAnswer &lost) const;

private:
  TAnswer Hit(const TVisit &visit) const;
  TAnswer Follow(const TTrackedAddress &address, const std::string &registered, const TVisit &visit) const;
  TAnswer Question(const TVisit &visit) const;
  TAnswer ShowPage(const TVisit &visit) const;
  TAnswer NoLink(const TVisit &visit) const;
  const TStore &store_;
  const TRecipientPages &pages_;
};
