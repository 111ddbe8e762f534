#pragma once

#include "Library/VUtils/loop/VTimerQueue.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "server/actions/TriggerFileTransferredList.h"
#include "server/actions/TriggerQueue.h"
#include "server/interfaces/ITervox.h"
#include "server/session/Subconfiguration.h"

namespace Interface {
class CommonClientSession : public IClientSession, public ITimer {};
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

  // The number of the next session: the master counts each one that it has forked.
  static void IncrementSessionCounter();

  // A refusal that was decided before; sent instead of anything else.
  void SetRefusal(uint32_t reason, const VReportMessageParams& message);
  virtual void Start(void* listenContext, ISocket* socket, IInternetAddress* local,
                     IInternetAddress* client) = 0;
  void CheckConnectionAllowed();  // also again, once the user's filters are known
  // Tells the client why, and ends the session as if he had left it.
  virtual void Terminate(const VReportMessageParams& reason) = 0;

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
  virtual void EndSessionAfterDelay();         // the process stays for a second
  virtual void DisconnectWithReason(uint32_t reason, const VReportMessageParams& message) = 0;
  virtual void CloseConnection();
  virtual uint64_t GetIdleSeconds() const = 0;
  struct IdleLimit {
    uint32_t seconds;  // 0: none
    uint32_t message;
  };
  virtual IdleLimit GetIdleLimit() const = 0;
  virtual void StopTimers();
  void OnTimer(IUnknown* entry, void* data) override;

  // ---- What it uses. ----
  // Keeps the addresses and applies the sub-configuration for them. Where that can't be read,
  // CheckConnectionAllowed ends the session.
  void SetConnectionAddresses(IInternetAddress* client, IInternetAddress* local);
  void SetSocket(ISocket* socket) { socket_ = socket; }
  ISocket* GetSocket() const { return socket_.Get(); }
  void ReleaseSocket() { socket_.Release(); }  // it belongs to the protocol now
  void CloseSocket();
  // Empty unless a filter asked for it. The name leads back to the client's address.
  const VString& GetClientHostName() const { return host_.name; }

  void StartAuthenticationTimer();
  void CancelAuthenticationTimer();
  void StartIdleTimer();
  void FireLoginTriggers();
  void FireLogoutTriggers();
  bool HasUserSubconfiguration() const { return userSettings_ != nullptr; }
  int GetDebugLevel() const { return debugLevel_; }  // of the protocol's traces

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
  struct NameLookup {
    VReportMessageParams status;
    HostnameResolution result;
  };

  void LookUpClientName();
  void TakeClientName(const HostnameResolution& client, const HostnameResolution& found);
  void RejectForLookup(const IReportMessageParams& status);

  const Subconfiguration* GetSettings() const;  // null: the server's configuration holds
  bool LoadSubconfiguration(std::unique_ptr<Subconfiguration>& settings, uint32_t notice,
                            const VUnicodeString& path);
  void UpdateDebugLevel();
  void DisconnectOnTimer(VTimerQueue::TimerEntry*& timer, uint32_t message);

  const uint32_t number_;
  const UserPointer user_;
  AddressPointer client_, local_;
  SocketPointer socket_;

  // Who may connect.
  uint32_t refusalReason_ = 0;
  VReportMessageParams refusal_;
  bool isConfigured_ = true;              // no sub-configuration for the addresses has failed
  HostnameResolution host_;               // the client as filters see it
  std::optional<NameLookup> clientName_;  // as its name server has it: the client may have a say

  // What holds for the session: the uppermost there is.
  std::unique_ptr<Subconfiguration> networkSettings_, userSettings_;
  int debugLevel_ = 0;

  VTimerQueue::TimerEntry* authenticationTimer_ = nullptr;
  VTimerQueue::TimerEntry* idleTimer_ = nullptr;
  VUnknownPointer<TriggerQueue> triggerQueue_ = MakeObject<TriggerQueue>();
  TriggerFileTransferredList transferredFiles_;
  std::vector<VUnknownPointer<IUnknown>> keptObjects_;
};
