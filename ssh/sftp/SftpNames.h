#pragma once

#include <cstdint>

#include "Library/VUtils/text/VBasicString.h"

namespace SSH2 {

inline constexpr uint32_t kNoId = UINT32_MAX;

// Accounts by the names that SFTP has for them: «ann@localhost», «ANONYMOUS@» for some special
// ones, «1234@{UID}» for an id without an account.
VUnicodeString SftpNameFromId(uint32_t id, bool isGroup);
// «ann», if this process has lately looked up that name; else nothing, so that clients don't learn
// the names of all accounts.
VUnicodeString SftpShownName(uint32_t id, bool isGroup);
// An empty name succeeds and gives kNoId. A failure gives it, too, with the reason in the last
// error.
bool SftpIdFromName(const VUnicodeString& name, uint32_t* id, bool isGroup);
VUnicodeString SftpLocalName(const VUnicodeString& name);  // for people: «ann»

}  // namespace SSH2
