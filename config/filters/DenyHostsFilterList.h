#pragma once

#include <set>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "config/filters/ConnectionFilterList.h"
#include "config/filters/DenyFilterListBase.h"
#include "config/filters/DenyHostsWhiteList.h"
#include "config/filters/ITemporaryBans.h"

// Clients that may not connect: those in the deny-hosts file, to which the server adds whoever
// fails to log in too often, and those banned for a time. A ban holds for the client's network
// where he has one of IPv6. The white list goes before both.
class DenyHostsFilterList final : public DenyFilterListBase {
 public:
  explicit DenyHostsFilterList(ITemporaryBans& temporaryBans);  // they outlive the list

  void SetWhiteList(DenyHostsWhiteList whiteList);

  // These do nothing for a client in the white list. A ban that can't be written to the file, or
  // that nobody would read there, holds for a time; without a file there is none.
  void BanInFile(const AddressPointer& address, const wchar_t* path, uint32_t failureCount);
  void AddTemporaryBan(const AddressPointer& address, time_t time);
  void LiftTemporaryBans();

  // Lets temporary bans go that are `unbanMinutes` old. A refusal puts msg::HostInDenyFile or
  // msg::HostTemporarilyBanned into the report, whose inserts are the session's to add.
  // A trusted one is never counted, and not banned with its network.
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
