// What all campaigns use, several people change, each in a program of his own. Where two have changed the same, one version
// holds and the other goes: nobody joins them.
#pragma once
#include <string>

class TAsk;

/// Somebody else has changed this meanwhile: the person says whose version holds. Throws EAbort when he doesn't; with nobody
/// to ask the latest holds.
bool DoesMineHold(TAsk *ask, const std::string &name);
