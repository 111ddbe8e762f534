#pragma once

#include <functional>
#include <string>

#include "Library/VUtils/text/VBasicString.h"

// The log-in of a connection, as the browser client's actions see it.
class IWebLogin {
 public:
  virtual bool IsRequestLoggedOn() const = 0;  // it presents the connection's log-in
  // As ValidateAuthorization, but the client gets no answer if it is a browser without credentials,
  // or if its token is refused.
  virtual void ValidateQuietly(std::function<void(bool)> done) = 0;
  // The password is UTF-8. False: the client has the refusal.
  virtual void Login(const std::string& userName, const VString& password,
                     std::function<void(bool)> done) = 0;
  virtual void Logout() = 0;  // also ends the token that the request brought

  virtual const std::string& GetToken() const = 0;
  virtual std::string GetHomeDirectory() const = 0;
  virtual std::string GetRootDirectory() const = 0;

 protected:
  ~IWebLogin() = default;
};
