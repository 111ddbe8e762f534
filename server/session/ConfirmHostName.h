#pragma once

#include <functional>

#include "Library/VUtils/net/IHostnameResolver.h"

// Whether a look-up has worked but found nothing: the address has no name, or the name no address.
bool HasFoundNothing(const IReportMessageParams& status);
// Whether `address` is among the addresses that were found for a name.
bool LeadsTo(const HostnameResolution& found, const AddressPointer& address);

// Gets the result of ConfirmHostName. `status` tells why the look-up failed, if it did. `found` has
// the addresses of the name, and `leadsBack` tells whether `address` is one of them.
using NameConfirmation = std::function<void(const IReportMessageParams& status,
                                            const HostnameResolution& found, bool leadsBack)>;

// Looks up the addresses of a name that a reverse look-up of `address` has given. The name counts
// only if `address` is one of them: the owner of an address can give it anybody's name.
void ConfirmHostName(const VString& name, const AddressPointer& address, NameConfirmation done);
