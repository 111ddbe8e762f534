#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"

namespace SSH2 {

// Starts the SSH library: a program calls it before it serves or makes connections. Starts are
// counted, and the last stop undoes them. A start that failed makes later ones fail the same way,
// until then. The library has no FIPS mode, and a program that asks for it gets no other.
bool InitializeSSHLibrary(bool fips, VReportMessageParams& error);
void TerminateSSHLibrary();

}  // namespace SSH2
