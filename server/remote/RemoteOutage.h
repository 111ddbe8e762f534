#pragma once

#include <array>

#include "config/KovelConfig.h"

// The sessions of a daemon share what they know of a remote root's server: that it doesn't answer,
// or has refused the log-in. This is forgotten after some minutes, and with each reload.
class RemoteOutage {
 public:
  // Called by the master before its first fork. Returns false with an errno after a failure.
  static bool CreateTable(int* error);
  static void ForgetAll();

  enum class Kind : uint32_t {
    None,
    Silent,   // the server doesn't answer, so listings don't wait for it
    Refusal,  // it refused the log-in, and could lock the account after further tries
  };

  explicit RemoteOutage(const VirtualRoot::Remote& settings);

  bool HasSameLogin(const RemoteOutage& other) const { return key_ == other.key_; }
  Kind Get() const;
  void Set(Kind kind) const;

 private:
  std::array<uint64_t, 2> key_;
};
