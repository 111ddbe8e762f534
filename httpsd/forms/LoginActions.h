#pragma once

#include "httpsd/forms/PostAction.h"
#include "httpsd/text/XmlWriter.h"

// The actions with which the browser client manages its log-in. Anybody may ask for them.
class WebLoginAction : public PostAction {
 protected:
  WebLoginAction(const FormRequest& request, const char* name)
      : PostAction(request.sink, name), login_(request.login) {}

  bool NeedsAuthorization(const std::string&) final { return false; }
  void AddUser(std::vector<XmlValue>& values) const;
  void AddIdleTimeout(std::vector<XmlValue>& values) const;
  void SendValues(const std::vector<XmlValue>& values);

  IWebLogin& login_;
};

// With the fields "username" and "password". Only the cookie has the token. A client that sends the
// password with each request gets no cookie: some would send only that on their next connection,
// and warn of a server that doesn't ask for the password.
class LoginAction final : public WebLoginAction {
 public:
  explicit LoginAction(const FormRequest& request)
      : WebLoginAction(request, "login"), fields_(request.fields) {}

 private:
  void ProcessData(HttpData& data) override;
  void OnLoggedIn();
  void AddCookies();

  const FormFieldMap& fields_;
};

// Takes the cookie away and closes the connection, also if nobody was logged in.
class LogoutAction final : public WebLoginAction {
 public:
  explicit LogoutAction(const FormRequest& request) : WebLoginAction(request, "logout") {}

 private:
  void ProcessData(HttpData& data) override;
};

// Tells the page whether it is logged in.
class AuthInfoAction final : public WebLoginAction {
 public:
  explicit AuthInfoAction(const FormRequest& request) : WebLoginAction(request, "auth-info") {}

 private:
  void ProcessData(HttpData& data) override;
  void Answer(bool isAuthenticated);
};
