/*
 * Carries listen addresses between configuration entries, the settings store and memory. The HTTP
 * and FTPS types extend the base methods by calling them, but none is virtual, so a call through
 * ListenAddress leaves out the additions. Parsing accepts any address text; only Validate tells
 * whether it is usable. The password flag has its own load and save calls, and since it takes part
 * in comparisons, an entry loaded without LoadCredentials can differ from the one that was saved.
 */
#include "config/items/ListenAddress.h"

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/text/NumberText.h"
#include "config/items/ItemMessages.h"
#include "config/profile/ProfileFilename.h"

bool ListenAddress::Parse(BlockWords& words) {
  words.Take(L"address", address);
  words.Take(L"certificatepath", certificatePath);
  address = Unquote(address);
  certificatePath = Unquote(certificatePath);
  return true;
}

// The result tells a missing value from a stored 0. If the value is missing, `out` keeps what it
// had, such as the member's default.
static bool ReadFlag(VProfileKey& key, const wchar_t* name, bool& out) {
  uint32_t flag;
  if (!key.ReadDword(name, flag)) return false;
  out = flag != 0;
  return true;
}

// Fails if either value is missing; without an address, the certificate path isn't even read.
bool ListenAddress::Load(VProfileKey& key) {
  return key.ReadString(L"Address", address) &&
         key.ReadString(L"Certificate Path", certificatePath);
}

bool ListenAddress::Save(VProfileKey& key, size_t) const {
  return key.WriteString(L"Address", address.c_str()) &&
         key.WriteString(L"Certificate Path", certificatePath.c_str());
}

void ListenAddress::LoadCredentials(VProfileKey& key) {
  ReadFlag(key, L"Certificate is Password Protected", certificateIsPasswordProtected);
}

bool ListenAddress::SaveCredentials(VProfileKey& key) const {
  return key.WriteDword(L"Certificate is Password Protected", certificateIsPasswordProtected);
}

bool ListenAddress::Validate(const wchar_t* name, IReportMessageParams& report) const {
  // The certificate is checked first, so if both are wrong, the address isn't reported.
  if (!ProfileFilename(name, certificatePath).Validate(report)) return false;
  if (ParseInternetAddress(address.c_str())) return true;
  report.Reset(msg::ConfiguredListenAddressNotValid);
  report.AddInsert(name);
  report.AddInsert(address.c_str());
  return false;
}

// The text comparison lets equal texts match even if they are no valid addresses, such as two
// empty ones.
bool ListenAddress::operator==(const ListenAddress& other) const {
  return (address == other.address || AreSameAddress(address.c_str(), other.address.c_str())) &&
         certificatePath == other.certificatePath &&
         certificateIsPasswordProtected == other.certificateIsPasswordProtected;
}

// Index stores the entry's place in the list, which the base version ignores.
bool HttpListenAddress::Save(VProfileKey& key, size_t position) const {
  return ListenAddress::Save(key, position) &&
         key.WriteDword(L"Index", static_cast<uint32_t>(position));
}

// A setting that can't be read must not fall back to a weaker one.
static bool TakeNumber(BlockWords& words, const wchar_t* word, uint32_t& out) {
  VUnicodeString text;
  // A missing word is no error and leaves the default in `out`. Only a word whose value isn't a
  // number fails, and with it the whole entry.
  return !words.Take(word, text) || VParseUInt32(text.c_str(), &out);
}

bool FtpsListenAddress::Parse(BlockWords& words) {
  return ListenAddress::Parse(words) &&
         TakeNumber(words, L"requiredencryptionlevel", requiredEncryptionLevel) &&
         TakeNumber(words, L"clientcertificateauthenticationmode",
                    clientCertificateAuthenticationMode);
}

bool FtpsListenAddress::Load(VProfileKey& key) {
  uint32_t isRequired;  // older settings stores have this in place of the level
  // The old value must come before the level, so that a stored level wins: with an old value of 1
  // and a level of 1, the result is 1 and not 2.
  if (key.ReadDword(L"Require Encrypted Connections", isRequired)) {
    requiredEncryptionLevel = isRequired ? 2 : 0;
  }
  key.ReadDword(L"Required Encryption Level", requiredEncryptionLevel);
  key.ReadDword(L"Client Certificate Authentication Mode", clientCertificateAuthenticationMode);
  // A missing value marks the entry as legacy, which ApplyGlobalSettings looks for.
  isLegacyEntry = !ReadFlag(key, L"Use Global Settings", useGlobalSettings);
  return ListenAddress::Load(key);
}

// As this writes «Use Global Settings» in any case, a saved entry is no longer a legacy one when
// it is loaded again.
bool FtpsListenAddress::Save(VProfileKey& key, size_t position) const {
  return ListenAddress::Save(key, position) &&
         key.WriteDword(L"Required Encryption Level", requiredEncryptionLevel) &&
         key.WriteDword(L"Client Certificate Authentication Mode",
                        clientCertificateAuthenticationMode) &&
         key.WriteDword(L"Use Global Settings", useGlobalSettings);
}

bool FtpsListenAddress::operator==(const FtpsListenAddress& other) const {
  return ListenAddress::operator==(other) && useGlobalSettings == other.useGlobalSettings &&
         requiredEncryptionLevel == other.requiredEncryptionLevel &&
         clientCertificateAuthenticationMode == other.clientCertificateAuthenticationMode;
}
