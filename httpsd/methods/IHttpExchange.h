#pragma once

#include "httpsd/message/HttpHeaders.h"
#include "httpsd/message/HttpPacket.h"

// One request, and how it is answered.
class IHttpExchange : public virtual IReportingSink {
 public:
  // ---- The request. ----
  virtual const HttpHeaders& GetRequestHeaders() const = 0;
  virtual const std::string& GetRequestQuery() const = 0;  // decoded, without the "?"

  // ---- The answer. ----
  // Traces the head and sends it with its body. `more` is the beginning of a longer body, and goes
  // out in the same write.
  virtual void SendPacket(HttpPacket packet, std::string_view more = {}) = 0;
  virtual void SendBuffer(IBuffer* buffer) = 0;
  // Whether the connection stays open and fewer than kMostWritesInFlight buffers are still to be
  // sent. Buffers are sent in their order.
  static constexpr size_t kMostWritesInFlight = 4;
  virtual bool CanSend() const = 0;
  virtual void CompleteResponse() = 0;  // calls the processor's End
  virtual void CloseConnection() = 0;   // when all buffers have been sent

  // Between these two calls nothing is read from the client, and no other call reaches the
  // processor.
  virtual void HoldInput() = 0;
  virtual void ReleaseInput() = 0;

 protected:
  ~IHttpExchange() = default;
};
