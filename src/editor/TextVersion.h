// The text version of a message; its HTML becomes one by EditorHtml2Text.
#pragma once
#include "message/TextOfHtml.h"
#include <string>
#include <string_view>

class TMessageContent;

/// The euro sign has no place in ISO 8859-1. Mail programs read it where Windows has it, so the text version holds it there
/// in a campaign of that charset; to be called when the charset has changed.
void FitEuroSign(TMessageContent &content);
std::string WithEuroSign(std::string_view text, bool asInWindows);
