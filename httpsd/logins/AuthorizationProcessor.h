#pragma once

#include <functional>

#include "httpsd/logins/Credentials.h"
#include "httpsd/logins/TokenManager.h"
#include "httpsd/message/HttpMessages.h"

// The connection, as its authorization sees it. Completions may run inside the call, or never if
// the connection ends first.
class IAuthorizationProcessorSink {
 public:
  // Gets true when the user is logged on and the user's file system is ready, or false when the
  // client has got an error.
  using Done = std::function<void(bool)>;
  virtual void LogInWithPassword(const std::string& userName, const VString& password,
                                 Done done) = 0;
  // Refused: the caller must answer. Answered: the client has got an error.
  enum class Adoption { LoggedOn, Refused, Answered };
  virtual void AdoptLogin(const SharedLogin& login, std::function<void(Adoption)> done) = 0;
  virtual void ClearLoggedOn() = 0;  // logs the user off, and keeps the connection

 protected:
  ~IAuthorizationProcessorSink() = default;
};

// Decides for each request which user sends it.
//
// A connection is logged on while it holds a valid token: that of a cookie, or one that is made
// from a user's name and password. Only requests that present this token are the user's. If a
// request presents another token, the connection changes to that token's log-in, since a proxy
// sends the requests of several users over one connection. If the old log-in was by password, it
// stays valid for the next connection that brings the same password.
class AuthorizationProcessor {
 public:
  using Done = IAuthorizationProcessorSink::Done;

  AuthorizationProcessor(IAuthorizationProcessorSink& owner, IReportingSink& sink,
                         IClientSession& session, TokenManager& tokens)
      : owner_(owner), sink_(sink), session_(session), tokens_(tokens) {}

  // To be called when the headers are complete. Refuses an "Authorization" that can't be read. If
  // the request presents the connection's token, but that has ended, logs the connection off.
  void ParseAuthorization(const HttpHeaders& headers);
  void ResetForRequest();  // to be called at the end of each request

  // With Quiet, `done` may get false though the client has got no answer: if a browser has no
  // credentials, or if the token is refused. The caller then answers.
  enum class Refusal { Answered, Quiet };
  void ValidateAuthorization(Refusal refusal, Done done);
  // Whether the request's cookie has an invalid token. False while the connection is logged on.
  bool IsTokenInvalid();

  bool IsLoggedOn() const { return isLoggedOn_; }
  bool IsRequestLoggedOn() const;  // whether the request presents the connection's token
  void Login(const std::string& userName, const VString& password, Done done);  // from the form
  void Logout();  // ends the token that the request presents
  using Leaving = TokenManager::Leaving;
  void LogOff(Leaving why = Leaving::LoggedOff);  // of this connection alone
  // Answers 401 without the log-in page: a browser that sends a password shows that page already.
  void AskForPassword(AfterError after = AfterError::KeepOpen,
                      const IReportMessageParams& message = MakeMessage(msg::WebPasswordIncorrect));

 private:
  using Adoption = IAuthorizationProcessorSink::Adoption;

  void LogOffIfTokenEnded();
  void AuthorizeByPassword(Done done);
  void LogInAndIssueToken(const std::string& userName, const VString& password,
                          const std::string& passwordToken, Done done);
  void AuthorizeByToken(Refusal refusal, Done done);
  void Adopt(std::function<void(Adoption)> done);  // takes over the log-in of `tokens_`
  void RefuseAnonymous(Refusal refusal);
  void RefuseToken(Refusal refusal, uint32_t forLog, TokenEnd reason = TokenEnd::Unknown);

  IAuthorizationProcessorSink& owner_;
  IReportingSink& sink_;
  IClientSession& session_;
  TokenManager& tokens_;

  Credentials credentials_;      // of the request
  std::optional<bool> verdict_;  // whether the request is authorized, once that is decided
  bool isLoggedOn_ = false;
};
