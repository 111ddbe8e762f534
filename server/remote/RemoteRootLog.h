#pragma once

#include "Library/VUtils/log/LogFileDestination.h"
#include "server/vfs/VirtualDirectory.h"

// Logs the connection of one remote root: its beginning, end and failures in the daemon's log, and
// the SSH library's traces in daily files. These lie in the log folder, in a folder with the root's
// name.
class RemoteRootLog {
 public:
  RemoteRootLog(IClientSession& session, const VirtualDirectory& root);

  void Log(int32_t topic, uint32_t message, const wchar_t* detail = L"") const;

  void OpenOwnFiles();  // tried once; later calls do nothing
  bool HasOwnFiles() const { return static_cast<bool>(files_); }
  void Trace(const IReportMessageParams& message, uint32_t flags) const;  // SSH2::TraceFlags

 private:
  IClientSession& session_;
  const VUnicodeString name_, host_;
  const uint16_t port_;
  bool isTried_ = false;
  VUnknownPointer<LogFileDestination> files_;
};
