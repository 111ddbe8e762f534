#pragma once

#include "config/accounts/UserDatabase.h"

struct AccountRecord {
  enum class Kind { Unknown, User, Group };

  VUnicodeString name;  // «<internal>\bob»; empty where the database has none for the identifier
  Kind kind = Kind::Unknown;
};

// Stands for a group in every database, though none has an entry for it.
VSecurityIdentifier GetReservedGroupIdentifier();

AccountRecord LookupSecurityIdentifier(const UserDatabase& database,
                                       const VSecurityIdentifier& identifier);
