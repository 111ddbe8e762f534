#pragma once

#include <optional>

#include "OpenSSL/Owned.h"

// The subject of a certificate that is to be made. No program uses this yet, only its tests.
struct VCertificateName {
  enum class Field {
    CommonName,
    Organization,
    OrganizationalUnit,
    Locality,
    State,
    Country,
    Email
  };

  VUnicodeString commonName, organization, organizationalUnit, country, locality, state, email;

  // Adds the attributes that aren't empty, up to the first that OpenSSL refuses, which it answers.
  std::optional<Field> AddNameEntries(X509_NAME* name) const;
  // The first attribute that a certificate can't hold, if there is one.
  std::optional<Field> GetFailedField() const;
};
