// What a page may do that shows a message in a browser: no more than mail programs let it. A message from elsewhere may
// hold scripts, and the person's own site would run them.
#pragma once
#include <string_view>

constexpr std::string_view PolicyOfMessage = "script-src 'none'; object-src 'none'; frame-src 'none'; connect-src "
                                             "'none'; form-action 'none'; base-uri 'none'";
