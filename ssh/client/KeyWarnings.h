#pragma once

#include "ssh/keys/PublicKey.h"

namespace SSH2 {

// What the user should confirm before logging in with a key: a certificate that is out of date, an
// exponent of three. Identifier 0 when there is nothing.
VReportMessageParams GetKeyWarning(PublicKey& key, IDebugOutput& trace);

}  // namespace SSH2
