// HTML that an editor has written anew, in the form that the person has chosen.
#pragma once
#include "editor/SourceOptions.h"
#include <string>
#include <string_view>

/// `before` is the source in front of it, whose indentation and line ends it continues.
std::string FreshHtml(std::string_view html, const TSourceOptions &options, std::string_view before = "");
