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
  // Sends the packet, and traces its head. If the packet has no body, `more` is the body or its
  // beginning, and goes out in the same write.
  virtual void SendPacket(HttpPacket packet, std::string_view more = {}) = 0;
  virtual void SendBuffer(IBuffer* buffer) = 0;  // after those that still wait to be sent
  static constexpr size_t kMostWritesInFlight = 4;
  // Whether the connection is open and fewer than kMostWritesInFlight buffers wait to be sent.
  virtual bool CanSend() const = 0;
  // To be called after the last SendPacket or SendBuffer. Calls RequestProcessor::End.
  virtual void CompleteResponse() = 0;
  virtual void CloseConnection() = 0;  // when all buffers have been sent

  // Until each HoldInput has its ReleaseInput, nothing is read from the client, and the
  // RequestProcessor gets no call but End.
  virtual void HoldInput() = 0;
  virtual void ReleaseInput() = 0;

 protected:
  ~IHttpExchange() = default;
};
