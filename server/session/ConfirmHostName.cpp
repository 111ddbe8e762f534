#include "server/session/ConfirmHostName.h"

#include <algorithm>

#include "Library/VUtils/net/NetMessages.h"
#include "server/interfaces/ITervox.h"
#include "server/session/ResolveHelper.h"

bool HasNoName(const IReportMessageParams& status) {
  return status.GetMessageId() == msg::HostNotFound;
}

void ConfirmHostName(const VString& name, const AddressPointer& address, NameConfirmation done) {
  const auto compare = [address, done = std::move(done)](const IReportMessageParams& status,
                                                         const HostnameResolution& found) {
    const bool leadsBack = std::ranges::any_of(
        found.addresses, [&](const AddressPointer& each) { return each->IsEqual(address.Get()); });
    done(status, found, leadsBack);
  };
  GetServer()->GetHostnameResolver().ResolveName(MakeObject<ResolveHelper>(compare).Get(), nullptr,
                                                 name.c_str(), 0, IPPROTO_TCP);
}
