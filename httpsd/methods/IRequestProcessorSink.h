#pragma once

#include <functional>

#include "httpsd/message/HttpHeaders.h"
#include "httpsd/message/HttpPacket.h"
#include "server/interfaces/IClientSession.h"

class AnonymousFileSystem;
class VirtualFileSystem;

// How a request is answered.
class IResponseSink : public virtual IReportingSink {
 public:
  // Traces the head and sends it with its body. `more` bytes of the body go out in the same write.
  virtual void SendPacket(HttpPacket packet, std::string_view more = {}) = 0;
  virtual void SendBuffer(IBuffer* buffer) = 0;
  // Whether the connection stays open and fewer than kMostWritesInFlight buffers are still to be
  // sent. Buffers are sent in their order.
  static constexpr size_t kMostWritesInFlight = 4;
  virtual bool CanSend() const = 0;
  virtual void CompleteResponse() = 0;  // calls the processor's End
  virtual void CloseConnection() = 0;   // behind what is still to be sent

  // Between these two calls nothing is read from the client, and no other call reaches the
  // processor.
  virtual void HoldInput() = 0;
  virtual void ReleaseInput() = 0;

 protected:
  ~IResponseSink() = default;
};

// What the processor of a request sees of the connection, which outlives it.
class IRequestProcessorSink : public virtual IResponseSink {
 public:
  // ---- The request. ----
  virtual const HttpHeaders& GetRequestHeaders() const = 0;
  virtual const std::string& GetRequestQuery() const = 0;  // decoded, without the "?"

  // ---- Who asks. ----
  // False: the client has the refusal. `done` may be called at once or later.
  virtual void ValidateAuthorization(std::function<void(bool)> done) = 0;
  virtual bool IsTokenInvalid() = 0;                      // whether its token belongs to no log-in
  virtual std::optional<uint32_t> GetIdleTimeout() = 0;   // in seconds, if one applies
  virtual VirtualFileSystem& GetVirtualFileSystem() = 0;  // without roots before a log-in
  virtual AnonymousFileSystem& GetAnonymousFileSystem() = 0;

 protected:
  ~IRequestProcessorSink() = default;
};
