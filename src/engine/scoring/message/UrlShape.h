// The signature of a web address: the shape of its host, its ending as it is, the shape of the rest.
#pragma once
#include "engine/scoring/reading/BlockUrl.h"

/// "example" for "example.com".
TBlock WithoutEnding(TBlock domain);
/// What stands behind the host.
TBlock AfterHost(const TBlockUrl &url);
/// The ending that the section "TLD" knows ("com", "co.uk"), empty when it knows none.
void ExtractUrlTld(TBlock url, const TLsDico *dico, TBlock &ending);
/// Empty for addresses that lead elsewhere than to the web.
void GetAdnFromUrl(const TBlockUrl &url, const TLsDico *dico, std::string &adn);
