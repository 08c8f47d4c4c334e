// What the references of a message's HTML refer to.
#pragma once
#include <string>
#include <string_view>

/// The file ("file:///...") or the absolute address that a reference means. `base` is where the content came
/// from: a folder of this machine, or a web address. Merge fields, anchors and "cid:" stay as they are.
std::string PhysicalUrl(std::string_view reference, std::string_view base);
/// The web addresses that a message may embed or link to: all that is neither a local file nor a part of itself.
bool IsExternal(std::string_view address);
