#pragma once

#include "server/daemon/VServerUnix.h"

// The FTPS daemon: its addresses with their certificates, and an FtpsClientSession for every
// connection.
class FtpSslServerUnix final : public VServerUnix {
 public:
  VUnicodeString GetProductTitle() const override { return L"Tervox FTPS"; }
  VUnicodeString GetPidFilename() const override;
  void AddLogTopics(const KovelConfig& config,
                    VReportMessageDestination& destination) const override;

 private:
  uint32_t RegisterServices() override { return 0; }
  uint32_t PrepareDaemon() override;
  void OnSettingsApplied() override { ReportNonFipsMode(); }
  std::vector<ListenEntry> GetListenEntries(const KovelConfig& config) override;
  void OnReloaded() override { RefreshListenSockets(); }
  VUnknownPointer<CommonClientSession> CreateClientSession() override;
};
