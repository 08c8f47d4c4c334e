// The places of a page that name something else: the links that are followed and the objects that are shown.
// All that collects, resolves or replaces addresses asks here, so that they agree on what an address is.
#pragma once
#include "message/HtmlParser.h"
#include <functional>
#include <optional>
#include <string>
#include <string_view>

enum class AddressPlace {
  Link,        // <a>, <area>
  FormAction,  // <form>
  OutlookLink, // a link that only Outlook reads; the page shows others the same one
  Object,      // pictures, backgrounds, style sheets, scripts, sounds
  StyleObject, // "url(...)" of a picture in a style, where "&" needs no escaping
  StyleSource  // the same of a font or another style sheet
};
inline bool IsLink(AddressPlace place) { return place <= AddressPlace::OutlookLink; }
inline bool IsInStyle(AddressPlace place) { return place >= AddressPlace::StyleObject; }

/// Gets each address without escapes; returns what is to stand in the source instead, none when it stays.
using TAddressChanger = std::function<std::optional<std::string>(std::string_view address, AddressPlace place)>;
/// Styles are read in their elements and attributes, pictures for different screens ("srcset") one by one, and the
/// blocks of a comment that Outlook shows ("<!--[if mso]>") as the HTML that they hold.
void ChangeAddresses(THTMLITEM &item, const TAddressChanger &change);
/// The same for a whole page.
std::string ChangeAddressesOf(std::string_view html, const TAddressChanger &change);

/// A new address in the form that its place needs.
std::string AddressAt(AddressPlace place, std::string_view address, bool correctSeparator);
/// An address as the value of an attribute. "&" is written "&amp;" where it would be misread, with
/// `correctSeparator` everywhere.
std::string AddressInHtml(std::string_view address, bool correctSeparator);
/// An address inside "url(...)": what would end it is percent-encoded.
std::string AddressInStyle(std::string_view address);

/// Puts another address in the place of one, also where it stands in a text. Inside a longer address it stays.
std::string ReplaceAddress(std::string_view text, std::string_view address, std::string_view replacement);
std::string ReplaceAddressInHtml(std::string_view html, std::string_view address, std::string_view replacement,
                                 bool correctSeparator);
