// Whom pictures tell about recipients. "https://agency.example/logo.gif?{Email}" gives whoever wrote it the list, person by person,
// as mails are read. Mail programs load an address from more places than anybody can list, and read it in more ways: so every
// attribute with a value of the recipient counts that names a server, but for links and words that people read.
#pragma once
#include "message/MessageSnapshot.h"
#include <set>
#include <string>
#include <vector>

/// The servers. `html` is all that recipients may get beside the signature and the line about the web copy.
std::vector<std::string> HostsThatAreTold(std::string_view html, const TMessageSnapshot &campaign);
/// Those that an address names, as browsers read it: they drop tabs and line ends, and need no slashes.
std::set<std::string> HostsIn(std::string_view address);
/// From which a page loads something when it is read, whatever its addresses tell.
std::set<std::string> ServersOf(std::string_view html);
