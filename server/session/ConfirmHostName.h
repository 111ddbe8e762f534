#pragma once

#include <functional>

#include "Library/VUtils/net/IHostnameResolver.h"

// Whether a reverse look-up has ended well and without a name. Who has none is nobody whom a rule
// calls by name; when the name server doesn't answer, he might be.
bool HasNoName(const IReportMessageParams& status);

// The answer to ConfirmHostName: a failed look-up is told in `status`. `found` is what the name
// leads to.
using NameConfirmation = std::function<void(const IReportMessageParams& status,
                                            const HostnameResolution& found, bool leadsBack)>;

// Whoever runs the name server of an address can give it any name. So a name that was looked up for
// an address counts only when this has found that it leads back there.
void ConfirmHostName(const VString& name, const AddressPointer& address, NameConfirmation done);

// Both at once, and blocking: for a client who can do nothing else meanwhile. False when the name
// leads elsewhere, or with `failure` when nobody knows. A host without a name is marked as such.
bool FindHostName(const AddressPointer& address, HostnameResolution& host,
                  IReportMessageParams& failure);
