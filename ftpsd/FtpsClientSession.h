#pragma once

#include "ftpsd/control/FtpCommandProcessor.h"
#include "server/session/CommonClientSession.h"
#include "server/users/PamSession.h"
#include "server/vfs/VirtualFileSystem.h"

inline constexpr LoginService kFtpsLogin = {pam_service::kFtps, access_type::kFtps};

// One control connection, in the process that serves it. Several users may log in on it, one after
// the other. Each gets a new file system, and nothing of the user before.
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
  bool OnLoginFailed() override { return wasGuess_ && RecordLoginFailure(); }
  void Logout() override;
  VirtualFileSystem* GetVirtualFileSystem() const override { return files_.Get(); }
  VUnknownPointer<IWrapperSocket> CreateThrottle() override;
  void ReportTlsNegotiation(ISslSocket& socket) override;
  void OnCommandProcessorClosed(uint32_t error) override;

  void StartProcessor(bool isRefused);
  void RefuseCertificate();
  void ContinueLogin(const LoginResult& result);
  void RefuseLogin(const VReportMessageParams& reason, uint32_t forClient = 0);

  FtpsListenSocketInfo settings_;
  std::unique_ptr<FtpCommandProcessor> processor_;  // once the connection was checked
  const char* loginMethod_ = nullptr;
  bool wasGuess_ = false;                     // the log-in that was refused last
  bool isAdmitted_ = false;                   // the user's log-in triggers have run
  VUnknownPointer<VirtualFileSystem> files_;  // while a user is logged in
};
