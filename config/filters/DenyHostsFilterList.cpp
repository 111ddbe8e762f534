#include "config/filters/DenyHostsFilterList.h"

#include <algorithm>
#include <limits>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "config/filters/FilterMessages.h"

// The form in which addresses are kept and compared.
static VString ToKey(const AddressPointer& address) {
  return address ? UnmapIPv4(address)->ToNarrowString(false) : VString();
}

// What is banned for a client: its address, or its whole IPv6 network, as it can use every address
// there. Only this text goes into the file: a client can't choose what a ban line says.
static VString ToBanKey(const AddressPointer& address) {
  return address ? FormatClientNetwork(*UnmapIPv4(address)) : VString();
}

DenyHostsFilterList::DenyHostsFilterList(ITemporaryBans& temporaryBans)
    : DenyFilterListBase({L"hosts", L"Hosts", /*hasComments=*/true, msg::DenyHostsFileUnsafe}),
      temporaryBans_(temporaryBans) {}

void DenyHostsFilterList::SetWhiteList(DenyHostsWhiteList whiteList) {
  whiteList_ = std::move(whiteList);
}

void DenyHostsFilterList::BanInFile(const AddressPointer& address, const wchar_t* path,
                                    uint32_t failureCount) {
  const VString key = ToBanKey(address);
  if (key.IsEmpty() || whiteList_.Contains(address.Get()) || !hosts_.insert(key).second) return;
  if (AppendBanLine(key, path, failureCount) || !*path) return;
  // This process's own list ends with its client, so the temporary bans, which all processes share,
  // keep the client out.
  temporaryBans_.Add(key, VGetMonotonicSeconds());
}

void DenyHostsFilterList::AddTemporaryBan(const AddressPointer& address, time_t bannedAt) {
  const VString key = ToBanKey(address);
  if (key.IsEmpty() || whiteList_.Contains(address.Get())) return;
  temporaryBans_.Add(key, bannedAt);
}

void DenyHostsFilterList::LiftTemporaryBans() {
  LiftBansUntil(std::numeric_limits<time_t>::max());
}

bool DenyHostsFilterList::IsHostAllowed(const ResolvedHost& host, uint32_t unbanMinutes,
                                        IReportMessageParams& report, bool isTrusted) {
  LiftBansUntil(VGetMonotonicSeconds() - time_t{60} * unbanMinutes);

  const auto isWhite = [&](const auto& address) { return whiteList_.Contains(address.Get()); };
  if (std::any_of(host.addresses.begin(), host.addresses.end(), isWhite)) return true;

  for (const AddressPointer& address : host.addresses) {
    const VString key = ToBanKey(address);
    const bool isInFile = hosts_.contains(ToKey(address)) || (!isTrusted && hosts_.contains(key));
    if (!isInFile && (isTrusted || !temporaryBans_.Contains(key))) continue;
    report.Reset(isInFile ? msg::HostInDenyFile : msg::HostTemporarilyBanned);
    return false;
  }
  return true;
}

void DenyHostsFilterList::Clear() {
  hosts_.clear();
}

bool DenyHostsFilterList::AddEntry(const VString& line) {
  static const std::string kNetworkEnd = "/" + std::to_string(kClientPrefix);
  std::string host(line.c_str());
  const bool isNetwork = host.ends_with(kNetworkEnd);
  if (isNetwork) host.resize(host.size() - kNetworkEnd.size());
  const AddressPointer address = CreateInternetAddressFromText(host.c_str(), 0);
  if (!address || (isNetwork && UnmapIPv4(address)->GetFamily() != AF_INET6)) return false;
  hosts_.insert(isNetwork ? ToBanKey(address) : ToKey(address));
  return true;
}

void DenyHostsFilterList::LiftBansUntil(time_t time) {
  const VTime now = VTime::Now();
  for (const VString& address : temporaryBans_.RemoveUntil(time)) {
    Report(topic::kDebug, msg::TemporaryBanExpired, address, now.FormatGmt(L"%Y-%m-%d %H:%M:%S"));
  }
}
