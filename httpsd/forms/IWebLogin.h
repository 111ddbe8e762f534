#pragma once

#include <functional>
#include <string>

#include "Library/VUtils/text/VBasicString.h"

// The log-in of a connection, as the browser client's actions see it.
class IWebLogin {
 public:
  // Whether the request presents the token of the connection's log-in.
  virtual bool IsRequestLoggedOn() const = 0;
  // `done` gets whether the request is authorized. If a browser has no credentials, or if the
  // client's token is refused, this sends no error: the caller answers.
  virtual void ValidateQuietly(std::function<void(bool)> done) = 0;
  // `password` is UTF-8. `done` gets false if the log-in has failed and the client has been told.
  virtual void Login(const std::string& userName, const VString& password,
                     std::function<void(bool)> done) = 0;
  virtual void Logout() = 0;  // ends the token that the request presents

  virtual const std::string& GetToken() const = 0;
  virtual std::string GetHomeDirectory() const = 0;
  // "/", or empty if the user may not leave the home directory.
  virtual std::string GetRootDirectory() const = 0;

 protected:
  ~IWebLogin() = default;
};
