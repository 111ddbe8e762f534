#pragma once

#include "Library/VUtils/log/LogFileDestination.h"
#include "config/ServerConfig.h"

// The configuration of one session: that of the server, with other values for the options in a
// subconfiguration file, and the filter lists made from it. If the file names another log folder,
// the session gets a log of its own there, which the destructor closes.
class Subconfiguration {
 public:
  // Lays the file over `below`, or over the server's configuration if `below` is null. If the file
  // can't be read or has an error, the result is null, with the reason in `error`. `below` and
  // `sessionId` must outlive the result: the log reads the number again for each record, as that of
  // an HTTPS session changes with each log-in.
  static std::unique_ptr<Subconfiguration> Load(const VUnicodeString& path,
                                                const uint32_t& sessionId,
                                                const Subconfiguration* below,
                                                IReportMessageParams& error);
  ~Subconfiguration();
  Subconfiguration(const Subconfiguration&) = delete;
  Subconfiguration& operator=(const Subconfiguration&) = delete;

  // Called at each log-in, as accounts and groups may have changed since Load.
  void ResolveAccessLists();

  std::shared_ptr<const KovelConfig> GetConfig() const { return config_; }
  const ConnectionFilterList& GetConnectionFilters() const { return connectionFilters_; }
  const ConnectionFilterList& GetPortForwardFilters() const { return portForwardFilters_; }

 private:
  explicit Subconfiguration(std::shared_ptr<KovelConfig> config);
  void OpenLog(const uint32_t& sessionId, const Subconfiguration* below);

  const std::shared_ptr<KovelConfig> config_;
  const ConnectionFilterList connectionFilters_;
  const ConnectionFilterList portForwardFilters_;
  VUnknownPointer<LogFileDestination> log_;  // null if the session has no log of its own
  // The log of `below`, if it is in the same folder. It is off as long as `log_` is on: otherwise
  // each line would be written twice.
  VUnknownPointer<LogFileDestination> replacedLog_;
};
