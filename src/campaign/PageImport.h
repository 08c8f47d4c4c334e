// Brings a page from the web or from disk into the message. Its document type and head stay as they are, but for
// style sheets, which become part of it.
//
// A page from disk brings the files of its own folder that it shows: they are copied into the campaign, and people are told
// of others that it names (see ForeignFiles.h). A page from the web brings none: what it named would be mailed to everybody.
#pragma once
#include "campaign/MessageContent.h"
#include "shared/Ask.h"
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// What `html` shows of files that may be private: all beside its page in a folder where things gather, and elsewhere what nobody
/// would see in the message. `whole`: the page, when that is a piece of it. Both have whole addresses.
std::vector<std::string> FilesBesideByChance(std::string_view html, const std::string &page,
                                             std::string_view whole = "");
/// Asks about them. None when the person leaves.
std::optional<bool> MayTakeFiles(const std::vector<std::string> &files, TAsk &ask);

/// The content of an outside address, none when it can't be had; the network clients fill this in.
using TDownload = std::function<std::optional<std::string>(const std::string &address)>;

/// Fetches the page and imports it. A name that is neither an address nor a local file is a host ("x.fr/news").
/// False when it can't be had or the person declined; the content is then as it was. `filesFrom` is another folder than
/// the page's own from which it may bring files. `agrees` is asked once the page is there, before the campaign gets any file.
bool GetHtmlMessage(TMessageContent &content, std::string_view url, const TDownload &download, TAsk &ask,
                    const std::string &filesFrom = "", const std::function<bool()> &agrees = {});
/// The same for a page that is there already.
bool ImportPage(TMessageContent &content, const std::string &url, std::string_view bytes, TAsk &ask,
                const TDownload &download = {}, const std::string &filesFrom = "",
                const std::function<bool()> &agrees = {});
