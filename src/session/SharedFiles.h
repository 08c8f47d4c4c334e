// Signatures, web copies and upload sites lie in files that several programs
// share, and a campaign only names them.
#pragma once
#include <string>
#include <vector>

class TSession;

/// What others have added or changed since. What can't be read stays as it is known. True for news.
bool ReadSharedFiles(TSession &session);
/// What the open campaign uses and this computer doesn't have, in words:
/// another computer has made it.
std::vector<std::string> MissingHere(const TSession &session);
