// Work that people have to wait for, and that can't be stopped half-way.
#pragma once
#include <functional>

class TAsk;

/// Runs a job on a thread of its own behind a small window that nobody can close, and returns its result. What it throws
/// is shown, once, and counts as failure. Windows go on painting: the job touches nothing that they show.
bool ShowWait(TAsk &ask, const std::function<bool()> &job);

/// For work that takes a moment, but on a slow share: the window comes only then. What it throws is thrown here.
void WaitIfSlow(TAsk &ask, const std::function<void()> &work);
