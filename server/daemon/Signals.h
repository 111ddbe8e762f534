#pragma once

class VSelector;

// SIGCHLD, SIGHUP and SIGTERM in a daemon's processes. The handler only notes the signal and wakes
// the event loop, which then acts on it.

void CatchSignals(VSelector* loop);  // also ignores SIGPIPE and SIGXFSZ
void RestoreSignals();               // called before the loop is destroyed

void NoteSignal(int signal);
bool IsSignalNoted(int signal);
bool TakeSignal(int signal);  // whether the signal is noted; removes the note
