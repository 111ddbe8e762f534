#pragma once

#include <functional>

#include "Library/VUtils/log/VReportMessageRouter.h"
#include "server/interfaces/IClientSession.h"

// Whether a record that a client causes is written, or left out because `owner`, he or his network,
// causes too many. The log is told of what is left out.
bool AdmitClientRecord(const VLogEvent& event, const VUnicodeString& owner);
// The same for the file of a remote root, which is told instead. What users cause there takes
// nothing from their share of the log.
bool AdmitRootRecord(const VLogEvent& event, const VUnicodeString& owner,
                     VReportMessageDestination& file);
// The address or, of IPv6, the network that one client can have whole.
VUnicodeString GetNetworkName(const IInternetAddress& client);

// Keeps a session's client from filling the disk through the log. Before the log-in all records
// count to his network; those about log-ins by themselves, so that others can't hide them. Later
// the user has an account. His log-ins, and what he does with files, are always written.
class SessionLogFilter final : public IReportFilter {
 public:
  // `onTooMuch` is called once, in the middle of whatever logs, for a connection that has caused
  // many records without a log-in.
  SessionLogFilter(const IClientSession& session, std::function<void()> onTooMuch);
  ~SessionLogFilter();
  SessionLogFilter(const SessionLogFilter&) = delete;
  SessionLogFilter& operator=(const SessionLogFilter&) = delete;

  bool Admits(const VLogEvent& event) override;

 private:
  bool AdmitsOfUser(const VLogEvent& event) const;
  bool AdmitsOfStranger(const VLogEvent& event);

  const IClientSession& session_;
  std::function<void()> onTooMuch_;
  size_t size_ = 0;
};
