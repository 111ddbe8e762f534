#pragma once

#include <chrono>
#include <functional>

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/net/ISocket.h"
#include "keyassist/CommandLine.h"
#include "keyassist/SSHGlobalConfig.h"

// The running program: its settings and its event loop.
class KeyassistUnix {
 public:
  // After each turn of the loop, a second apart at most, with the time that the turn waited.
  using Tick = std::function<void(std::chrono::nanoseconds waited)>;

  explicit KeyassistUnix(const CommandLine& commandLine, const SSHGlobalConfig& config = {});
  ~KeyassistUnix();
  KeyassistUnix(const KeyassistUnix&) = delete;
  KeyassistUnix& operator=(const KeyassistUnix&) = delete;

  const CommandLine& GetCommandLine() const { return commandLine_; }
  const SSHGlobalConfig& GetConfig() const { return config_; }
  IDeferredProcedureDispatcher* GetDispatcher() const { return selector_.Get(); }
  SocketPointer CreateSelectSocket() const;

  // Until Stop; 0 or the first failure given to it. A signal ends the process with status 255.
  uint32_t Run(const Tick& tick);
  void Stop(uint32_t failure);  // 0 or a message identifier
  bool IsStopped() const { return isStopped_; }

 private:
  const CommandLine& commandLine_;
  const SSHGlobalConfig config_;
  const VUnknownPointer<VSelector> selector_;
  const VUnknownPointer<IHostnameResolver> resolver_;
  bool isStopped_ = false;
  uint32_t firstFailure_ = 0;
};
