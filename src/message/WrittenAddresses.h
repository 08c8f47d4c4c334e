// Addresses of links as people write them.
#pragma once
#include <string_view>

/// "www.example.com/shop", which mail programs look for on the reader's own machine; but neither "page.html" nor "/shop".
bool LacksProtocol(std::string_view address);
/// "page.html", "/shop" or "info@example.com": a page knows its site, a mail has none, and nothing opens.
bool LacksBeginning(std::string_view address);
