#include "server/daemon/SharedMessages.h"

#include "CommonCrypto/CryptoMessages.h"
#include "Library/VUtils/log/LogMessages.h"
#include "Library/VUtils/messages/MessageModule.h"
#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "config/ConfigMessages.h"
#include "config/accounts/AccountMessages.h"
#include "config/filters/FilterMessages.h"
#include "config/items/ItemMessages.h"
#include "config/profile/ProfileMessages.h"
#include "server/actions/ActionMessages.h"
#include "server/daemon/DaemonMessages.h"
#include "server/interfaces/ServerMessages.h"
#include "server/remote/RemoteMessages.h"
#include "server/session/SessionMessages.h"
#include "server/users/UserMessages.h"
#include "server/vfs/VfsMessages.h"
#include "ssh/agent/AgentMessages.h"
#include "ssh/algorithms/AlgorithmMessages.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/client/hostkeys/HostKeyMessages.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/pkcs11/Pkcs11Messages.h"
#include "ssh/sftp/SftpMessages.h"
#include "ssh/sftp/client/SftpClientMessages.h"

void CarrySharedMessages() {
  CarryMessages({kCryptoMessages, kLogMessages, kNetMessages, kSystemMessages, kConfigMessages,
                 kItemMessages, kProfileMessages, kAccountMessages, kActionMessages,
                 kDaemonMessages, kFilterMessages, kServerMessages, kSessionMessages, kUserMessages,
                 kVfsMessages, kAlgorithmMessages, kSftpMessages, kSshMessages});
  // Remote roots need these.
  CarryMessages({kRemoteMessages, kSftpClientMessages, kSshClientMessages, kSshHostKeyMessages,
                 kSshAgentMessages, kKeyFileMessages, kPkcs11Messages});
}
