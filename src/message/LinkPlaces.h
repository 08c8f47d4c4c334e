// Where the links of a page stand. What is known of a link is known by its address, and in most newsletters logo, button and
// "unsubscribe" lead to the same one. So the place by which people unsubscribe gets an address of its own, which leads to the
// same page: "https://shop.example" becomes "https://shop.example#unsubscribe-link". No other link has it, in this
// message or in the next, and the text version says it where the HTML does.
#pragma once
#include "message/LanguageRules.h"
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct TLinkPlace {
  std::string Address, Text; // as the page has it; what the link says, or the name of its picture
  bool IsPicture = false;
};
/// In the order of the page.
std::vector<TLinkPlace> LinkPlaces(std::string_view html);
/// The page with another address at one of these places.
std::string WithAddressAt(std::string_view html, size_t place, std::string_view address, bool correctSeparator);

/// What a build replaces by the recipient's own unsubscribe link.
constexpr std::string_view UnsubscribePlaceholder = "http://YourUnsubscribeLink";
/// A text of the program in the language of the pages that people see.
std::string LocOfPages(const TAutoLanguage &pages, std::string_view key);
/// What the program writes there.
std::string UnsubscribeWords(const TAutoLanguage &pages);
/// The address of a mail by which people unsubscribe.
std::string MailToUnsubscribe(const std::string &address);
bool IsMailToUnsubscribe(std::string_view link);
/// Of such a link.
std::string AddressOfMail(std::string_view link);
/// In a message: people write from other addresses, too, so the mail names its reader, and proves it. `separator` is "&" or
/// "&amp;".
std::string MailOfReader(std::string_view mailTo, const TAutoLanguage &pages, std::string_view separator);
/// Each such link in HTML or a text version gives way to what `change` makes of it.
std::string WithMailsToUnsubscribe(std::string text, const std::function<std::string(const std::string &link)> &change);

/// An address for the one place that unsubscribes. The placeholder and one that is made already stay.
std::string AddressToUnsubscribe(std::string_view address);
bool IsAddressToUnsubscribe(std::string_view address);
/// The address that the place had before.
std::string AddressBeforeUnsubscribing(std::string_view address);
/// No page has this one: by it the list of links keeps the unsubscribe link of a former message.
std::string AddressOfFormer(std::string_view address, int32_t linkId);
