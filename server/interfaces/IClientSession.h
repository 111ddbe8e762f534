#pragma once

#include "Library/VUtils/net/IHostnameResolver.h"
#include "config/ServerConfig.h"
#include "server/interfaces/IUser.h"

class ITriggerSink;
class TriggerFileTransferredList;

// One connection, in the process that serves it, as everything that works for it sees it.
class IClientSession : public IInsertSessionId {
 public:
  // Session number, addresses and user.
  virtual void SetLogEventInfo(VLogEvent& event) const = 0;

  // ---- Who is connected. ----
  virtual AddressPointer GetClientAddress() const = 0;  // null when there is none
  virtual AddressPointer GetServerAddress() const = 0;
  VString GetClientAddressText() const;  // without port; empty when there is none
  uint16_t GetClientPort() const;
  // Answers at once when it is known.
  virtual void ResolveClientHostName(IHostnameResolverSink* sink) = 0;
  virtual UserPointer GetUser() const = 0;

  // ---- What holds for the session. ----
  // The server's configuration, or with the session's sub-configurations laid over it.
  virtual std::shared_ptr<const KovelConfig> GetConfig() const = 0;
  // Once the user is known: lays his sub-configuration over the session's. False: it can't be read,
  // and the session must end.
  virtual bool ApplyUserSubconfiguration() = 0;
  // The client names another user: back to what was in force before.
  virtual void DropUserSubconfiguration() = 0;
  virtual const ConnectionFilterList& GetConnectionFilterList() const = 0;
  virtual const ConnectionFilterList& GetPortForwardFilterList() const = 0;

  // ---- What happens in it. ----
  // Counts a failed log-in against the client's address. True: the client is to be disconnected.
  virtual bool OnAuthenticationFailure() = 0;
  virtual void OnAuthenticationSuccess(IUser& user) = 0;
  virtual void FireAuthenticationFailedTriggers(bool maximumReached) = 0;
  virtual ITriggerSink& GetTriggerQueue() = 0;
  virtual TriggerFileTransferredList& GetTransferredFiles() = 0;

  virtual uint64_t GetBytesSent() const = 0;
  virtual uint64_t GetBytesReceived() const = 0;
  virtual VUnicodeString GetProtocolNames() const = 0;  // of what the client uses, «SSH,SFTP»
  virtual void KeepObject(IUnknown* object) = 0;        // until the session ends
};

using SessionPointer = VUnknownPointer<IClientSession>;
