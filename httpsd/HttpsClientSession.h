#pragma once

#include <memory>

#include "httpsd/HttpListenEntry.h"
#include "httpsd/engine/HttpProcessor.h"
#include "httpsd/logins/TokenManager.h"
#include "server/session/CommonClientSession.h"
#include "server/users/PamSession.h"

inline constexpr LoginService kHttpsLogin = {pam_service::kHttps, access_type::kHttps};

// One HTTP connection. The session owns the HttpProcessor that its listen address needs, and logs
// users in for it. Its session number is 0 before a log-in, and then that of the web log-in, which
// several connections may share.
class HttpsClientSession final : public CommonClientSession, private IHttpProcessorSink {
 public:
  explicit HttpsClientSession(TokenManager& tokens);

  void Start(void* listenContext, ISocket* socket, IInternetAddress* local,
             IInternetAddress* client) override;
  void Terminate(const VReportMessageParams& reason) override;
  void Shutdown() override;

  void SetLogEventInfo(VLogEvent& event) const override;
  VUnicodeString GetProtocolNames() const override { return tls_ ? L"HTTPS" : L"HTTP"; }

 private:
  // CommonClientSession
  void StartProtocol() override;
  void EndSession() override;
  void RefuseConnection(const VReportMessageParams& message) override;
  uint64_t GetIdleSeconds() const override { return processor_->GetIdleSeconds(); }
  IdleLimit GetIdleLimit() const override;

  // IHttpProcessorSink
  IClientSession& GetClientSession() override { return *this; }
  int GetDebugLevel() const override { return CommonClientSession::GetDebugLevel(); }
  void LogTlsNegotiation(ISocketCredentials& credentials) override;
  void OnIdleLimitChanged() override { StartIdleTimer(); }
  void OnConnectionEnded(const VReportMessageParams& reason) override;
  void LogInWithPassword(const VUnicodeString& name, const VString& password,
                         VerdictCompletion done) override;
  void AdoptLogin(const SharedLogin& login, VerdictCompletion done) override;
  void ClearLoggedOn() override;
  SocketPointer LimitBandwidth(ISocket* socket) override { return CreateThrottle(socket); }

  std::unique_ptr<HttpProcessor> CreateProcessor(const HttpListenEntry& entry, ISocket* socket);
  void StartProcessor(HttpProcessor::Mode mode);
  void LogRefusal(const LoginResult& result) const;

  TokenManager& tokens_;
  std::optional<HttpProcessor::Tls> tls_;
  std::unique_ptr<HttpProcessor> processor_;  // from Start to Shutdown
};
