#pragma once

#include "ssh/keys/PublicKey.h"

namespace SSH2 {

// Hears how requests to an agent end. A status is 0, a message identifier or an errno. Keys and
// bytes last for the call.
class IAgentSink : public IUnknown {
 public:
  virtual void OnConnect(uint32_t /*status*/) {}
  virtual void OnIdentityAdded(uint32_t /*status*/) {}
  virtual void OnIdentityRemoved(uint32_t /*status*/) {}
  // Once for each key, then without one: with msg::NoMoreFiles, or with a failure.
  virtual void OnIdentity(uint32_t /*status*/, const PublicKey*) {}
  // The signature's name and its bytes, as two strings. msg::AgentLacksKey whenever the agent
  // doesn't sign.
  virtual void OnSignature(uint32_t /*status*/, SSHPacket::Bytes /*signature*/) {}
  virtual void OnRsaResponse(uint32_t /*status*/, SSHPacket::Bytes /*response*/) {}
};

}  // namespace SSH2
