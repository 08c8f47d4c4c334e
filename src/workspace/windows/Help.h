// The program's help: pages on the web, by section. A topic is the name of the tab or dialog that F1 is pressed in.
#pragma once
#include <string_view>

/// Opens the topic's section in the browser; an unknown topic opens the first one.
void ShowHelp(std::string_view topic);
/// The section's number, "3.2.1.2"; empty for an unknown topic.
std::string_view HelpSection(std::string_view topic);
