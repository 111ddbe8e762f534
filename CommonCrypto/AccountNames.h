#pragma once

#include <cstdint>

#include "Library/VUtils/text/VBasicString.h"

// Splits «domain\user» or, without a backslash, «user@domain». Any other name is all user.
void SplitAccountName(const VUnicodeString& name, VUnicodeString& domain, VUnicodeString& user);

// «user@domain» when the domain has a dot, else «domain\user»; the user alone without a domain.
VUnicodeString JoinAccountName(const VUnicodeString& domain, const VUnicodeString& user);

// A new universally unique identifier.
void GenerateUuid(uint8_t out[16]);
