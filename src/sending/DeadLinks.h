// Links that would lead nowhere: "www.shop.example" without "https://", which mail programs look for on the person's own
// machine, the place of an unsubscribe link that nothing fills in, and what templates and the example campaign lead to.
#pragma once
#include "sending/SendDialogs.h"
#include "session/Session.h"
#include <map>
#include <string>
#include <vector>

std::vector<std::string> LinksWithoutProtocol(const TMessageContent &content);
/// "/shop" and "page.html" of a page that was made for a site, also in the texts for some people that the message shows.
std::vector<std::string> LinksWithoutBeginning(const TCampaign &campaign);

/// Nobody sees where a button leads: who has changed all texts of a template may still have these.
std::vector<std::string> SampleLinks(const TMessageContent &content);
/// The same in the texts for some people that the message shows, with the name of the text.
std::map<std::string, std::string> SampleLinksOfTexts(const TCampaign &campaign);

/// Whoever clicks the unsubscribe link writes to this address. Nothing when the link has another one already.
void UnsubscribeByMail(TCampaignDocument &campaign, const std::string &address);
/// Where people can always unsubscribe: by a mail to whom they answer, or to the sender, but not to an address of the example
/// campaign, which nobody reads.
std::string OwnAddress(const TCampaign &campaign);

/// Offers to mend what the program can mend. False when the person wants to do it by hand: the place is shown.
bool MendDeadLinks(TSession &session, TSendDialogs &dialogs);
