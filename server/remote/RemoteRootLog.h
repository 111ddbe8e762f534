#pragma once

#include "Library/VUtils/log/LogFileDestination.h"
#include "server/vfs/VirtualDirectory.h"

// Logs for the connection of one remote root: its course in the daemon's log, and the transport's
// traces in daily files of the root's own, in a folder of its name within the log folder.
class RemoteRootLog {
 public:
  RemoteRootLog(IClientSession& session, const VirtualDirectory& root);

  void Log(int32_t topic, uint32_t message, const wchar_t* detail = L"") const;

  void OpenOwnFiles();  // only the first call counts
  bool HasOwnFiles() const { return static_cast<bool>(files_); }
  void Trace(const IReportMessageParams& message, uint32_t flags) const;  // of SSH2::TraceFlags

 private:
  IClientSession& session_;
  const VUnicodeString name_, host_;
  const uint16_t port_;
  bool isTried_ = false;
  VUnknownPointer<LogFileDestination> files_;
};
