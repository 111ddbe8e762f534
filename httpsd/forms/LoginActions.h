#pragma once

#include "httpsd/forms/PostAction.h"
#include "httpsd/text/XmlWriter.h"

// The actions with which the browser client logs in and out. They need no log-in themselves.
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

// Logs in with the fields "username" and "password". The client gets the token only as a cookie.
//
// Clients that send the password with each request don't use this, and get no cookie. If they got
// one, some would send only the cookie on their next connection, and warn the user that the server
// doesn't ask for the password.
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

// Ends the log-in, deletes its cookie and closes the connection. Does the last two also if nobody
// was logged in.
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
