#pragma once

#include "ssh/transport/ITransport.h"

// A client transport for servers that speak only SSH-1. It is used like that of SSH-2, with
// SSH2::SetAuthenticatorUI before Start, and runs on the process's event loop. A program
// that uses it must also carry kSsh1Messages.
SSH2::TransportPointer CreateSSH1ClientTransport();
