#include "httpsd/logins/AuthorizationProcessor.h"

#include "httpsd/logins/TokenEnd.h"
#include "httpsd/logins/WebLoginMessages.h"
#include "httpsd/message/ErrorResponse.h"

using Adoption = IAuthorizationProcessorOwnerSink::Adoption;

// ---- Requests. ----

void AuthorizationProcessor::LogOffIfTokenEnded() {
  const std::optional<TokenEnd> reason = tokens_.BeginRequest();
  if (!reason) return;
  sink_.Log(topic::kDebug, msg::WebConnectionEnded, session_.GetUser()->GetUserName(),
            MakeMessage(GetTokenEndTexts(*reason).words));
  LogOff();
}

void AuthorizationProcessor::ParseAuthorization(std::string_view method,
                                                const HttpHeaders& headers) {
  LogOffIfTokenEnded();
  isGet_ = method == "GET";
  request_ = Credentials::Parse(headers);
  if (request_.error == 0) return;
  verdict_ = false;
  sink_.Log(topic::kAuthentication, request_.error, request_.errorText);
  RefusePassword();
}

void AuthorizationProcessor::ResetForRequest() {
  tokens_.EndRequest();
  request_ = {};
  verdict_.reset();
}

void AuthorizationProcessor::ValidateAuthorization(Refusal refusal, Done done) {
  if (verdict_) return done(*verdict_);
  // A form is judged when its body is there, which may be long after its head.
  LogOffIfTokenEnded();
  Done decide = [this, done = std::move(done)](bool isAuthorized) {
    verdict_ = isAuthorized;
    done(isAuthorized);
  };
  switch (request_.scheme) {
    case AuthorizationScheme::Basic:
      return AuthorizeBasic(std::move(decide));
    case AuthorizationScheme::Token:
    case AuthorizationScheme::ProductScheme:
      return ValidateMarvossToken(refusal, std::move(decide));
    case AuthorizationScheme::NoCredentials:
      Logout();
      RefuseAnonymous(refusal);
      break;
    case AuthorizationScheme::Negotiate:
      RefuseToken(refusal, msg::NegotiateUnsupported);
      break;
  }
  decide(false);
}

void AuthorizationProcessor::AuthorizeBasic(Done done) {
  if (basicLogin_ && basicLogin_->userName == request_.userName &&
      basicLogin_->password == request_.password) {
    return done(true);
  }
  Logout();
  Login(request_.userName, request_.password, [this, done = std::move(done)](bool isLoggedIn) {
    if (isLoggedIn) basicLogin_ = request_;
    done(isLoggedIn);
  });
}

void AuthorizationProcessor::ValidateMarvossToken(Refusal refusal, Done done) {
  if (isLoggedOn_) {
    const bool isSame = request_.token == tokens_.GetToken();
    if (!isSame) RefuseToken(refusal, msg::WebTokenChanged);
    return done(isSame);
  }
  if (const std::optional<TokenEnd> reason = tokens_.ValidateToken(request_.token, session_)) {
    RefuseToken(refusal, GetTokenEndTexts(*reason).refusal, *reason);
    return done(false);
  }
  owner_.SetLoggedOnUser(*tokens_.GetSuperSession(),
                         [this, refusal, done = std::move(done)](Adoption adoption) {
                           isLoggedOn_ = adoption == Adoption::LoggedOn;
                           if (!isLoggedOn_) LogOff();
                           if (adoption == Adoption::Refused) {
                             RefuseToken(refusal, msg::WebTokenInvalid);
                           }
                           done(isLoggedOn_);
                         });
}

bool AuthorizationProcessor::IsTokenInvalid() {
  if (request_.scheme != AuthorizationScheme::Token) return false;
  if (isLoggedOn_) return request_.token != tokens_.GetToken();
  const bool isRefused = tokens_.ValidateToken(request_.token, session_).has_value();
  tokens_.RemoveConnection();
  return isRefused;
}

// ---- Logging in and out. ----

void AuthorizationProcessor::Login(const std::string& userName, const VString& password,
                                   Done done) {
  owner_.LogInWithPassword(userName, password, [this, done = std::move(done)](bool isLoggedIn) {
    const uint32_t error = isLoggedIn ? tokens_.IssueToken(session_, sink_.IsBrowser()) : 0;
    isLoggedOn_ = isLoggedIn && error == 0;
    if (error != 0) sink_.LogSendErrorResponse(MakeMessage(error), "Login Unavailable");
    isLoggedOn_ ? owner_.OnTokenIssued(tokens_.GetToken()) : LogOff();
    done(isLoggedOn_);
  });
}

void AuthorizationProcessor::Logout() {
  tokens_.EndToken(tokens_.GetToken(), TokenEnd::Logout, session_);
  tokens_.EndToken(request_.token, TokenEnd::Logout, session_);
  if (isLoggedOn_) LogOff();
}

void AuthorizationProcessor::LogOff() {
  tokens_.RemoveConnection();
  isLoggedOn_ = false;
  basicLogin_.reset();
  owner_.ClearLoggedOn();
}

// ---- Refusals. ----

// WebDAV clients begin without credentials: that is no failed log-in.
void AuthorizationProcessor::RefuseAnonymous(Refusal refusal) {
  if (!sink_.IsBrowser()) return RefusePassword();
  if (refusal == Refusal::Quiet) return;
  sink_.SendErrorResponse(ErrorResponse::AuthFailure(
      sink_, http_status::kUnauthorized, MakeMessage(msg::RequestUnauthorized),
      isGet_ ? AfterError::KeepOpen : AfterError::Close));
}

void AuthorizationProcessor::RefuseToken(Refusal refusal, uint32_t cause, TokenEnd reason) {
  if (refusal == Refusal::Quiet) return;
  sink_.Log(topic::kAuthentication, cause);
  const TokenEndTexts& texts = GetTokenEndTexts(reason);
  sink_.SendErrorResponse(ErrorResponse::AuthFailure(sink_, texts.status, MakeMessage(texts.answer),
                                                     AfterError::Close));
}

void AuthorizationProcessor::RefusePassword(AfterError after, const IReportMessageParams& message) {
  sink_.SendErrorResponse(ErrorResponse::AuthFailure(sink_, http_status::kUnauthorized, message,
                                                     after, ErrorResponse::Page::Never));
}
