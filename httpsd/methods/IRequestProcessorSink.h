#pragma once

#include <functional>

#include "httpsd/methods/IHttpExchange.h"
#include "server/interfaces/IClientSession.h"

class AnonymousFileSystem;
class VirtualFileSystem;

// What the processor of a request sees of the connection, which outlives it.
class IRequestProcessorSink : public virtual IHttpExchange {
 public:
  // False: the client has the refusal. `done` may be called at once or later.
  virtual void ValidateAuthorization(std::function<void(bool)> done) = 0;
  virtual bool IsTokenInvalid() = 0;                      // whether its token belongs to no log-in
  virtual std::optional<uint32_t> GetIdleTimeout() = 0;   // in seconds, if one applies
  virtual VirtualFileSystem& GetVirtualFileSystem() = 0;  // without roots before a log-in
  virtual AnonymousFileSystem& GetAnonymousFileSystem() = 0;

 protected:
  ~IRequestProcessorSink() = default;
};
