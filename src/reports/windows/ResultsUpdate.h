// Brings results into the open campaign, behind a window with progress, and tells what came. To be called from posted
// code: both ask and wait.
#pragma once
#include <string>

class TWorkspace;

/// New hits from the online service.
void DownloadResults(TWorkspace &workspace);
/// Before people are chosen by what they did: who has opened the message since wouldn't like to hear that he hasn't. Says something
/// only when they can't be had.
void RenewResults(TWorkspace &workspace);
/// Everything anew from the hits that were downloaded before, with these made-up ones (see SimulatedHits.h).
void RebuildResults(TWorkspace &workspace, const std::string *simulated = nullptr);
