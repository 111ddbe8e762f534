#pragma once

#include "config/accounts/UserDatabase.h"

// Who an identifier of the internal user database stands for.
// No program uses this yet, only its tests.
struct AccountRecord {
  enum class Kind { Unknown, User, Group };

  VUnicodeString name;  // «<internal>\bob»; empty where the database has none for the identifier
  Kind kind = Kind::Unknown;
};

// Stands for a group in every database, though none has an entry for it.
VSecurityIdentifier GetReservedGroupIdentifier();

AccountRecord LookupSecurityIdentifier(const UserDatabase& database,
                                       const VSecurityIdentifier& identifier);
