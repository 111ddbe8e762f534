#pragma once

#include <set>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "config/filters/ConnectionFilterList.h"
#include "config/filters/DenyFilterListBase.h"
#include "config/filters/DenyHostsWhiteList.h"
#include "config/filters/ITemporaryBans.h"

// Clients that may not connect: those in the deny-hosts file, to which the server adds clients that
// fail to log in too often, and those banned for a time. An IPv6 client is banned with its whole
// network. A client in the white list is never refused.
class DenyHostsFilterList final : public DenyFilterListBase {
 public:
  explicit DenyHostsFilterList(ITemporaryBans& temporaryBans);  // which outlive the list

  void SetWhiteList(DenyHostsWhiteList whiteList);

  // Both do nothing for a client in the white list. BanInFile makes a temporary ban if it can't
  // write to the file, or if other users can, so that Load won't read it. With an empty path, the
  // ban ends with this process.
  void BanInFile(const AddressPointer& address, const wchar_t* path, uint32_t failureCount);
  void AddTemporaryBan(const AddressPointer& address, time_t bannedAt);  // in monotonic seconds
  void LiftTemporaryBans();

  // First lifts the temporary bans that are `unbanMinutes` old. A refusal puts msg::HostInDenyFile
  // or msg::HostTemporarilyBanned into the report, to which VServer adds the inserts. `isTrusted`:
  // the connection filters allow this very address (ConnectionFilterList::IsTrustedAddress). Such a
  // client is refused only if the file names its address.
  bool IsHostAllowed(const ResolvedHost& host, uint32_t unbanMinutes, IReportMessageParams& report,
                     bool isTrusted = false);

 private:
  void Clear() override;
  bool AddEntry(const VString& line) override;
  void LiftBansUntil(time_t time);

  std::set<VString> hosts_;  // addresses in canonical form, without port, and networks of clients
  DenyHostsWhiteList whiteList_;
  ITemporaryBans& temporaryBans_;
};
