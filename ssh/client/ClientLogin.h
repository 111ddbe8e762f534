#pragma once

#include "ssh/client/IAuthenticatorUI.h"
#include "ssh/transport/IPacketPump.h"

namespace SSH2 {

// Before a client transport starts: has it check the host key and log in, asking `ui`, which it
// holds until it is closed. ITransportSink::OnConnected says that both are done.
//
// The program must carry the message lists kSshMessages, kKeyFileMessages, kSshAgentMessages,
// kSshClientMessages and kSshHostKeyMessages.
void SetAuthenticatorUI(ITransport& transport, IAuthenticatorUI* ui);
IAuthenticatorUI* GetAuthenticatorUI(const IPacketPump& pump);  // or null

}  // namespace SSH2
