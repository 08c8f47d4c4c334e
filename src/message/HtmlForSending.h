// Rewrites the campaign's HTML for a message: pictures that travel inside become "cid:" references, tracked
// links their marked form, and the link to the web copy, the opening picture and the signature are put in.
#pragma once
#include "message/MessageSnapshot.h"
#include <map>
#include <string>
#include <string_view>

/// Addresses of objects that travel inside the message, with what the HTML then refers to ("cid:...").
using TEmbeddedAddresses = std::map<std::string, std::string, std::less<>>;

std::string HtmlForSending(const TMessageSnapshot &campaign, const TEmbeddedAddresses &embedded);

/// A text that the page takes in, with the same references.
std::string WithEmbedded(std::string_view html, const TEmbeddedAddresses &embedded);

/// "cid:" name of an embedded object: a digest of its address and the end of this machine's name.
std::string CalcEmbedFileID(std::string_view address, std::string_view hostName);
