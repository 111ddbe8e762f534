#pragma once

#include <sys/types.h>

#include <array>
#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"

// Both ends of a new pipe, close-on-exec and above the standard descriptors. 0 or an errno.
int OpenProxyPipe(int& readEnd, int& writeEnd);

// A program that is started as a child process, and doesn't outlive this object.
class ProxyProcess {
 public:
  ProxyProcess() = default;
  ProxyProcess(const ProxyProcess&) = delete;
  ProxyProcess& operator=(const ProxyProcess&) = delete;
  ~ProxyProcess() { Stop(); }

  // The child gets `standard` as its descriptors 0 to 2, this process's own for -1, and no others.
  // 0 once the program runs, or else an errno, of which `failure` tells.
  int Start(std::vector<std::string> words, const std::array<int, 3>& standard,
            VReportMessageParams& failure);
  bool IsRunning() const { return id_ != -1; }  // or has ended unnoticed

  // Its status, as waitpid gives it. Nothing when the time is up.
  std::optional<int> WaitForExit(std::chrono::milliseconds limit);

  void Stop();  // asks it to end, and kills it if it doesn't

 private:
  bool Reap(int options);

  pid_t id_ = -1;
  int status_ = 0;
};

VString JoinWords(const std::vector<std::string>& words);
