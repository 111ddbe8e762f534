#include "config/filters/ConnectionFilterListEntry.h"

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/text/NumberText.h"

static constexpr int kWholeAddress = 128;  // in bits; for IPv4, IsInNetwork takes it as 32

std::optional<ConnectionFilterListEntry> ConnectionFilterListEntry::Create(
    const VUnicodeString& text) {
  std::wstring_view rest = text;
  const VUnicodeString kind = TakeFilterField(rest);
  const VUnicodeString access = TakeFilterField(rest);
  const VUnicodeString address = TakeFilterField(rest);

  ConnectionFilterListEntry entry;
  entry.kind_ = Kind{kind[0]};
  entry.allow_ = access.CompareNoCase(L"allow") == 0;
  if (!entry.allow_ && access.CompareNoCase(L"deny") != 0) return {};

  bool hasPort;
  if (!SplitHostPort(address, entry.address_, entry.port_, &hasPort)) return {};
  if (!hasPort && !VParseUInt16(TakeFilterField(rest).c_str(), &entry.port_)) return {};
  if (entry.address_.IsEmpty() || !entry.ParseAddress()) return {};

  entry.comment_ = VUnicodeString(rest);
  entry.text_ =
      !hasPort ? text
               : FormatFilterEntry(kind, access, entry.address_,
                                   VUnicodeString(std::to_wstring(entry.port_)), entry.comment_);
  return entry;
}

bool HasStrayCharacters(std::wstring_view name) {
  return name.find_first_of(L"*/ \t\"';") != name.npos;
}

// «files.test.» means the same as «files.test», but a peer's name comes without the last dot.
static VString WithoutLastDot(const VUnicodeString& name) {
  const std::wstring_view view = name;
  return VString(view.ends_with(L'.') ? name.Left(name.length() - 1) : name);
}

bool ConnectionFilterListEntry::ParseAddress() {
  switch (kind_) {
    case Kind::Domain:
      name_ = WithoutLastDot(address_.Mid(1));
      return address_[0] == L'*' && !HasStrayCharacters(address_.Mid(1));
    case Kind::Host:
      name_ = WithoutLastDot(address_);
      return true;
    case Kind::Address:
      network_ = UnmapIPv4(CreateInternetAddressFromText(address_.c_str(), 0));
      prefix_ = kWholeAddress;
      return static_cast<bool>(network_);
    case Kind::Network:
      return ParseNetwork();
  }
  return false;
}

VUnicodeString ConnectionFilterListEntry::FindWiderNetwork() const {
  if (kind_ != Kind::Network) return {};
  const AddressPointer first = GetFirstOfNetwork(*network_, prefix_);
  if (first->IsEqual(network_.Get())) return {};
  return first->ToString(/*withPort=*/false) + L"/" + VUnicodeString(std::to_wstring(prefix_));
}

bool ConnectionFilterListEntry::ParseNetwork() {
  const size_t slash = address_.find(L'/');
  if (slash == VUnicodeString::npos || slash == 0) return false;
  network_ = CreateInternetAddressFromText(address_.Left(slash).c_str(), 0);
  if (!network_) return false;

  bool isPrefix;
  prefix_ = ParsePrefixLength(network_.Get(), address_.Mid(slash + 1).c_str(), isPrefix);
  // Clients in ::ffff:10.0.0.0/104 are known by their IPv4 addresses.
  const AddressPointer unmapped = UnmapIPv4(network_);
  if (unmapped.Get() != network_.Get() && prefix_ >= 96) {
    network_ = unmapped;
    prefix_ -= 96;
  }
  return isPrefix;
}

static bool EndsWithNoCase(const VString& text, const VString& end) {
  return text.length() >= end.length() && text.Right(end.length()).CompareNoCase(end) == 0;
}

bool ConnectionFilterListEntry::MatchName(const VString& name, uint16_t port) const {
  if (!NeedsName() || (port_ != 0 && port != port_)) return false;
  return kind_ == Kind::Host ? name.CompareNoCase(name_) == 0 : EndsWithNoCase(name, name_);
}

bool ConnectionFilterListEntry::MatchAddress(const IInternetAddress* address, uint16_t port) const {
  if (!network_ || !address || (port_ != 0 && port != 0 && port != port_)) return false;
  return address->IsInNetwork(network_.Get(), prefix_);
}

bool ConnectionFilterListEntry::Covers(const ConnectionFilterListEntry& later) const {
  if (!network_ || (port_ != 0 && port_ != later.port_)) return false;
  if (later.NeedsName()) return prefix_ == 0;
  return later.prefix_ >= prefix_ && later.network_->IsInNetwork(network_.Get(), prefix_);
}

VUnicodeString FormatFilterEntry(const VUnicodeString& kind, const VUnicodeString& access,
                                 const VUnicodeString& address, const VUnicodeString& port,
                                 const VUnicodeString& comment) {
  VUnicodeString text = kind + L"," + access + L"," + address + L"," + port;
  if (!comment.IsEmpty()) text += L"," + comment;
  return text;
}

VUnicodeString TakeFilterField(std::wstring_view& rest) {
  const size_t comma = rest.find(L',');
  const VUnicodeString field(rest.substr(0, comma));
  rest = comma == std::wstring_view::npos ? std::wstring_view() : rest.substr(comma + 1);
  return field;
}
