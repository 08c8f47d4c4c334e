// Somebody takes last month's newsletter out of his mailbox for the next one. Its links and its opening picture are those of one
// reader: whoever followed them in a new message would click, and unsubscribe, in his name.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// The address as it is for everybody: that by which people unsubscribe is the placeholder again, another one leads on without
/// naming a reader, and the opening picture is none. All else stays as it is.
std::string AddressForAll(std::string_view address);
/// What that other one is: a link of a letter, by its id at the online service.
struct TFormerLink {
  std::string Letter;
  int32_t Link;
};
std::optional<TFormerLink> FormerLinkOf(std::string_view address);
/// The same for each address in a text.
std::string TextForAll(std::string_view text);
