#pragma once

#include "httpsd/forms/PostProcessor_Action.h"
#include "httpsd/text/XmlWriter.h"

// The actions with which the browser client manages its log-in. Anybody may ask for them.
class PostProcessor_LoginAction : public PostProcessor_Action {
 protected:
  PostProcessor_LoginAction(const FormRequest& request, const char* name)
      : PostProcessor_Action(request.sink, name), login_(request.login) {}

  bool NeedsAuthorization(const std::string&) final { return false; }
  void AddUser(std::vector<XmlValue>& values) const;
  void AddIdleTimeout(std::vector<XmlValue>& values) const;
  void SendValues(const std::vector<XmlValue>& values);

  IWebLogin& login_;
};

// With the fields "username" and "password". Only the cookie has the token. A client that sends the
// password with each request gets no cookie: some would send only that on their next connection,
// and warn of a server that doesn't ask for the password.
class PostProcessor_Login final : public PostProcessor_LoginAction {
 public:
  explicit PostProcessor_Login(const FormRequest& request)
      : PostProcessor_LoginAction(request, "login"), fields_(request.fields) {}

 private:
  void ProcessData(HttpData& data) override;
  void OnLoggedIn();
  void AddCookies();

  const FormFieldMap& fields_;
};

// Takes the cookie away and closes the connection, also if nobody was logged in.
class PostProcessor_Logout final : public PostProcessor_LoginAction {
 public:
  explicit PostProcessor_Logout(const FormRequest& request)
      : PostProcessor_LoginAction(request, "logout") {}

 private:
  void ProcessData(HttpData& data) override;
};

// Tells the page whether it is logged in.
class PostProcessor_AuthInfo final : public PostProcessor_LoginAction {
 public:
  explicit PostProcessor_AuthInfo(const FormRequest& request)
      : PostProcessor_LoginAction(request, "auth-info") {}

 private:
  void ProcessData(HttpData& data) override;
  void Answer(bool isAuthenticated);
};
