// The end of a send: what it has written down gets into the campaign's folder, wherever that is by now. A colleague or the
// file manager may have renamed, moved or deleted it for hours; then this program alone knows whom the send has reached.
#pragma once
#include <string>

class TWorkspace;

/// Nobody is asked, and of what others have saved meanwhile nothing is written over. When the folder is gone, the campaign
/// is opened where it lies now; a deleted one whose message somebody has got is saved anew. What people have to know of
/// that, else empty.
std::string StoreSending(TWorkspace &workspace, bool hasReachedPeople);
