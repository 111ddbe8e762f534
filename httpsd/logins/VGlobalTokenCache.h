#pragma once

#include <sys/types.h>

#include <optional>
#include <string_view>
#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"
#include "httpsd/logins/SharedLogin.h"

// The web log-ins of all processes of the daemon: live tokens, the reasons why others have ended,
// and which process uses which token. The master creates it before the first fork. If locking
// fails, nothing changes and no token is valid.
//
// A log-in ends only once, though several processes may find that it must. The call that ends it
// adds it to `ended`, and the caller logs that.
class VGlobalTokenCache {
 public:
  static constexpr size_t kTokenLength = 95;
  static constexpr size_t kTokenLimit = 5000;
  static constexpr size_t kConnectionLimit = 32768;
  static constexpr time_t kRetentionSeconds = 1800;  // for the reason why a token has ended

  using EndedList = std::vector<EndedLogin>;
  // A connection's use of a token. The request that starts it needs no BeginRequest.
  struct Hold {
    size_t index;
    SharedLogin login;  // as it was when the use began
  };

  bool Create(IReportMessageParams& error);
  uint32_t NextSessionNumber();

  // If there are too many log-ins, the one whose last request ended longest ago ends. Returns
  // nothing if there are too many connections.
  std::optional<Hold> AddToken(std::string_view token, const SharedLogin& login, pid_t process,
                               EndedList& ended);
  // Returns nothing and sets `reason` if the token isn't live. If AcceptAddress refuses the
  // address, the token ends.
  std::optional<Hold> JoinToken(std::string_view token, std::string_view clientAddress,
                                pid_t process, TokenEnd& reason, EndedList& ended);
  // Log-ins of a user by password have the same token, and each serves one connection at a time.
  // TakeToken takes over one that no connection uses, if there is any.
  std::optional<Hold> TakeToken(std::string_view token, pid_t process, EndedList& ended);
  void EndToken(std::string_view token, TokenEnd reason, EndedList& ended);

  // A token isn't idle between these two calls. BeginRequest returns why the token has ended, if it
  // has. EndRequest stores the user's umask for the log-in's other connections.
  std::optional<TokenEnd> BeginRequest(const Hold& hold, EndedList& ended);
  void EndRequest(const Hold& hold, std::optional<mode_t> umask = {});
  // RemoveConnection removes the process's connection from its log-in. It is called by the process
  // itself, and by the master when the process has ended. ForAnotherLogin means that the connection
  // changes to another log-in, as when a proxy sends another user's request. A log-in by password
  // that is left in this way stays valid without a connection, at most until its
  // passwordRecheckTime. The log-in ends earlier if it is idle, or if a connection that uses it
  // logs off.
  enum class Leaving { Closed, LoggedOff, ForAnotherLogin };
  void RemoveConnection(pid_t process, EndedList& ended, Leaving why = Leaving::Closed);

  // Ends what has expired, and forgets what ended long ago.
  void Sweep(EndedList& ended);

 private:
  struct Data;
  class Access;

  VSharedMemoryCache memory_;
  Data* data_ = nullptr;
};
