#pragma once

#include "Library/VUtils/loop/VTimerQueue.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "server/actions/TriggerFileTransferredList.h"
#include "server/actions/TriggerQueue.h"
#include "server/interfaces/ITervox.h"

namespace Interface {
class CommonClientSession : public IClientSession, public ITimer, public IHostnameResolverSink {};
}  // namespace Interface

// What the sessions of all daemons have in common: who may connect, failed log-ins and bans,
// time-outs, sub-configurations, triggers. Everything runs on the event loop of the process that
// serves the connection.
//
// The daemon's session class is given the connection by Start. CheckConnectionAllowed then decides,
// and calls OnConnectionAllowed, or ends the session.
class CommonClientSession : public VUnknown<Interface::CommonClientSession> {
 public:
  explicit CommonClientSession(UserPointer (*createUser)(uint32_t sessionId));
  ~CommonClientSession() override;

  // The number of the next session: the master counts each one that it has forked.
  static void IncrementSessionCounter();

  // A refusal that was decided before; sent instead of anything else.
  void SetRefusal(uint32_t reason, const VReportMessageParams& message);
  virtual void Start(void* listenContext, ISocket* socket, IInternetAddress* local,
                     IInternetAddress* client) = 0;
  void CheckConnectionAllowed();  // also again, once the user's filters are known

  // IClientSession
  uint32_t GetSessionId() const override { return number_; }
  void SetLogEventInfo(VLogEvent& event) const override;
  AddressPointer GetClientAddress() const override { return client_; }
  AddressPointer GetServerAddress() const override { return local_; }
  void ResolveClientHostName(IHostnameResolverSink* sink) override;
  UserPointer GetUser() const override { return user_; }
  std::shared_ptr<const KovelConfig> GetConfig() const override;
  bool ApplyUserSubconfiguration() override;
  void DropUserSubconfiguration() override;
  const ConnectionFilterList& GetConnectionFilterList() const override;
  const ConnectionFilterList& GetPortForwardFilterList() const override;
  bool OnAuthenticationFailure() override;
  void OnAuthenticationSuccess(IUser& user) override;
  void FireAuthenticationFailedTriggers(bool maximumReached) override;
  ITriggerSink& GetTriggerQueue() override { return *triggerQueue_; }
  TriggerFileTransferredList& GetTransferredFiles() override { return transferredFiles_; }
  void KeepObject(IUnknown* object) override;

 protected:
  // ---- What a daemon's session adds. ----
  virtual void StartProtocol() = 0;
  virtual bool IsProtocolStarted() const = 0;  // the user is logged in
  virtual void OnConnectionAllowed();          // logs it and starts the protocol
  virtual void EndSession() = 0;               // without a word
  virtual void EndSessionAfterDelay();         // a refused client waits a second
  virtual void DisconnectWithReason(uint32_t reason, const VReportMessageParams& message) = 0;
  virtual void CloseConnection();
  virtual void DisconnectOnTimeout(const VReportMessageParams& message) = 0;
  virtual uint64_t GetIdleSeconds() const = 0;
  struct IdleLimit {
    uint32_t seconds;  // 0: none
    uint32_t message;
  };
  virtual IdleLimit GetIdleLimit() const = 0;
  virtual void StopTimers();
  void OnTimer(IUnknown* entry, void* data) override;

  // ---- What it uses. ----
  // Keeps the addresses and applies the sub-configuration for them. False: it can't be read, and
  // the session must end.
  bool SetConnectionAddresses(IInternetAddress* client, IInternetAddress* local);
  void SetSocket(ISocket* socket) { socket_ = socket; }
  ISocket* GetSocket() const { return socket_.Get(); }
  void ReleaseSocket() { socket_.Release(); }  // it belongs to the protocol now
  void CloseSocket();
  VString GetClientHostName() const { return host_.name; }  // empty until it was looked up

  void StartAuthenticationTimer();
  void CancelAuthenticationTimer();
  void StartIdleTimer();
  void FireLoginTriggers();
  void FireLogoutTriggers();
  bool HasUserSubconfiguration() const;
  int GetDebugLevel() const;  // of the protocol's traces

  // The connection's number is %1; the line carries the session's addresses and user.
  template <class... Texts>
  void Log(int32_t topic, uint32_t id, const Texts&... texts) const {
    VReportMessageParams message(id);
    InsertSessionId(message);
    (message.AddInsert(texts), ...);
    LogReport(topic, message);
  }
  void LogReport(int32_t topic, const VReportMessageParams& message) const;

 private:
  void OnResolved(void* context, const IReportMessageParams* status,
                  const HostnameResolution* result) override;

  const uint32_t number_;
  UserPointer user_;
  AddressPointer client_, local_;
  SocketPointer socket_;
  HostnameResolution host_;
  VUnknownPointer<TriggerQueue> triggerQueue_ = MakeObject<TriggerQueue>();
  TriggerFileTransferredList transferredFiles_;
};
