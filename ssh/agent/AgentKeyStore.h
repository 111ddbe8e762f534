#pragma once

#include <deque>

#include "ssh/agent/AgentClient.h"
#include "ssh/keys/KeyStore.h"

namespace SSH2 {

// The keys of an agent, which alone can sign with them. They arrive later: when MoveNext fails with
// msg::IoPending, the owner hears once through OnIdentity, and the key that came is the current
// one.
//
// The agent holds the store as its sink: Detach ends that.
class AgentKeyStore final : public KeyStore {
 public:
  static constexpr const wchar_t* kName = L"<ssh-agent>";

  // Connects the agent and asks for its keys.
  static VUnknownPointer<AgentKeyStore> Open(AgentPointer agent, AgentKeys keys, IAgentSink* owner);
  void Detach();  // closes the client and forgets the owner; keys that have come stay

  bool MoveNext() override;
  std::unique_ptr<PublicKey> GetKey() override;
  std::unique_ptr<PrivateKey> GetPrivateKey(const wchar_t*) override { return nullptr; }

 private:
  class Listener;

  AgentKeyStore(AgentPointer agent, IAgentSink* owner);
  void OnIdentity(uint32_t status, const PublicKey* key);

  AgentPointer agent_;
  VUnknownPointer<IAgentSink> owner_;
  // The current key is the first one. Until MoveNext is called, that is null.
  std::deque<std::unique_ptr<PublicKey>> keys_;
  bool isFinished_ = false;
  bool isWaiting_ = false;
};

}  // namespace SSH2
