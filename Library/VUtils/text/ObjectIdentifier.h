#pragma once

#include <cstddef>
#include <cstdint>

#include "Library/VUtils/text/VBasicString.h"

// ASN.1 object identifiers between dotted text («1.2.840.113554.1.2.2») and DER bytes. Components
// have 32 bits. `withHeader` means that the bytes begin with the tag and the length. A malformed
// header or text gives an empty result.
VString VOidToText(const uint8_t* der, size_t length, bool withHeader);
VString VOidFromText(const char* text, bool withHeader);
