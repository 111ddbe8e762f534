#pragma once

class VSelector;

// The signals that steer a daemon's processes: SIGCHLD, SIGHUP and SIGTERM. They are only noted,
// and the loop is woken to look at the notes. SIGUSR1 asks a session to give way to others' clients
// and is noted as a SIGTERM.

void CatchSignals(VSelector* loop);  // also ignores SIGPIPE and SIGXFSZ
void RestoreSignals();               // before the loop goes

void NoteSignal(int signal);
bool IsSignalNoted(int signal);
bool TakeSignal(int signal);  // whether it came since it was asked for last

// From now on this process gives way to nobody, even if it was asked to and has not looked yet.
void IgnoreGivingWay();
void HeedGivingWay();  // as before that
