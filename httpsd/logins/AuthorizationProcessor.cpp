#include "httpsd/logins/AuthorizationProcessor.h"

#include "httpsd/logins/TokenEnd.h"
#include "httpsd/logins/WebLoginMessages.h"
#include "httpsd/message/ErrorResponse.h"

// ---- Requests. ----

// Also keeps the connection's log-in from becoming idle until the request ends (BeginRequest). A
// request with another log-in, or without one, doesn't do that.
void AuthorizationProcessor::LogOffIfTokenEnded() {
  if (!IsRequestLoggedOn()) return;
  const std::optional<TokenEnd> reason = tokens_.BeginRequest();
  if (!reason) return;
  sink_.Log(topic::kDebug, msg::WebConnectionEnded, session_.GetUser()->GetUserName(),
            MakeMessage(GetTokenEndTexts(*reason).words));
  LogOff();
}

void AuthorizationProcessor::ParseAuthorization(const HttpHeaders& headers) {
  credentials_ = Credentials::Parse(headers);
  if (credentials_.scheme == AuthorizationScheme::Basic) {
    credentials_.token = tokens_.GetPasswordToken(credentials_.userName, credentials_.password);
  }
  LogOffIfTokenEnded();
  if (credentials_.error == 0) return;
  verdict_ = false;
  sink_.Log(topic::kAuthentication, credentials_.error, credentials_.errorText);
  AskForPassword();
}

void AuthorizationProcessor::ResetForRequest() {
  tokens_.EndRequest();
  credentials_ = {};
  verdict_.reset();
}

void AuthorizationProcessor::ValidateAuthorization(Refusal refusal, Done done) {
  if (verdict_) return done(*verdict_);
  // Forms are authorized only when their body has come. By then the token may have ended.
  LogOffIfTokenEnded();
  Done decide = [this, done = std::move(done)](bool isAuthorized) {
    verdict_ = isAuthorized;
    done(isAuthorized);
  };
  switch (credentials_.scheme) {
    case AuthorizationScheme::Basic:
      return AuthorizeByPassword(std::move(decide));
    case AuthorizationScheme::Token:
    case AuthorizationScheme::ProductScheme:  // a token without a cookie
      return AuthorizeByToken(refusal, std::move(decide));
    case AuthorizationScheme::NoCredentials:
      // The connection stays logged on: a browser leaves the cookie out when it follows a link on
      // another site, perhaps between two requests of the browser client.
      RefuseAnonymous(refusal);
      break;
    case AuthorizationScheme::Negotiate:
      RefuseToken(refusal, msg::NegotiateUnsupported);
      break;
  }
  decide(false);
}

bool AuthorizationProcessor::IsRequestLoggedOn() const {
  return isLoggedOn_ && credentials_.token == tokens_.GetToken();
}

void AuthorizationProcessor::AuthorizeByPassword(Done done) {
  if (IsRequestLoggedOn()) return done(true);
  if (isLoggedOn_) LogOff(Leaving::ForAnotherLogin);
  const auto logIn = [this, done] {
    LogInAndIssueToken(credentials_.userName, credentials_.password, credentials_.token, done);
  };
  if (!tokens_.TakeToken(credentials_.token)) return logIn();
  Adopt([logIn, done](Adoption adoption) {
    if (adoption == Adoption::Refused) return logIn();  // the account may have a new password
    done(adoption == Adoption::LoggedOn);
  });
}

void AuthorizationProcessor::AuthorizeByToken(Refusal refusal, Done done) {
  if (IsRequestLoggedOn()) return done(true);
  if (isLoggedOn_) LogOff(Leaving::ForAnotherLogin);
  if (const std::optional<TokenEnd> reason = tokens_.ValidateToken(credentials_.token)) {
    RefuseToken(refusal, GetTokenEndTexts(*reason).refusal, *reason);
    return done(false);
  }
  Adopt([this, refusal, done = std::move(done)](Adoption adoption) {
    if (adoption == Adoption::Refused) RefuseToken(refusal, msg::WebTokenInvalid);
    done(adoption == Adoption::LoggedOn);
  });
}

