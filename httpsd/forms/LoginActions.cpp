#include "httpsd/forms/LoginActions.h"

#include "httpsd/forms/FormMessages.h"

void PostProcessor_LoginAction::AddUser(std::vector<XmlValue>& values) const {
  values.emplace_back("user-name", Str::ToUtf8(GetUserName()));
  values.emplace_back("home-directory", login_.GetHomeDirectory());
  values.emplace_back("root-directory", login_.GetRootDirectory());
}

void PostProcessor_LoginAction::AddIdleTimeout(std::vector<XmlValue>& values) const {
  if (const auto seconds = sink_.GetIdleTimeout()) {
    values.emplace_back("idle-timeout", std::to_string(*seconds));
  }
}

void PostProcessor_LoginAction::SendValues(const std::vector<XmlValue>& values) {
  HttpPacket packet = CreateResponsePacket(http_status::kOk);
  packet.SetContentType(kXmlContentType);
  packet.SetContent(MakeXmlResponseBody(values));
  SendResponse(std::move(packet));
}

void PostProcessor_Login::ProcessData(HttpData&) {
  if (login_.CheckUser()) {
    return sink_.LogSendErrorResponse(MakeMessage(msg::AlreadyAuthenticated),
                                      "Unexpected Authentication");
  }
  if (login_.IsTokenCacheFull()) {
    return sink_.LogSendErrorResponse(MakeMessage(msg::WebLoginsExhausted), "Login Unavailable");
  }
  const std::string* const name = RequireField(fields_, "username", msg::FormUserNameMissing);
  if (!name) return;
  const std::string* const password = RequireField(fields_, "password", msg::FormPasswordMissing);
  if (!password) return;

  // Both end at a NUL, as they do for PAM.
  login_.Login(name->c_str(), VString(password->c_str(), StringMode::Secure),
               [self = VUnknownPointer<PostProcessor_Login>::Retain(this)](bool isLoggedIn) {
                 if (isLoggedIn) self->OnLoggedIn();
               });
}

void PostProcessor_Login::OnLoggedIn() {
  AddCookies();
  std::vector<XmlValue> values;
  AddUser(values);
  AddIdleTimeout(values);
  SendValues(values);
}

void PostProcessor_Login::AddCookies() {
  AddTokenCookie(login_.GetToken());
  if (sink_.IsBrowser()) return;
  AddCookie("home-directory", login_.GetHomeDirectory());
  if (const auto seconds = sink_.GetIdleTimeout()) {
    AddCookie("idle-timeout", std::to_string(*seconds));
  }
}

void PostProcessor_Logout::ProcessData(HttpData&) {
  login_.Logout();
  AddTokenCookie("");
  HttpPacket packet = CreateResponsePacket(http_status::kOk);
  packet.SetConnectionClose();
  packet.SetContent("");
  SendResponse(std::move(packet));
  sink_.AbortResponse();
}

void PostProcessor_AuthInfo::ProcessData(HttpData&) {
  login_.Authorize([self = VUnknownPointer<PostProcessor_AuthInfo>::Retain(this)](bool isKnown) {
    if (!self->HasEnded()) self->Answer(isKnown);
  });
}

void PostProcessor_AuthInfo::Answer(bool isAuthenticated) {
  std::vector<XmlValue> values = {{"authenticated", isAuthenticated ? "1" : "0"},
                                  {"Authentication", "Marvoss"}};
  if (isAuthenticated) {
    AddIdleTimeout(values);
    AddUser(values);
  }
  SendValues(values);
}
