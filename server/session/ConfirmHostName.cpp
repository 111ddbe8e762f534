/*
 * Tests whether a host name leads back to an address, by resolving the name and comparing each
 * address found with the expected one.
 */
#include "server/session/ConfirmHostName.h"

#include <netinet/in.h>

#include <algorithm>

#include "Library/VUtils/net/NetMessages.h"
#include "server/interfaces/ITervox.h"
#include "server/session/ResolveHelper.h"

bool HasFoundNothing(const IReportMessageParams& status) {
  return status.GetMessageId() == msg::HostNotFound;
}

// False if the look-up has found no addresses.
bool LeadsTo(const HostnameResolution& found, const AddressPointer& address) {
  return std::ranges::any_of(
      found.addresses, [&](const AddressPointer& each) { return each->IsEqual(address.Get()); });
}

void ConfirmHostName(const VString& name, const AddressPointer& address, NameConfirmation done) {
  // Holds its own copies of `address` and `done`, as the answer may come after ConfirmHostName has
  // returned. A failed look-up is passed on too, so `done` must check `status`.
  const auto compare = [address, done = std::move(done)](const IReportMessageParams& status,
                                                         const HostnameResolution& found) {
    done(status, found, LeadsTo(found, address));
  };
  GetServer()->GetHostnameResolver().ResolveName(MakeObject<ResolveHelper>(compare).Get(), nullptr,
                                                 name.c_str(), 0, IPPROTO_TCP);
}
