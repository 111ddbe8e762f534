#pragma once

#include <array>

#include "config/KovelConfig.h"

// What the sessions of all daemons know of a remote root's server, so that one of them finds out
// for all. It is forgotten after some minutes, and with each reload.
class RemoteOutage {
 public:
  // For the master, before its first fork. The table lies in a file that the daemons have in
  // common; where there can be none, each daemon has its own. False with an errno.
  static constexpr char kTablePath[] = "/run/tervox-outages";
  static bool OpenTable(int* error, const char* path = kTablePath);
  static void ForgetAll();

  enum class Kind : uint32_t {
    None,
    Silent,   // listings don't wait for it
    Refusal,  // of the log-in: tried again and again, it would get the account locked
  };

  explicit RemoteOutage(const VirtualRoot::Remote& settings);

  bool operator==(const RemoteOutage&) const = default;  // the same log-in
  Kind Get() const;
  void Set(Kind kind) const;

 private:
  std::array<uint64_t, 2> key_;
};
