// Addresses of files of this machine that are still in a message when it is ready to leave.
#pragma once
#include <string>
#include <string_view>

struct TLocalAddress {
  std::string Address, Where; // the text around it
};

/// The first one in a page; empty when there is none. In what people read only the name of a file that exists counts:
/// somebody may well write about such addresses.
TLocalAddress FindLocalAddress(std::string_view html);
TLocalAddress FindLocalAddressInText(std::string_view text);

/// The page without what only its source shows, as remarks of colleagues, who has written it and from where it was saved. That
/// stays here. Comments that Outlook reads leave.
std::string PageWithoutNotes(std::string_view html);
