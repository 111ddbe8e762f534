#pragma once

#include "server/daemon/VServerUnix.h"
#include "server/tervoxd/PrimesFile.h"

// The SSH daemon: its host keys, its services, and a ClientSessionUnix for every connection.
class TervoxServerUnix final : public VServerUnix {
 public:
  TervoxServerUnix();

  VUnicodeString GetProductTitle() const override { return L"Tervox SSH2"; }
  VUnicodeString GetPidFilename() const override;
  void AddLogTopics(const KovelConfig& config,
                    VReportMessageDestination& destination) const override;
  void RefreshFilters() override;  // and the primes, if their file has changed

 private:
  uint32_t RegisterServices() override;
  uint32_t PrepareDaemon() override;
  void ApplyDaemonSettings(KovelConfig& config) override;
  uint32_t TestDaemonSettings(KovelConfig& config, bool isForReload) override;
  std::vector<ListenEntry> GetListenEntries(const KovelConfig& config) override;
  void ReportStarted() override;
  void OnReloaded() override {
    // An entry has no settings besides its address, so two entries of one address are alike.
    WarnOfOutdatedListeners([](const ListenEntry&, const ListenEntry&) { return true; });
  }
  VUnknownPointer<CommonClientSession> CreateClientSession() override;

  PrimesFile primes_;
};
