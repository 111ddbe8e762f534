// The SSH daemon.

#include "Library/VUtils/gssapi/GssapiMessages.h"
#include "server/daemon/DaemonMain.h"
#include "server/tervoxd/TervoxServerUnix.h"
#include "server/tervoxd/TervoxdMessages.h"
#include "server/tervoxd/auth/AuthMessages.h"
#include "server/tervoxd/auth/gssapi/GssapiLoginMessages.h"
#include "server/tervoxd/channels/ChannelMessages.h"
#include "server/tervoxd/forwarding/ForwardingMessages.h"
#include "server/tervoxd/publickey/PublicKeyMessages.h"
#include "server/tervoxd/scp/ScpMessages.h"
#include "server/tervoxd/sftp/SftpServerMessages.h"

int main(int argc, char** argv) {
  CarryMessages({kAuthMessages, kChannelMessages, kForwardingMessages, kPublicKeyMessages,
                 kScpMessages, kTervoxdMessages, kSftpServerMessages, kGssapiMessages,
                 kGssapiLoginMessages});
  return DaemonMain(argc, argv, {L"tervoxd", L"TervoxSSH2", []() -> VUnknownPointer<VServerUnix> {
                                   return MakeObject<TervoxServerUnix>();
                                 }});
}
