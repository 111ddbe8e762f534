#pragma once

#include "Library/VUtils/net/IInternetAddress.h"
#include "config/ServerConfig.h"
#include "server/interfaces/IUser.h"

class TriggerQueue;
class TriggerFileTransferredList;

// One client connection, as channels, file systems and triggers see it in the session's process.
class IClientSession : public IHasSessionId {
 public:
  // Fills in the session number, the addresses and the user name.
  virtual void SetLogEventInfo(VLogEvent& event) const = 0;

  // ---- Who is connected. ----
  virtual AddressPointer GetClientAddress() const = 0;  // null when there is none
  virtual AddressPointer GetServerAddress() const = 0;
  VString GetClientAddressText() const;  // without port; empty when there is none
  virtual UserPointer GetUser() const = 0;

  // ---- Configuration and rights. ----
  // The server's configuration, or with the session's sub-configurations laid over it.
  virtual std::shared_ptr<const KovelConfig> GetConfig() const = 0;
  // Whether "Access Control" grants the user all `rights` (access_type), and whether "SFTP Command
  // Control" allows the user a command. The daemon's list and the session's must both agree.
  bool HasRight(uint32_t rights) const;
  bool MayUseSftpCommand(uint32_t command) const;
  // To be called in the user's identity before something new is made there: the user's umask
  // is then in force. Finding it may run the user's login scripts, so it waits until it is needed.
  void SettleUmask() const;
  // Lays the authenticated user's sub-configuration over the session's. False: it can't be read,
  // and the session must end.
  virtual bool ApplyUserSubconfiguration() = 0;
  // For when the client names another user.
  virtual void DropUserSubconfiguration() = 0;
  // Whether a rule refuses the user, even with the right password. To be asked before the password
  // is checked, and after the user's sub-configuration is applied: otherwise the answer, or its
  // time, would tell that the password was right, or an expired one could be changed.
  virtual bool IsUserBarred() { return false; }
  virtual const ConnectionFilterList& GetConnectionFilterList() const = 0;
  virtual const ConnectionFilterList& GetPortForwardFilterList() const = 0;

  // ---- Events. ----
  // Counts a failed log-in against the client's address. True: the client is to be disconnected.
  virtual bool OnAuthenticationFailure() = 0;
  // Asked for each guess, as the client may have opened many connections before the ban.
  virtual bool IsClientBanned() const = 0;
  // Logs that `method` has proved who the user is, and forgets the user's failures.
  virtual void RecordLoginSuccess(const char* method) = 0;
  // Whether the user has logged in before, over another connection. A maintenance stops only new
  // log-ins.
  virtual bool IsLoginAdopted() const { return false; }
  virtual void FireAuthenticationFailedTriggers(bool maximumReached) = 0;
  virtual TriggerQueue& GetTriggerQueue() = 0;
  virtual TriggerFileTransferredList& GetTransferredFiles() = 0;

  // The client has left, or the daemon was told to stop. Long work that keeps the event loop from
  // running asks it, and gives up, as nobody will get the result.
  virtual bool IsEnding() const { return false; }

  virtual VUnicodeString GetProtocolNames() const = 0;  // in use, as «SSH,SFTP»
  virtual void KeepObject(IUnknown* object) = 0;        // holds a reference until the end
};

using SessionPointer = VUnknownPointer<IClientSession>;
