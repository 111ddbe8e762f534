/*
 * Takes the name of a token's key store apart into provider path, filters and options. The prefix
 * decides whether the text is such a name at all. After that, one field that TakeField refuses
 * makes the whole name invalid.
 */
#include "ssh/pkcs11/Pkcs11StoreName.h"

#include "Library/VUtils/text/Tokenize.h"

namespace SSH2 {

static bool CutPrefix(std::wstring_view& text, std::wstring_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

static bool TakeField(std::wstring_view field, Pkcs11StoreName& name) {
  constexpr std::wstring_view kSerialField = L"SN=";
  if (CutPrefix(field, L"prov=")) {
    name.providerPath = VUnicodeString(field);
  } else if (field == L"cert" || field == L"standard") {
    // Contradicts an earlier request for raw keys, so «pkcs11key::prov=a::cert» is refused.
    return !name.options.rawKeys;
  } else if (CutPrefix(field, kOpenSSHCertificateField)) {
    name.certificateFile = VUnicodeString(field);
  } else if (field.find(kSerialField) != field.npos) {
    name.serialFilter = VUnicodeString(field.substr(kSerialField.size()));
  } else if (field == L"rawkey") {
    name.options.rawKeys = true;
  } else {
    return false;
  }
  return true;
}

std::optional<Pkcs11StoreName> ParsePkcs11StoreName(std::wstring_view text,
                                                    KeyStoreOptions options) {
  Pkcs11StoreName name;
  name.options.rawKeys = CutPrefix(text, L"pkcs11key::");
  if (!name.options.rawKeys && !CutPrefix(text, L"pkcs11::")) return {};

  std::vector<std::wstring> fields;
  // An empty field is kept here and then refused, as in «prov=a::::rawkey».
  VTokenizeStdString(text, fields, {L"::"}, {L"\"\""}, /*skipEmpty=*/false, /*stripQuotes=*/true);
  if (fields.empty()) return {};
  for (const std::wstring& field : fields) {
    if (!TakeField(field, name)) return {};
  }
  // Merged after the fields, so that a caller who wants raw keys can still pass a name with
  // «cert».
  name.options.rawKeys |= options.rawKeys;
  name.options.ignoreValidity = options.ignoreValidity;
  return name;
}

}  // namespace SSH2
