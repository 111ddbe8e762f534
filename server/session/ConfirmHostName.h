#pragma once

#include <functional>

#include "Library/VUtils/net/IHostnameResolver.h"

// Whether a reverse look-up has found that the address has no name. Then no rule that names a host
// is about this client. After a look-up that failed, it might be.
bool HasNoName(const IReportMessageParams& status);
bool LeadsTo(const HostnameResolution& found, const AddressPointer& address);

// The answer to ConfirmHostName: `status` tells why the look-up failed, if it did. `found` holds
// the addresses of the name.
using NameConfirmation = std::function<void(const IReportMessageParams& status,
                                            const HostnameResolution& found, bool leadsBack)>;

// Looks up the addresses of a name that a reverse look-up of `address` has given. The name counts
// only if `address` is one of them: the owner of an address can give it anybody's name.
void ConfirmHostName(const VString& name, const AddressPointer& address, NameConfirmation done);
