// Where web copies lie on the sites that people keep, and what leads there.
#pragma once
#include "session/UploadSites.h"
#include <optional>
#include <string>

class TSession;
struct TSignatureText;

/// The web folder of a site as it stands in messages: its path percent-encoded, also when it was typed with blanks or
/// accents.
std::string WebAddressOf(const TUploadFtpSite &site);

/// Each send and each test has a folder of its own, "2012-5-31_14-5_k3x0...": what was mailed before goes on showing what
/// it showed, whatever becomes of the message and the list.
std::string NewWebCopyFolder(std::string_view campaignId);
/// The line of the open campaign's message that leads to the copy in this folder; none without a copy.
std::optional<TSignatureText> WebCopyLine(const TSession &session, const std::string &folder);
