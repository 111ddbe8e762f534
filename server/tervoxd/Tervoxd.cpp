// The SSH daemon.

#include "CommonCrypto/CryptoMessages.h"
#include "Library/VUtils/log/LogMessages.h"
#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "config/ConfigMessages.h"
#include "config/accounts/AccountMessages.h"
#include "config/filters/FilterMessages.h"
#include "config/items/ItemMessages.h"
#include "config/profile/ProfileMessages.h"
#include "server/actions/ActionMessages.h"
#include "server/daemon/DaemonMain.h"
#include "server/daemon/DaemonMessages.h"
#include "server/interfaces/ServerMessages.h"
#include "server/session/SessionMessages.h"
#include "server/tervoxd/TervoxServerUnix.h"
#include "server/tervoxd/TervoxdMessages.h"
#include "server/tervoxd/auth/AuthMessages.h"
#include "server/tervoxd/channels/ChannelMessages.h"
#include "server/tervoxd/forwarding/ForwardingMessages.h"
#include "server/tervoxd/publickey/PublicKeyMessages.h"
#include "server/tervoxd/scp/ScpMessages.h"
#include "server/tervoxd/sftp/SftpServerMessages.h"
#include "server/users/UserMessages.h"
#include "server/vfs/VfsMessages.h"
#include "ssh/algorithms/AlgorithmMessages.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/sftp/SftpMessages.h"

int main(int argc, char** argv) {
  CarryMessages({kCryptoMessages, kLogMessages,        kNetMessages,       kSystemMessages,
                 kConfigMessages, kItemMessages,       kProfileMessages,   kAccountMessages,
                 kActionMessages, kAuthMessages,       kChannelMessages,   kDaemonMessages,
                 kFilterMessages, kForwardingMessages, kPublicKeyMessages, kScpMessages,
                 kServerMessages, kSessionMessages,    kTervoxdMessages,   kUserMessages,
                 kVfsMessages,    kSftpServerMessages, kAlgorithmMessages, kSftpMessages,
                 kSshMessages});
  return DaemonMain(argc, argv, {L"tervoxd", L"TervoxSSH2", []() -> VUnknownPointer<VServerUnix> {
                                   return MakeObject<TervoxServerUnix>();
                                 }});
}
