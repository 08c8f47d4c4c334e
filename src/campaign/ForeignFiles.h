// The files that a page or a project names. Whoever wrote it chose the names, perhaps a stranger: a key or a list of
// customers of this person must not leave with the message. So only the folder that the person chose gives files, and what
// the message shows has to be what its name says.
#pragma once
#include "campaign/CampaignFiles.h"
#include "shared/Ask.h"
#include <string>
#include <vector>

/// Where the file lies that may come into a campaign as this part of it; empty when it may not. See FileInside.
std::string ForeignFile(const std::string &chosenFolder, const std::string &path, CampaignPart part);

/// One line on files that didn't come in; nothing without any. `text` has a place for their names.
void TellLeftOut(TAsk &ask, const std::vector<std::string> &files, const char *text = "qsFilesLeftOut");
