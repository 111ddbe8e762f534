/*
 * Finds the name of an internal identifier and whether it belongs to a user or a group.
 */
#include "config/accounts/AccountLookup.h"

VSecurityIdentifier GetReservedGroupIdentifier() {
  return VSecurityIdentifier::FromGuid({0x3f, 0x4d, 0x17, 0xa7, 0x50, 0x69, 0x27, 0x4d, 0x97, 0xfd,
                                        0x0d, 0x39, 0xf0, 0xc3, 0xb8, 0x78});
}

AccountRecord LookupSecurityIdentifier(const UserDatabase& database,
                                       const VSecurityIdentifier& identifier) {
  AccountRecord record{database.NameFromSecurityIdentifier(identifier, /*qualified=*/true)};
  // The unqualified name is the one to ask the database about; the record keeps the qualified one.
  const VUnicodeString name = database.NameFromSecurityIdentifier(identifier, /*qualified=*/false);
  // Groups come first, so a name that is both counts as a group.
  if (identifier == GetReservedGroupIdentifier() || database.GroupExists(name)) {
    record.kind = AccountRecord::Kind::Group;
  } else if (database.UserExists(name)) {
    record.kind = AccountRecord::Kind::User;
  }
  return record;
}
