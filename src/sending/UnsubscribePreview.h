#pragma once
#include "data/Row.h"
#include <string>

class TSession;

/// The page of the service by which a recipient unsubscribes, filled for a sample address. `row` tells its language and
/// may be none. Empty while the service hasn't told where its pages are.
std::string UnsubscribePreviewUrl(const TSession &session, const TRow &row);
