#pragma once

#include "ssh/client/hostkeys/HostKeyDatabase.h"
#include "ssh/client/hostkeys/IHostKeyUI.h"
#include "ssh/transport/IHostKeyVerifier.h"
#include "ssh/transport/IPacketPump.h"

namespace SSH2 {

// Checks a server's key against the databases that the transport's configuration names, the user's
// own last. What they don't confirm is put to an IHostKeyUI; without one it is rejected.
class HostKeyVerifier : public IHostKeyVerifier {
 public:
  explicit HostKeyVerifier(IPacketPump& pump) : pump_(pump) {}

  void VerifyHostKey(const PublicKey& key, const Host& host, IHostkeyProcessor* processor) override;
  VString GetKnownHostKeyAlgorithms(const Host& host) override;

 protected:
  virtual VUnknownPointer<IHostKeyUI> CreateHostKeyUI() = 0;

 private:
  std::vector<HostKeyDatabase>& GetDatabases();
  HostKeyDatabase::Entries Find(HostKeyDatabase& database, HostKeyKind kind, const KnownHost& host);
  bool IsKnownAuthority(const PublicKey& key, const KnownHost& host);
  bool IsNameKnownWithOtherKeys(HostKeyKind kind, const KnownHost& host, const PublicKey& key);
  void VerifyPlainKey(const PublicKey& key, const KnownHost& host, IHostkeyProcessor* processor);

  IPacketPump& pump_;
  std::optional<std::vector<HostKeyDatabase>> databases_;
};

}  // namespace SSH2
