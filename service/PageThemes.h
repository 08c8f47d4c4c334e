// How the unsubscribe pages look. The number of a theme is its place in the program's list of themes.
#pragma once
#include <string_view>

struct TPageTheme {
  std::string_view Accent, From, To; // colours of the button and of the background
  std::string_view Picture;          // what an <svg viewBox="0 0 24 24"> holds
};

/// The first theme for numbers that there are not.
const TPageTheme &PageTheme(int number);
