#include "ssh/agent/AgentKeyStore.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/keys/OpenSSHCertificate.h"

namespace SSH2 {

class AgentKeyStore::Listener final : public VUnknown<IAgentSink> {
 public:
  Listener(VUnknownPointer<AgentKeyStore> store, AgentKeys keys)
      : store_(std::move(store)), keys_(keys) {}

  void OnConnect(uint32_t status) override {
    if (status != 0) return store_->OnIdentity(status, nullptr);
    store_->agent_->RequestIdentities(keys_);
  }
  void OnIdentity(uint32_t status, const PublicKey* key) override {
    store_->OnIdentity(status, key);
  }

 private:
  const VUnknownPointer<AgentKeyStore> store_;
  const AgentKeys keys_;
};

// Clone gives only the plain key of a certificate.
static std::unique_ptr<PublicKey> CopyWhole(const PublicKey& key) {
  if (!dynamic_cast<const OpenSSHCertificate*>(&key)) return key.Clone();
  SSHPacket blob;
  key.GetBlob(blob);
  VReportMessageParams error;
  auto copy = ReadPublicKey(blob.GetView(), error);
  if (copy) copy->CopyAttributes(key);
  return copy;
}

AgentKeyStore::AgentKeyStore(AgentPointer agent, IAgentSink* owner) : agent_(std::move(agent)) {
  SetName(kName);
  owner_ = owner;
  keys_.emplace_back();
}

VUnknownPointer<AgentKeyStore> AgentKeyStore::Open(AgentPointer agent, AgentKeys keys,
                                                   IAgentSink* owner) {
  VUnknownPointer<AgentKeyStore> store(new AgentKeyStore(agent, owner));
  agent->SetSink(MakeObject<Listener>(store, keys).Get());
  agent->Connect();
  return store;
}

void AgentKeyStore::Detach() {
  owner_.Release();
  if (const AgentPointer agent = std::move(agent_)) agent->Close();
}

void AgentKeyStore::OnIdentity(uint32_t status, const PublicKey* key) {
  if (status == 0) {
    keys_.push_back(CopyWhole(*key));
  } else {
    isFinished_ = true;
    SetLastError(VReportMessageParams(status));
  }
  const auto owner = owner_;
  if (std::exchange(isWaiting_, false) && owner) owner->OnIdentity(status, key);
}

bool AgentKeyStore::MoveNext() {
  if (keys_.empty()) return Fail(VReportMessageParams(msg::ObjectNotFound));
  keys_.pop_front();
  if (!keys_.empty()) return true;
  isWaiting_ = !isFinished_;
  return Fail(VReportMessageParams(isWaiting_ ? msg::IoPending : msg::ObjectNotFound));
}

std::unique_ptr<PublicKey> AgentKeyStore::GetKey() {
  return keys_.empty() || !keys_.front() ? nullptr : CopyWhole(*keys_.front());
}

}  // namespace SSH2
