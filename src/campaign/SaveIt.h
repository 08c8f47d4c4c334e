// Writing single files of a campaign: when one can't be written, the person may have it tried again. True when it was
// written, false when the person gave up. Missing folders are made.
#pragma once
#include "shared/Ask.h"
#include <functional>
#include <string>
#include <string_view>

class ETovarelle;

bool SaveIt(const std::string &path, std::string_view content, TAsk &ask);
/// False without a question when both are the same file.
bool CopyIt(const std::string &source, const std::string &target, TAsk &ask);

/// The question itself, with what went wrong.
bool AskToWriteAgain(TAsk &ask, const std::string &path, const ETovarelle &error);
