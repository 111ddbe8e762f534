#pragma once

class VSelector;

// The signals that steer a daemon's processes: SIGCHLD, SIGHUP and SIGTERM. The handlers only
// note them and wake the loop, which looks at the notes.

void CatchSignals(VSelector* loop);  // also ignores SIGPIPE and SIGXFSZ
void RestoreSignals();               // before the loop goes

void NoteSignal(int signal);
bool IsSignalNoted(int signal);
bool TakeSignal(int signal);  // whether it came since the last call
