#pragma once

#include <functional>

#include "Library/VUtils/net/ISocket.h"
#include "httpsd/logins/SharedLogin.h"
#include "server/interfaces/IClientSession.h"

class ISocketCredentials;

// The session, as the processor of its connection sees it. It outlives the processor.
class IHttpProcessorSink {
 public:
  virtual IClientSession& GetClientSession() = 0;
  virtual int GetDebugLevel() const = 0;
  virtual void LogTlsNegotiation(ISocketCredentials& credentials) = 0;
  virtual void OnIdleLimitChanged() = 0;
  virtual void OnConnectionEnded(const VReportMessageParams& reason) = 0;

  // The session logs refusals itself. If the log-in succeeds, but the user's own connection filters
  // refuse the client, the session closes the connection and gives no verdict. RefusedForGood: no
  // password would help.
  enum class Verdict { Accepted, Refused, RefusedForGood, TooManyRetries, LoginsDisabled };
  using VerdictCompletion = std::function<void(Verdict)>;
  virtual void LogInWithPassword(const VUnicodeString& name, const VString& password,
                                 VerdictCompletion done) = 0;
  // Takes over a log-in from another connection, if the user may still log in.
  virtual void AdoptLogin(const SharedLogin& login, VerdictCompletion done) = 0;
  virtual void ClearLoggedOn() = 0;  // logs the user off, and keeps the connection
  virtual SocketPointer LimitBandwidth(ISocket* socket) = 0;  // null: the user has no limit

 protected:
  ~IHttpProcessorSink() = default;
};
