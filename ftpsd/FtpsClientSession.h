#pragma once

#include "ftpsd/control/FtpCommandProcessor.h"
#include "server/session/CommonClientSession.h"
#include "server/users/PamSession.h"
#include "server/vfs/VirtualFileSystem.h"

inline constexpr LoginService kFtpsLogin = {pam_service::kFtps, access_type::kFtps};

// Serves one control connection. Several users may log in on it, one after the other, and each gets
// a new file system.
class FtpsClientSession final : public CommonClientSession, private IFtpCommandProcessorSink {
 public:
  FtpsClientSession();

  void Start(void* listenContext, ISocket* socket, IInternetAddress* local,
             IInternetAddress* client) override;
  void Terminate(const VReportMessageParams& reason) override;
  void Shutdown() override;

  // IClientSession
  bool IsEnding() const override;
  VUnicodeString GetProtocolNames() const override;

 private:
  // CommonClientSession
  void StartProtocol() override { StartProcessor(/*isRefused=*/false); }
  void RefuseConnection(const VReportMessageParams& message) override;
  void EndSession() override;
  uint64_t GetIdleSeconds() const override;
  IdleLimit GetIdleLimit() const override;

  // IFtpCommandProcessorSink
  void Login(const VUnicodeString& user, const VString& password) override;
  void LoginWithCertificate(const VUnicodeString& user,
                            const PeerCertificateStatus& certificate) override;
  bool OnLoginFailed() override { return countsAsFailure_ && RecordLoginFailure(); }
  void Logout() override;
  VirtualFileSystem* GetVirtualFileSystem() const override { return files_.Get(); }
  VUnknownPointer<IWrapperSocket> CreateThrottle() override;
  void ReportTlsNegotiation(ISslSocket& socket) override;
  void OnCommandProcessorClosed(uint32_t error) override;

  void StartProcessor(bool isRefused);
  void RefuseCertificate();
  void FinishLogin(const LoginResult& result);
  void RefuseLogin(const VReportMessageParams& reason, uint32_t forClient = 0);

  FtpsListenSocketInfo settings_;
  std::unique_ptr<FtpCommandProcessor> processor_;  // null until the connection has been checked
  const char* loginMethod_ = nullptr;
  bool countsAsFailure_ = false;  // the last refused log-in
  bool haveLoginTriggersRun_ = false;
  VUnknownPointer<VirtualFileSystem> files_;  // null unless a user is logged in
};
