// Somebody has changed the FTP sites while a campaign is open. Web copies name their site, and those of other companies' campaigns
// go on lying where they lay: their readers stand in them.
#pragma once
#include "session/UploadSites.h"
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class TSession;

/// Former names of sites, and present ones.
using TSiteNames = std::vector<std::pair<std::string, std::string>>;
std::string NameNow(const TSiteNames &renamed, std::string_view name);

/// Stores them, and has the web copies follow. A site on which another company publishes, and that has got another address or
/// login, stays as it was beside what it has become. Gives the names that those of the open campaign have. Throws as
/// TUploadSites::Save does.
TSiteNames StoreChangedSites(TSession &session, TUploadSites sites, TSiteNames renamed);
