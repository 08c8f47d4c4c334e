// The frame of the pages that people read in the program or in their browser, light or dark as they like it.
#pragma once
#include <string>
#include <string_view>

/// `title` and `body` are HTML. `language` is that of the program: "us" for English.
std::string FramedPage(std::string_view language, const std::string &title, const std::string &body);
