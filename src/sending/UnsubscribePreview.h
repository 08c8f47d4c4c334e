#pragma once
#include "data/Row.h"
#include <string>
#include <string_view>

class TSession;

/// Stands for a recipient where a page might act for the one whose address it gets.
inline constexpr std::string_view SampleAddress = "jane.doe@example.com";

/// The page of the service by which a recipient unsubscribes, filled for a sample address. `row` tells its language and
/// may be none. Empty while the service hasn't told where its pages are.
std::string UnsubscribePreviewUrl(const TSession &session, const TRow &row);
