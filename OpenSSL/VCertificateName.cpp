/*
 * Writes the texts that are set into an X509_NAME as UTF-8 attributes, and can try them out on a
 * scratch name beforehand.
 */
#include "OpenSSL/VCertificateName.h"

#include <openssl/x509.h>

#include "Library/VUtils/text/Encoding.h"

std::optional<VCertificateName::Field> VCertificateName::AddNameEntries(X509_NAME* name) const {
  const struct {
    Field field;
    const char* key;
    const VUnicodeString& text;
  } attributes[] = {
      {Field::CommonName, "CN", commonName},
      {Field::Organization, "O", organization},
      {Field::OrganizationalUnit, "OU", organizationalUnit},
      {Field::Country, "C", country},
      {Field::Locality, "L", locality},
      {Field::State, "ST", state},
      {Field::Email, "emailAddress", email},
  };
  for (const auto& [field, key, text] : attributes) {
    if (text.IsEmpty()) continue;
    VString utf8;
    // The arguments -1 and 0 append each attribute as a component of its own. Attributes added
    // before a refused one stay in the name.
    if (!VTryUnicodeToUTF8(text, utf8) ||
        X509_NAME_add_entry_by_txt(name, key, MBSTRING_UTF8,
                                   reinterpret_cast<const unsigned char*>(utf8.c_str()),
                                   utf8.GetLength(), -1, 0) != 1) {
      return field;
    }
  }
  return {};
}

std::optional<VCertificateName::Field> VCertificateName::GetFailedField() const {
  // The name is only for the trial and is dropped on return. Free has no overload for X509_NAME,
  // hence the deleter.
  const std::unique_ptr<X509_NAME, decltype(&X509_NAME_free)> name(X509_NAME_new(), X509_NAME_free);
  return AddNameEntries(name.get());
}
