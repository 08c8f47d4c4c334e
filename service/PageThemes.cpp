/*
 * Keeps the looks of the unsubscribe pages in a fixed table that is addressed by position. Each
 * entry joins three colours with a picture, and several entries share one picture. Table and texts
 * are constants, so a reference to a theme stays valid as long as the program runs.
 */
#include "service/PageThemes.h"
#include <array>
#include <cstddef>

namespace {

// The pictures are bare shapes in a square of 24 by 24, without fill or stroke of their own. The
// element around them has to set both, or SVG's defaults fill them in black.
constexpr std::string_view envelope =
    R"(<rect x="3" y="5.5" width="18" height="13" rx="2"/><path d="M3.5 7l8.5 6.5L20.5 7"/>)";
constexpr std::string_view box = R"(<path d="M4 8l8-4 8 4v9l-8 4-8-4zM4 8l8 4 8-4M12 12v9"/>)";
// The last stroke has no length: it shows as a dot only when the line caps are round or square.
constexpr std::string_view city =
    R"(<path d="M3 20h18M5 20V9h5v11M10 20V4h5v16M15 20v-8h4v8M7 12h1M7 15h1M12 7h1M12 10h1M12 13h1M17 15h0"/>)";
constexpr std::string_view puzzle = R"(<path d="M4 9h4a2 2 0 1 1 4 0h4v4a2 2 0 1 1 0 4v3H4v-4a2 2 0 1 0 0-4z"/>)";
constexpr std::string_view planet =
    R"(<circle cx="12" cy="12" r="5"/><path d="M7.5 14.5C4 17 2.5 19 3.2 19.8c1 1 6-1.8 10.3-6.3s7-9 6.3-9.8c-.8-.7-2.8.8-5.3 3.8"/>)";
constexpr std::string_view speed = R"(<path d="M4 17a8 8 0 1 1 16 0M12 17l4-6"/><circle cx="12" cy="17" r="1"/>)";
constexpr std::string_view tree = R"(<path d="M12 3l5 6h-3l4 5h-4l4 4H6l4-4H6l4-5H7zM12 18v3"/>)";
// The same shapes as the envelope, with one more line from the lower left to the upper right. A
// change to one has to be made in both.
constexpr std::string_view crossedEnvelope =
    R"(<rect x="3" y="5.5" width="18" height="13" rx="2"/><path d="M3.5 7l8.5 6.5L20.5 7M4 21L20 3"/>)";
constexpr std::string_view window =
    R"(<rect x="3" y="4" width="18" height="15" rx="1.5"/><path d="M3 8h18M9 11l6 5M15 11l-6 5"/>)";
constexpr std::string_view rain =
    R"(<path d="M7 14a4 4 0 0 1 .5-8A5 5 0 0 1 17 7a3.5 3.5 0 0 1 0 7zM8 17l-1 3M12 17l-1 3M16 17l-1 3"/>)";
constexpr std::string_view leaf = R"(<path d="M5 19C4 10 9 4 20 4c0 11-6 16-13 14M5 20c2-5 5-8 9-10"/>)";
constexpr std::string_view shredder = R"(<path d="M7 10V3h10v7M4 10h16v4H4zM7 14v6M10 14v4M13 14v6M16 14v4"/>)";
constexpr std::string_view desktop =
    R"(<rect x="3" y="4" width="18" height="12" rx="1.5"/><path d="M12 16v4M8 20h8"/>)";
constexpr std::string_view stop = R"(<path d="M8 3h8l5 5v8l-5 5H8l-5-5V8zM8 12h8"/>)";

// The position is the theme's number: 0 is the orange envelope, 7 the box, 22 the last one. An
// entry put in between would change the look of all that follow, so a new one goes to the end. The
// size has to grow with it: too small a size doesn't compile, too large a one leaves an empty
// theme at the end.
constexpr std::array<TPageTheme, 23> themes = {{
    {"#d9600c", "#ffe3c7", "#ffb978", envelope},        // orange
    {"#1c7fc4", "#e3f3fd", "#a9d6f5", envelope},        // light blue
    {"#0d8f8b", "#d9f6f3", "#8fdcd6", envelope},        // turquoise
    {"#c62828", "#fde1df", "#f3a7a2", envelope},        // red
    {"#5b6470", "#eff1f3", "#c5cbd2", envelope},        // gray
    {"#2e8540", "#e2f5e4", "#a5d9ac", envelope},        // green
    {"#3457b1", "#e4eafb", "#b1c2ee", envelope},        // mailer
    {"#3c8d3a", "#e8f6df", "#b5de9c", box},             // green box
    {"#20558f", "#d8e8f8", "#86b0da", city},            // blue city
    {"#8e44ad", "#f3e6f9", "#d3aee3", puzzle},          // puzzle
    {"#4b3fb5", "#2b2a5c", "#0f1030", planet},          // astro
    {"#d8371f", "#ffe6d9", "#ffb199", speed},           // speed
    {"#b3202a", "#e3f1e6", "#9cc9a8", tree},            // Christmas
    {"#b54708", "#fdeede", "#f3c79c", crossedEnvelope}, // no mail
    {"#1f5fbf", "#dde9fa", "#6f9fe0", window},          // window
    {"#356d9c", "#dce6ee", "#9db7cb", rain},            // raining mails
    {"#a9541b", "#fbeeda", "#e9b872", leaf},            // autumn
    {"#cf2e2e", "#fff1f0", "#ffc9c5", envelope},        // red mail
    {"#626b75", "#f4f5f6", "#d3d7dc", envelope},        // grey mail
    {"#7a2e8c", "#f6e9f9", "#d9b2e3", shredder},        // mail destructor
    {"#2f6f8f", "#e1eff5", "#a2c9da", desktop},         // desktop
    {"#4d5560", "#eceef0", "#bcc3ca", stop},            // stop mails, grey
    {"#1d66b8", "#e0edfb", "#9dc4ef", stop},            // stop mails, blue
}};

} // namespace

// 22 gives the last theme, while -1 and 23 both give number 0. The caller gets a reference into
// the table, not a copy.
const TPageTheme &PageTheme(int number) {
  return themes[number >= 0 && static_cast<size_t>(number) < themes.size() ? static_cast<size_t>(number) : 0];
}
