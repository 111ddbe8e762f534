#pragma once

#include <sys/types.h>

#include <optional>
#include <string_view>
#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"
#include "httpsd/logins/SuperSession.h"

// The web log-ins of all processes of the daemon: live tokens, tokens that have ended with their
// reasons, and which process uses which token. It is made before the first fork. A lock that can't
// be had leaves everything as it is, and no token is valid then.
//
// A log-in ends once, in whichever process comes first. That call adds it to `ended`, and its
// caller tells of the end.
class VGlobalTokenCache {
 public:
  static constexpr size_t kTokenLength = 95;
  static constexpr size_t kTokenLimit = 5000;
  static constexpr size_t kConnectionLimit = 32768;
  static constexpr time_t kRetentionSeconds = 1800;  // of the reason why a token ended

  using EndedList = std::vector<EndedSession>;
  // A connection's use of a token. It begins within a request.
  struct Hold {
    size_t index;
    SuperSession session;  // as it was then
  };

  bool Create(IReportMessageParams& error);
  uint32_t NextSessionNumber();

  // Without a free record the one that ended first gives way, then a log-in of the user who has
  // most: the one that is idle longest. Nothing when a request runs under each log-in, and when
  // only users who have fewer could give way.
  std::optional<Hold> AddToken(std::string_view token, const SuperSession& session, pid_t process,
                               EndedList& ended);
  bool IsFull();
  // Nothing, with the reason, for a token that isn't live. See AcceptAddress: others end it.
  std::optional<Hold> JoinToken(std::string_view token, std::string_view clientAddress,
                                pid_t process, TokenEnd& reason, EndedList& ended);
  // Log-ins with the same password share a token, and each serves one connection at a time. This
  // takes over one that another connection has left, if there is any.
  std::optional<Hold> TakeToken(std::string_view token, pid_t process, EndedList& ended);
  void EndToken(std::string_view token, TokenEnd reason, EndedList& ended);

  // A token isn't idle while a request runs. BeginRequest answers why it has ended, if it has. With
  // EndRequest, the other connections get to know the user's umask.
  std::optional<TokenEnd> BeginRequest(const Hold& hold, EndedList& ended);
  void EndRequest(const Hold& hold, std::optional<mode_t> umask = {});
  // For the process itself, and for the master when the process has ended.
  enum class Leave { ForGood, ForAnotherLogin };
  void RemoveConnection(pid_t process, EndedList& ended, Leave leave = Leave::ForGood);

  // Ends what has expired, and forgets what ended long ago.
  void Sweep(EndedList& ended);

 private:
  struct Data;
  class Access;

  VSharedMemoryCache memory_;
  Data* data_ = nullptr;
};
