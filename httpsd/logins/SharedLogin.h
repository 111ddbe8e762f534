#pragma once

#include <sys/types.h>

#include <array>
#include <cstdint>
#include <ctime>
#include <optional>

// Why a web log-in has ended.
enum class TokenEnd : uint32_t {
  Unknown = 0,  // also for a token that isn't in the table
  Logout = 2,
  Idle = 3,
  HardExpiry = 4,
  Killed = 5,  // by the administrator; no program does that yet
  NewAddress = 6,
};

// A hash that changes with the password, or if another account gets the name (GetAccountMark).
using AccountMark = std::array<uint8_t, 32>;

// What a web token stands for: one log-in of one user, over any number of connections. Each
// connection is a process of its own, so this lies in shared memory and holds no pointer.
struct SharedLogin {
  static constexpr size_t kAddressSize = 72;

  char userName[256] = {};  // UTF-8
  AccountMark account = {};
  std::optional<mode_t> umask = {};  // for new files, once a connection has found it
  uint32_t sessionNumber = 0;
  // Hashes of the paths of the sub-configurations that applied at the log-in: the network's and the
  // user's.
  std::array<size_t, 2> subconfigurations = {};

  char clientAddress[kAddressSize] = {};  // where the user logged in from; without port
  char otherAddress[kAddressSize] = {};   // the first one of the other family: see AcceptAddress
  char serverAddress[kAddressSize] = {};
  uint16_t clientPort = 0, serverPort = 0;
  char protocol[8] = {};  // as triggers have it

  // True for a browser, which comes back with its cookie, and for a log-in by password whose
  // connection now serves another user, as a proxy's does. Any other log-in ends with its last
  // connection.
  bool outlivesConnections = false;
  // From then on, no other connection can take over a log-in by password: the password must be
  // checked again. 0 for other log-ins.
  time_t passwordRecheckTime = 0;
  uint32_t idleSeconds = 0;  // how long the log-in may be idle; 0: no limit
  time_t lastActivity = 0;
  time_t hardExpiry = 0;  // the log-in ends then, even if it is in use
};

struct EndedLogin {
  SharedLogin login;
  TokenEnd reason;
};
