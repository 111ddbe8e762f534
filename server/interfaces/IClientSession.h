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
  // The server's configuration, changed by the sub-configurations that the session has loaded.
  virtual std::shared_ptr<const KovelConfig> GetConfig() const = 0;
  // Whether "Access Control" grants the user all `rights` (access_type), and whether "SFTP Command
  // Control" allows the user a command. The daemon's list and the session's must both agree.
  bool HasRight(uint32_t rights) const;
  bool MayUseSftpCommand(uint32_t command) const;
  // Finds the user's umask, if it isn't known yet, and puts it in force. That may run the user's
  // login scripts, and so isn't done at each log-in: code that works as the user calls this before
  // it creates a file or folder.
  void SettleUmask() const;
  // Lays the user's sub-configuration over the session's configuration. If the file can't be read
  // or has an error, the answer is false, and the session must end.
  virtual bool ApplyUserSubconfiguration() = 0;
  // Called when the client names another user or logs off.
  virtual void DropUserSubconfiguration() = 0;
  // Whether the user's own connection filters or "Access Control" refuse the log-in, even with the
  // right password. If so, logs that. Callers apply the user's sub-configuration first, and check
  // the password only afterwards: otherwise the client could learn from the refusal that the
  // password was right, or change an expired one.
  virtual bool IsUserBarred() { return false; }
  virtual const ConnectionFilterList& GetConnectionFilterList() const = 0;
  virtual const ConnectionFilterList& GetPortForwardFilterList() const = 0;

  // ---- Events. ----
  // Counts a failed log-in of the client's address. True if the address is now banned: the session
  // must end.
  virtual bool OnAuthenticationFailure() = 0;
  // Asked again at each log-in, as the client may have opened many connections before the ban.
  virtual bool IsClientBanned() const = 0;
  // Logs that `method` has proved who the user is, and forgets the failed log-ins of this
  // connection, and those of the user from this address.
  virtual void RecordLoginSuccess(const char* method) = 0;
  // Whether the user has logged in before, over another connection. /etc/nologin stops only new
  // log-ins.
  virtual bool IsLoginAdopted() const { return false; }
  // With `maximumReached`, fires the triggers for a failure that ends the session, else those for
  // each failure.
  virtual void FireAuthenticationFailedTriggers(bool maximumReached) = 0;
  virtual TriggerQueue& GetTriggerQueue() = 0;
  virtual TriggerFileTransferredList& GetTransferredFiles() = 0;

  // Whether the client of an SSH or FTPS session has left, or the process was told to stop. Long
  // work that keeps the event loop from running asks this now and then, and gives up, as nobody
  // will get the result.
  virtual bool IsEnding() const { return false; }

  virtual VUnicodeString GetProtocolNames() const = 0;  // those in use: «SSH,SFTP»
  virtual void KeepObject(IUnknown* object) = 0;        // holds a reference until Shutdown
};

using SessionPointer = VUnknownPointer<IClientSession>;