void AuthorizationProcessor::Adopt(std::function<void(Adoption)> done) {
  owner_.AdoptLogin(*tokens_.GetLogin(), [this, done = std::move(done)](Adoption adoption) {
    isLoggedOn_ = adoption == Adoption::LoggedOn;
    if (!isLoggedOn_) LogOff();
    done(adoption);
  });
}

// Called for files that need no log-in, such as the browser client's page. On a connection that is
// logged on, the token isn't checked, as ValidateToken would replace the connection's log-in. The
// page's scripts soon send a request for which it is checked.
bool AuthorizationProcessor::IsTokenInvalid() {
  if (credentials_.scheme != AuthorizationScheme::Token || isLoggedOn_) return false;
  const bool isRefused = tokens_.ValidateToken(credentials_.token).has_value();
  tokens_.RemoveConnection();  // leaves the log-in that ValidateToken has joined
  return isRefused;
}

// ---- Logging in and out. ----

void AuthorizationProcessor::Login(const std::string& userName, const VString& password,
                                   Done done) {
  LogInAndIssueToken(userName, password, /*passwordToken=*/"", std::move(done));
}

// If `passwordToken` is empty, the user gets a random token, which is sent as a cookie. Browsers
// keep that, so their log-ins outlive the connection.
void AuthorizationProcessor::LogInAndIssueToken(const std::string& userName,
                                                const VString& password,
                                                const std::string& passwordToken, Done done) {
  if (isLoggedOn_) LogOff(Leaving::ForAnotherLogin);
  const auto begin = [this, passwordToken, done = std::move(done)](bool isLoggedIn) {
    const bool outlivesConnections = passwordToken.empty() && sink_.IsBrowser();
    const uint32_t error = isLoggedIn ? tokens_.IssueToken(outlivesConnections, passwordToken) : 0;
    isLoggedOn_ = isLoggedIn && error == 0;
    if (error != 0) sink_.LogAndSendError(MakeMessage(error), "Login Unavailable");
    if (!isLoggedOn_) LogOff();
    done(isLoggedOn_);
  };
  owner_.LogInWithPassword(userName, password, begin);
}

void AuthorizationProcessor::Logout() {
  tokens_.EndToken(credentials_.token, TokenEnd::Logout);
  if (IsRequestLoggedOn()) LogOff();
}

void AuthorizationProcessor::LogOff(Leaving why) {
  tokens_.RemoveConnection(why);
  isLoggedOn_ = false;
  owner_.ClearLoggedOn();
}

// ---- Refusals. ----

// WebDAV clients begin without credentials, and send them after a 401. So nothing is logged.
void AuthorizationProcessor::RefuseAnonymous(Refusal refusal) {
  if (!sink_.IsBrowser()) return AskForPassword();
  if (refusal == Refusal::Quiet) return;
  sink_.SendErrorResponse(ErrorResponse::AuthFailure(sink_, http_status::kUnauthorized,
                                                     MakeMessage(msg::RequestUnauthorized)));
}

void AuthorizationProcessor::RefuseToken(Refusal refusal, uint32_t forLog, TokenEnd reason) {
  if (refusal == Refusal::Quiet) return;
  sink_.Log(topic::kAuthentication, forLog);
  const TokenEndTexts& texts = GetTokenEndTexts(reason);
  ErrorResponse response =
      ErrorResponse::AuthFailure(sink_, texts.status, MakeMessage(texts.answer), AfterError::Close);
  if (credentials_.scheme == AuthorizationScheme::Token) {
    response.AddHeader(HttpPacket::Group::Response, "Set-Cookie", credentials_.removal);
  }
  sink_.SendErrorResponse(response);
}

void AuthorizationProcessor::AskForPassword(AfterError after, const IReportMessageParams& message) {
  sink_.SendErrorResponse(ErrorResponse::AuthFailure(sink_, http_status::kUnauthorized, message,
                                                     after, ErrorResponse::Page::Never));
}
