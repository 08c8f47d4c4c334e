// The addresses at the online service that stand in a sent message instead of the links, the opening picture
// and the unsubscribe link. They are made in two steps: a marked form that names campaign and link and can
// stand in a prepared message, and the final address with the recipient's part.
//
//   "¤TRK¤" ... "¤/TRK¤"   encloses a marked link
//   "¤USB1-¤", "¤USB2-¤"   an unsubscribe link of the service, plain or with confirmation
//   "¤PARAMS¤"             what follows are fields that belong to the link's own address
//
// The relay takes an older form, which carries the link's own address.
#pragma once
#include "message/MessageSnapshot.h"
#include <string>
#include <string_view>

constexpr std::string_view MarkedLinkStart = "¤TRK¤", MarkedLinkEnd = "¤/TRK¤";

/// "&amp;" or "&".
std::string_view LinkSeparator(const TMessageSnapshot &campaign);

/// The marked form of a link; the opening picture has no address and the id -1.
std::string GetTRKURL(const TMessageSnapshot &campaign, std::string_view url, int32_t linkId, bool withMarkers,
                      bool unsubscribe);

enum class AddressPart { Address = 0, Language = 1, Recipient = 2, Whole = 3 };

/// The final address of a marked link (without its outer markers). A digest that is no placeholder is
/// percent-encoded. `language` is the recipient's code.
std::string GetTRKURLFinal(const TMessageSnapshot &campaign, std::string_view marked, std::string_view email,
                           std::string_view md5, std::string_view language, AddressPart part);

/// The marked unsubscribe address of the header; empty when the campaign has none.
std::string GetBuildUSBLink(const TMessageSnapshot &campaign);
