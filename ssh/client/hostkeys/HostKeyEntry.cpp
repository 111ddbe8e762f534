/*
 * Translates between index lines and entries, and decides which entries apply to a host. Parse and
 * Format share four comma-separated fields: kind, name, address with port, and key file. Matches
 * compares kind and port, then leaves the rest to VouchesFor for authorities and IsHost for single
 * hosts. Both compare addresses as text, so the wanted host must have passed through Normalised.
 */
#include "ssh/client/hostkeys/HostKeyEntry.h"

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/text/Tokenize.h"

namespace SSH2 {

static constexpr std::string_view kPatternStart = "*.";

// Parses a numeric address and prints it again, which gives it the form that Parse stores; names
// are returned unchanged.
static VString Normalise(const VString& text) {
  if (!IsNumericAddress(text.c_str())) return text;
  const AddressPointer address = CreateInternetAddressFromText(text.c_str(), 0);
  return address ? address->ToNarrowString(/*withPort=*/false) : text;
}

KnownHost KnownHost::Normalised() const {
  return {Normalise(name), Normalise(address), port};
}

std::optional<HostKeyEntry> HostKeyEntry::Parse(const VUnicodeString& line) {
  if (line.IsEmpty() || line[0] == L'#') return {};
  std::vector<std::wstring> fields;
  VTokenizeStdString(line, fields, {L","}, {L"\"\""}, /*skipEmpty=*/false, /*stripQuotes=*/true);
  if (fields.size() != 4) return {};
  const AddressPointer address = ParseInternetAddress(fields[2].c_str());
  if (!address) return {};

  HostKeyEntry entry;
  if (fields[0].find(L'C') != std::wstring::npos) entry.kind = HostKeyKind::Authority;
  // Tested last, so a field with both letters means SSH1; one with neither leaves the entry's
  // default kind.
  if (fields[0].find(L'1') != std::wstring::npos) entry.kind = HostKeyKind::SSH1;
  entry.host.name = fields[1].c_str();
  if (!address->IsAnyAddress()) entry.host.address = address->ToNarrowString(/*withPort=*/false);
  entry.host.port = address->GetPort();
  entry.keyFile = fields[3].c_str();
  return entry;
}

VUnicodeString HostKeyEntry::Format() const {
  const char* type = kind == HostKeyKind::SSH1 ? "1" : kind == HostKeyKind::SSH2 ? "2" : "C";
  const char* address = host.address.IsEmpty() ? "0.0.0.0" : host.address.c_str();
  VUnicodeString line;
  line.FormatMessage(L"%1!hs!,%2!hs!,%3!hs!,%4", type, VQuoteString(host.name, "\"\"", ","),
                     FormatHostPort(address, host.port), VQuoteString(keyFile, L"\"\"", L","));
  return line;
}

VString HostKeyEntry::GetDomain() const {
  const bool isPattern =
      kind == HostKeyKind::Authority && std::string_view(host.name).starts_with(kPatternStart);
  return isPattern ? host.name.Mid(kPatternStart.size()) : VString();
}

static bool VouchesFor(const HostKeyEntry& authority, const KnownHost& wanted) {
  const KnownHost& own = authority.host;
  const bool hasAnyName = own.name == "::";
  if (hasAnyName && own.address.IsEmpty()) return false;  // it would vouch for every host
  const VString domain = authority.GetDomain();
  if (!domain.IsEmpty()) {
    // The pattern covers exactly one label. For «*.example.com», «a.example.com» leaves
    // «example.com» after its first dot and fits, but «a.b.example.com» leaves «b.example.com» and
    // doesn't.
    const size_t dot = wanted.name.find('.');
    if (dot == VString::npos || wanted.name.Mid(dot + 1).CompareNoCase(domain) != 0) return false;
  } else if (!wanted.name.IsEmpty() && !hasAnyName && own.name.CompareNoCase(wanted.name) != 0) {
    return false;
  }
  return wanted.address.IsEmpty() || own.address.IsEmpty() || own.address == wanted.address;
}

static bool IsHost(const KnownHost& own, const KnownHost& wanted) {
  const bool isSameName = own.name.CompareNoCase(wanted.name) == 0;
  // Without a wanted address the name alone decides, so it can't be empty. With one, the addresses
  // must be equal, and names may differ only if either is missing.
  if (wanted.address.IsEmpty()) return isSameName && !own.name.IsEmpty();
  return own.address == wanted.address &&
         (isSameName || wanted.name.IsEmpty() || own.name.IsEmpty());
}

bool HostKeyEntry::Matches(HostKeyKind wantedKind, const KnownHost& wanted) const {
  if (kind != wantedKind) return false;
  // Port 0 on either side fits any port.
  if (wanted.port != 0 && host.port != 0 && host.port != wanted.port) return false;
  return kind == HostKeyKind::Authority ? VouchesFor(*this, wanted) : IsHost(host, wanted);
}

// Stricter than Matches, as it identifies one line of the index: empty fields and port 0 are no
// wildcards here, and the key file counts too.
bool HostKeyEntry::IsSame(const HostKeyEntry& other) const {
  return host.name.CompareNoCase(other.host.name) == 0 && host.address == other.host.address &&
         host.port == other.host.port && keyFile == other.keyFile;
}

VUnicodeString HostKeyEntry::MakeBaseFileName() const {
  const VString domain = GetDomain();
  VUnicodeString text;
  text.FormatMessage(L"%1!hs!%2!hs!:%3!hs!:%4!hu!", kind == HostKeyKind::SSH1 ? "SSH1:" : "",
                     domain.IsEmpty() ? host.name : domain, host.address, host.port);
  return MakeHostFileName(text.c_str(), L'_', /*lowerCase=*/true);
}

}  // namespace SSH2
