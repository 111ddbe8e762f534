#pragma once

class VSelector;

// The signals that steer a daemon's processes: SIGCHLD, SIGHUP and SIGTERM. They are only noted,
// by the handlers, which wake the loop to look at the notes.

void CatchSignals(VSelector* loop);  // also ignores SIGPIPE and SIGXFSZ
void RestoreSignals();               // before the loop goes

void NoteSignal(int signal);
bool IsSignalNoted(int signal);
bool TakeSignal(int signal);  // whether it came since the last call
