#pragma once

#include <functional>

#include "httpsd/logins/Credentials.h"
#include "httpsd/logins/TokenManager.h"
#include "httpsd/message/HttpMessages.h"

// The connection, as its authorization sees it. Completions may run inside the call, or never if
// the connection ends first.
class IAuthorizationProcessorSink {
 public:
  // True: the user is logged on, and his files are ready. False: the client has the refusal.
  using Done = std::function<void(bool)>;
  virtual void LogInWithPassword(const std::string& userName, const VString& password,
                                 Done done) = 0;
  enum class Adoption { LoggedOn, Refused, Answered };  // Answered: the client has another error
  virtual void AdoptLogin(const SharedLogin& login, std::function<void(Adoption)> done) = 0;
  virtual void ClearLoggedOn() = 0;

 protected:
  ~IAuthorizationProcessorSink() = default;
};

// Decides for each request which user sends it.
//
// A connection is logged on while it holds a live token: that of a cookie, or one that is made from
// a user's name and password. Only requests that present this token are the user's. When a request
// presents another, the connection changes to the log-in of that token, as a proxy sends the
// requests of several users over one connection. A log-in by password that is left so waits for the
// next connection that brings the password.
class AuthorizationProcessor {
 public:
  using Done = IAuthorizationProcessorSink::Done;

  AuthorizationProcessor(IAuthorizationProcessorSink& owner, IReportingSink& sink,
                         IClientSession& session, TokenManager& tokens)
      : owner_(owner), sink_(sink), session_(session), tokens_(tokens) {}

  // To be called when the head is complete. Logs the connection off if its token has ended in any
  // process, and refuses a header that can't be read.
  void ParseAuthorization(const HttpHeaders& headers);
  void ResetForRequest();

  // Quiet leaves it to the caller to answer a browser without credentials, and a refused token.
  enum class Refusal { Answered, Quiet };
  void ValidateAuthorization(Refusal refusal, Done done);
  bool IsTokenInvalid();  // the cookie's

  bool IsLoggedOn() const { return isLoggedOn_; }
  bool IsRequestLoggedOn() const;  // it presents what the connection is logged on with
  void Login(const std::string& userName, const VString& password, Done done);
  void Logout();  // ends the token that the request presents
  using Leaving = TokenManager::Leaving;
  void LogOff(Leaving why = Leaving::LoggedOff);  // of this connection alone
  // With a challenge, and without the log-in page: a browser that sends a password shows it
  // already.
  void RefusePassword(AfterError after = AfterError::KeepOpen,
                      const IReportMessageParams& message = MakeMessage(msg::WebPasswordIncorrect));

 private:
  using Adoption = IAuthorizationProcessorSink::Adoption;

  void LogOffIfTokenEnded();
  void AuthorizeByPassword(Done done);
  void LogIn(const std::string& userName, const VString& password, const std::string& passwordToken,
             Done done);
  void AuthorizeByToken(Refusal refusal, Done done);
  void Adopt(std::function<void(Adoption)> done);  // the log-in that `tokens_` has joined
  void RefuseAnonymous(Refusal refusal);
  void RefuseToken(Refusal refusal, uint32_t cause, TokenEnd reason = TokenEnd::Unknown);

  IAuthorizationProcessorSink& owner_;
  IReportingSink& sink_;
  IClientSession& session_;
  TokenManager& tokens_;

  Credentials credentials_;  // of the request
  std::optional<bool> verdict_;
  bool isLoggedOn_ = false;
};
