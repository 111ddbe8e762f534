#pragma once

#include "Library/VUtils/log/LogFileDestination.h"
#include "config/ServerConfig.h"

// A file laid over the configuration of one session, with what follows from it: filter lists, and a
// log file of the session's own when it names another folder. The destructor closes that log.
class Subconfiguration {
 public:
  // Lays the file over `below`, or over the server's configuration when that is null. `below` and
  // `sessionId` must outlive the result. Null with the reason in `error` when the file can't be
  // read or has an error.
  static std::unique_ptr<Subconfiguration> Load(const VUnicodeString& path,
                                                const uint32_t& sessionId,
                                                const Subconfiguration* below,
                                                IReportMessageParams& error);
  ~Subconfiguration();
  Subconfiguration(const Subconfiguration&) = delete;
  Subconfiguration& operator=(const Subconfiguration&) = delete;

  void ResolveAccessLists();  // as ITervox::ResolveAccessLists does for the server's

  std::shared_ptr<const KovelConfig> GetConfig() const { return config_; }
  const ConnectionFilterList& GetConnectionFilters() const { return connectionFilters_; }
  const ConnectionFilterList& GetPortForwardFilters() const { return portForwardFilters_; }

 private:
  explicit Subconfiguration(std::shared_ptr<KovelConfig> config);
  void OpenLog(const uint32_t& sessionId, const Subconfiguration* below);

  const std::shared_ptr<KovelConfig> config_;
  const ConnectionFilterList connectionFilters_;
  const ConnectionFilterList portForwardFilters_;
  VUnknownPointer<LogFileDestination> log_;          // null when the file names no other folder
  VUnknownPointer<LogFileDestination> replacedLog_;  // that of `below`, when the folder is the same
};
