#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"

namespace SSH2 {

// Starts the SSH library: a program calls it before it serves or makes connections. Starts are
// counted, and the last TerminateSSHLibrary undoes them; until then, later starts succeed or fail
// like the first. The first one fails if it asks for `fips`, as the library has no FIPS mode.
bool InitializeSSHLibrary(bool fips, VReportMessageParams& error);
void TerminateSSHLibrary();

}  // namespace SSH2
