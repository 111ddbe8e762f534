#pragma once

#include <functional>

#include "httpsd/methods/IHttpExchange.h"
#include "server/interfaces/IClientSession.h"

class AnonymousFileSystem;
class VirtualFileSystem;

// The connection, as the processor of a request sees it. The connection outlives the processor.
class IRequestProcessorSink : public virtual IHttpExchange {
 public:
  // `done` gets true if the request is authorized, and false if the client has got an error. It may
  // be called at once or later, or never if the connection ends first.
  virtual void ValidateAuthorization(std::function<void(bool)> done) = 0;
  // Whether the request's cookie has an invalid token. False while the connection is logged on.
  virtual bool IsTokenInvalid() = 0;
  virtual std::optional<uint32_t> GetIdleTimeout() = 0;   // in seconds, if one applies
  virtual VirtualFileSystem& GetVirtualFileSystem() = 0;  // without roots before a log-in
  virtual AnonymousFileSystem& GetAnonymousFileSystem() = 0;

 protected:
  ~IRequestProcessorSink() = default;
};
