#pragma once

#include "ssh/keys/PrivateKey.h"

namespace SSH2 {

// Which keys a request is about: an agent keeps those of the two protocol versions apart.
enum class AgentKeys { SSH2, SSH1 };

// Requests to an agent, without the length that goes before them. Null for a key that the request
// can't carry.
SSHPacketPointer MakeListRequest(AgentKeys keys);
SSHPacketPointer MakeAddRequest(const PrivateKey& key, AgentKeys keys);
SSHPacketPointer MakeRemoveRequest(const PublicKey& key, AgentKeys keys);
SSHPacketPointer MakeSignRequest(const PublicKey& key, std::string_view algorithm,
                                 SSHPacket::Bytes data);
SSHPacketPointer MakeChallengeRequest(const PublicKey& key, SSHPacket::Bytes sessionId,
                                      SSHPacket::Bytes challenge);

// The next entry of a list of identities, with its comment. Null for a key that isn't understood;
// throws SSHPacketError when the list ends early.
std::unique_ptr<PublicKey> ReadIdentity(SSHPacket& list, AgentKeys keys);

}  // namespace SSH2
