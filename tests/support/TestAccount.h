#pragma once

#include <unistd.h>

#include <cstdlib>
#include <string>

inline bool RunCommand(const std::string& command) {
  return system((command + " >/dev/null").c_str()) == 0;
}

// A Unix account with a group of its own, removed at the end. `options` are passed on to useradd.
class TestAccount {
 public:
  explicit TestAccount(const std::string& password = "", const std::string& options = "")
      : name_("tvx" + std::to_string(getpid()) + "n" + std::to_string(++made_)) {
    if (!RunCommand("useradd -M -U -s /bin/sh " + options + " " + name_) ||
        (!password.empty() && !RunCommand("echo '" + name_ + ":" + password + "' | chpasswd"))) {
      abort();
    }
  }
  ~TestAccount() { RunCommand("userdel -f " + name_ + " 2>/dev/null"); }
  TestAccount(const TestAccount&) = delete;
  TestAccount& operator=(const TestAccount&) = delete;

  const std::string& GetName() const { return name_; }

 private:
  static inline int made_ = 0;
  const std::string name_;
};
