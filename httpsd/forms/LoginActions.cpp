#include "httpsd/forms/LoginActions.h"

#include "httpsd/forms/FormMessages.h"

void WebLoginAction::AddUser(std::vector<XmlValue>& values) const {
  values.emplace_back("user-name", Str::ToUtf8(GetUserName()));
  values.emplace_back("home-directory", login_.GetHomeDirectory());
  values.emplace_back("root-directory", login_.GetRootDirectory());
}

void WebLoginAction::AddIdleTimeout(std::vector<XmlValue>& values) const {
  if (const auto seconds = sink_.GetIdleTimeout()) {
    values.emplace_back("idle-timeout", std::to_string(*seconds));
  }
}

void WebLoginAction::SendValues(const std::vector<XmlValue>& values) {
  HttpPacket packet = CreateResponsePacket(http_status::kOk);
  packet.SetContentType(kXmlContentType);
  packet.SetContent(MakeXmlResponseBody(values));
  SendResponse(std::move(packet));
}

void LoginAction::ProcessData(HttpData&) {
  if (login_.IsRequestLoggedOn()) {
    return sink_.LogAndSendError(MakeMessage(msg::AlreadyAuthenticated),
                                 "Unexpected Authentication");
  }
  const std::string* const name = RequireField(fields_, "username", msg::FormUserNameMissing);
  if (!name) return;
  const std::string* const password = RequireField(fields_, "password", msg::FormPasswordMissing);
  if (!password) return;

  // Name and password end at a NUL, as they do for PAM.
  login_.Login(name->c_str(), VString(password->c_str(), StringMode::Secure),
               [self = VUnknownPointer<LoginAction>::Retain(this)](bool isLoggedIn) {
                 if (isLoggedIn) self->OnLoggedIn();
               });
}

void LoginAction::OnLoggedIn() {
  AddCookies();
  std::vector<XmlValue> values;
  AddUser(values);
  AddIdleTimeout(values);
  SendValues(values);
}

void LoginAction::AddCookies() {
  AddTokenCookie(login_.GetToken());
  if (sink_.IsBrowser()) return;  // its page reads the rest from the body
  AddCookie("home-directory", login_.GetHomeDirectory());
  if (const auto seconds = sink_.GetIdleTimeout()) {
    AddCookie("idle-timeout", std::to_string(*seconds));
  }
}

void LogoutAction::ProcessData(HttpData&) {
  login_.Logout();
  ClearTokenCookie();
  HttpPacket packet = CreateResponsePacket(http_status::kOk);
  packet.SetConnectionClose();
  packet.SetContent("");
  SendResponse(std::move(packet));
  sink_.CloseConnection();
}

void AuthInfoAction::ProcessData(HttpData&) {
  login_.ValidateQuietly([self = VUnknownPointer<AuthInfoAction>::Retain(this)](bool isKnown) {
    if (!self->HasEnded()) self->Answer(isKnown);
  });
}

void AuthInfoAction::Answer(bool isAuthenticated) {
  std::vector<XmlValue> values = {{"authenticated", isAuthenticated ? "1" : "0"},
                                  {"Authentication", "Marvoss"}};  // the page ignores this
  if (isAuthenticated) {
    AddIdleTimeout(values);
    AddUser(values);
  }
  SendValues(values);
}
