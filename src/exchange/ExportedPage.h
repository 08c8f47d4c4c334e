// The message's HTML as a page that opens anywhere: its pictures lie in a folder beside it, and nothing in it leads into
// the campaign or to this machine.
#pragma once
#include "campaign/MessageContent.h"
#include "exchange/PageFiles.h"

/// `folder` is how the page names the folder of its files (see FolderInPage). Pictures of the web come with it when the
/// campaign has a copy, else they keep their address.
TPageFiles ExportedPage(const TMessageContent &content, const std::string &folder);
