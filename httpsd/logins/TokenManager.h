#pragma once

#include "httpsd/logins/MasterWatch.h"
#include "httpsd/logins/VGlobalTokenCache.h"
#include "server/actions/TriggerQueue.h"
#include "server/interfaces/IClientSession.h"

// Issues and ends web tokens. Each process has its copy of this object, and all share the table. A
// session process holds the token of its connection here. The master ends tokens that have expired,
// and those of processes that were killed. The process that ends a token logs that and fires the
// Logout triggers.
class TokenManager {
 public:
  bool Create(IReportMessageParams& error);  // called by the master, before its first fork
  uint32_t NextSessionNumber() { return cache_.NextSessionNumber(); }

  // ---- In a session process. ----
  void BeginSession(IClientSession& session) { session_ = &session; }  // to be called first

  // ---- During a request, while the process holds no token. ----
  // Issues a token to the user who has logged in: `passwordToken`, or a random one if that is
  // empty. Returns 0 or the message of the failure.
  uint32_t IssueToken(bool outlivesConnections, const std::string& passwordToken);
  // Joins the token's log-in. Returns why the token is refused, if it is.
  std::optional<TokenEnd> ValidateToken(const std::string& token);
  // Several log-ins by password can have the same token. Takes over one of them that no connection
  // uses, if there is any.
  bool TakeToken(const std::string& passwordToken);

  // ---- The token that the process holds. ----
  const std::string& GetToken() const { return token_; }  // empty: none
  const SharedLogin* GetLogin() const { return hold_ ? &hold_->login : nullptr; }
  std::optional<TokenEnd> BeginRequest();  // returns why the token has ended, if it has
  void EndRequest();
  using Leaving = VGlobalTokenCache::Leaving;
  void RemoveConnection(Leaving why = Leaving::Closed);  // from the token's log-in

  void EndToken(std::string_view token, TokenEnd reason);  // also one that other processes hold

  // Makes a token of the user's name, the password and the client's address. The same three give
  // the same token until the master ends or reloads its configuration.
  std::string GetPasswordToken(const std::string& userName, const VString& password) const;

  MasterWatch& GetMasterWatch() { return masterWatch_; }

  // ---- In the master. ----
  bool MakePasswordKey();  // no earlier password token is found any more
  void Sweep();
  void OnProcessEnded(pid_t process);

 private:
  void ReportEnded();
  void ReportEnd(const EndedLogin& ended);

  VGlobalTokenCache cache_;
  MasterWatch masterWatch_;
  uint8_t passwordKey_[32];
  VGlobalTokenCache::EndedList ended_;  // not reported yet
  const VUnknownPointer<TriggerQueue> triggerQueue_ = MakeObject<TriggerQueue>();  // the master's

  std::string token_;
  std::optional<VGlobalTokenCache::Hold> hold_;
  IClientSession* session_ = nullptr;  // null in the master
};
