/*
 * Answers file requests over HTTP by joining three parties: a processor for the request's method,
 * the authorization logic, and the session that judges log-ins. The head of a request is parsed
 * for credentials first; its body then goes to one processor, piece by piece, until the response
 * is complete. An accepted log-in passes through the bandwidth throttle and the set-up of the
 * roots before its completion runs, and input is held meanwhile.
 */
#pragma once

#include "httpsd/engine/HttpProcessor.h"
#include "httpsd/forms/IWebLogin.h"
#include "httpsd/logins/AuthorizationProcessor.h"
#include "httpsd/methods/AnonymousFileSystem.h"
#include "httpsd/methods/RequestProcessor.h"
#include "server/vfs/VirtualFileSystem.h"

// Serves files: gives each request to the processor of its method, and keeps the log-in and the
// file system of the user who is logged on. No log-in gets the file system of an earlier one.
class HttpFileProcessor final : public HttpProcessor,
                                private IRequestProcessorSink,
                                private IAuthorizationProcessorSink,
                                private IWebLogin {
 public:
  HttpFileProcessor(IHttpProcessorSink& session, ISocket* socket, TokenManager& tokens);

  // The idle time of a shared log-in replaces the configured one; 0 there means no limit.
  std::optional<uint32_t> GetIdleTimeout() override;
  void AdjustLogEvent(VLogEvent& event) const override;
  std::optional<std::string> ReadIndexPage() override;

 private:
  // HttpProcessor
  void OnRequestHead() override;
  bool OnRequest(const RequestLine& request, HttpData& data) override;
  void OnWriteCompleted() override;
  // Empties processor_ before End, so the next request gets a new one. Callers keep their own
  // pointer, as a response may complete inside Process.
  void OnResponseComplete() override;
  void OnRequestFinished() override { authorization_.ResetForRequest(); }
  void OnConnectionClosed() override { tokens_.RemoveConnection(); }
  bool AnswersTimeout(bool isRequestUnderWay) const override { return isRequestUnderWay; }
  bool IsLoggedOn() const override { return authorization_.IsLoggedOn(); }
  bool IsRequestLoggedOn() const override { return authorization_.IsRequestLoggedOn(); }

  // IRequestProcessorSink
  void ValidateAuthorization(Done done) override;
  bool IsTokenInvalid() override { return authorization_.IsTokenInvalid(); }
  VirtualFileSystem& GetVirtualFileSystem() override;
  AnonymousFileSystem& GetAnonymousFileSystem() override { return anonymousFiles_; }

  // IWebLogin
  void ValidateQuietly(Done done) override;
  void Login(const std::string& userName, const VString& password, Done done) override;
  void Logout() override { authorization_.Logout(); }
  const std::string& GetToken() const override { return tokens_.GetToken(); }
  std::string GetHomeDirectory() const override;
  // Empty only if the user is restricted to home and has fewer than two roots; with two it is "/".
  std::string GetRootDirectory() const override;

  // IAuthorizationProcessorSink
  void LogInWithPassword(const std::string& userName, const VString& password, Done done) override;
  // Answered means that the roots failed and the client already has an error response.
  void AdoptLogin(const SharedLogin& login, std::function<void(Adoption)> done) override;
  void ClearLoggedOn() override;

  // Call the result exactly once: each call takes back one hold, after `done` has run.
  Done HoldUntil(Done done);
  void RefuseLogin(IHttpProcessorSink::Verdict verdict, const VUnicodeString& userName);
  void InitializeFileSystem(Done done);
  void SetUpRoots(Done done);
  void ReserveConfigRoot();
  void ReportRootFailure(const Status& status);

  TokenManager& tokens_;
  AuthorizationProcessor authorization_;
  AnonymousFileSystem anonymousFiles_;
  VUnknownPointer<VirtualFileSystem> files_;  // made when it is first needed
  ProcessorPointer processor_;
};
