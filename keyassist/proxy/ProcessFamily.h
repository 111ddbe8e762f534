#pragma once

#include <sys/types.h>

#include <cstdint>
#include <map>

// A child process and its descendants, for one that has no process group of its own. Members stay
// members when their parent ends; what had left its parent before is not found.
class ProcessFamily {
 public:
  void SetHead(pid_t head);
  void Update();  // looks who has ended, and who is new

  // Both update first.
  void Signal(int number);
  bool HasEnded();

 private:
  std::map<pid_t, uint64_t> startTimes_;  // which tell a member from a later owner of its number
};
