#pragma once

#include <array>

#include "config/KovelConfig.h"

// What the sessions of a daemon know of a remote root's server, so that one of them finds out
// for all. It is forgotten after some minutes, and with each reload.
class RemoteOutage {
 public:
  // Called by the master before its first fork. False with an errno.
  static bool CreateTable(int* error);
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
