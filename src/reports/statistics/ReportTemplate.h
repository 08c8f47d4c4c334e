// The language of the report's templates. A marker stands between "<%" and "%>": a name without regard to letter case,
// perhaps with parameters in brackets and commas between them. What nobody knows stays as it is, and what was put in isn't
// read again.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

using TMarkerValue =
    std::function<std::optional<std::string>(const std::string &name, const std::vector<std::string> &parameters)>;
std::string ParseTemplate(std::string_view text, const TMarkerValue &valueOf);

/// "$1" to "$9" become the arguments, "$$" a "$".
std::string FormatRowTemplate(std::string_view row, const std::vector<std::string> &arguments);
