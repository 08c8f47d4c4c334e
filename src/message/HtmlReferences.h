// The places of a page that name something else: the links that are followed and the objects that are shown.
// All that collects, resolves or replaces addresses asks here, so that they agree on what an address is.
#pragma once
#include "message/HtmlParser.h"
#include <functional>
#include <optional>
#include <string>
#include <string_view>

enum class AddressPlace {
  Link,       // <a>, <area>
  FormAction, // <form>
  Object,     // pictures, backgrounds, style sheets, scripts, sounds
  StyleObject // "background-image: url(...)" in a style element, where "&" needs no escaping
};

/// Gets each address without escapes; returns what is to stand in the source instead, none when it stays.
using TAddressChanger = std::function<std::optional<std::string>(std::string_view address, AddressPlace place)>;
void ChangeAddresses(THTMLITEM &item, const TAddressChanger &change);

/// An address as the value of an attribute. "&" is written "&amp;" where it would be misread, with
/// `correctSeparator` everywhere.
std::string AddressInHtml(std::string_view address, bool correctSeparator);
/// An address inside "url(...)": what would end it is percent-encoded.
std::string AddressInStyle(std::string_view address);

/// Puts another address in the place of one, also where it stands in a text. Inside a longer address it stays.
std::string ReplaceAddress(std::string_view text, std::string_view address, std::string_view replacement);
std::string ReplaceAddressInHtml(std::string_view html, std::string_view address, std::string_view replacement,
                                 bool correctSeparator);
