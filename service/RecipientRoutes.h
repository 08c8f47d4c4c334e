// What the recipients of messages reach: followed links, the opening picture, the unsubscribe pages.
//
//   /qv/ev?...            a hit: leads to the link's address, or gives the picture of the opening
//   /qv/ub?...            asks the person before it unsubscribes
//   /usb/<theme>/usb.htm  the pages alone, as the program shows them in its previews
//
// Programs that check mails follow every link, so only a post unsubscribes: from the page that both kinds of unsubscribe
// links open, or from a mail program that has a button of its own for it.
#pragma once
#include "service/LinkTarget.h"
#include "service/RecipientPages.h"
#include "service/Store.h"
#include "service/Visit.h"
#include "shared/TrackedAddress.h"

class TRecipientRoutes {
public:
  TRecipientRoutes(TStore &store, const TRecipientPages &pages) : store_(store), pages_(pages) {}

  TVisitAnswer AnswerOf(const TVisit &visit) const;

private:
  /// Without a recipient when the address doesn't prove that it was sent to him.
  std::optional<TTrackedAddress> ReadAddress(const TVisit &visit) const;
  TVisitAnswer Hit(const TVisit &visit) const;
  /// Where a hit leads; none when its own address isn't the registered one.
  static std::optional<TLinkTarget> TargetOf(const TTrackedAddress &address, const std::string &registered);
  TVisitAnswer Question(const TVisit &visit) const;
  std::optional<TRegisteredLink> LinkOfQuestion(const TTrackedAddress &address) const;
  TVisitAnswer Unsubscribe(const TVisit &visit, TPageVisitor visitor, const TTrackedAddress &address,
                           const TRegisteredLink &link, Confirmation confirmation) const;
  TVisitAnswer ShowPage(const TVisit &visit) const;
  TVisitAnswer NoLink(const TVisit &visit) const;
  TStore &store_;
  const TRecipientPages &pages_;
};
