#pragma once

#include <optional>
#include <string_view>

#include "Library/VUtils/net/IInternetAddress.h"

// One rule of a filter list: it allows or denies a peer, known by its domain, host name, address or
// network, on one port or on all. As text it is a line of fields,
//
//   I,allow,10.1.2.3,22,office     kind, access, address, port, comment
//   N,deny,10.0.0.0/8,0
//   D,allow,*.example.test,0
//   H,allow,host.example.test:22   the port may stand with the address
//
// where port 0 means all. Fields are taken as they stand, blanks included.
class ConnectionFilterListEntry {
 public:
  enum class Kind : wchar_t { Domain = L'D', Host = L'H', Address = L'I', Network = L'N' };

  // Nothing for a text that is no valid entry.
  static std::optional<ConnectionFilterListEntry> Create(const VUnicodeString& text);

  // The text in its canonical form, with the port in a field of its own.
  const VUnicodeString& GetText() const { return text_; }
  Kind GetKind() const { return kind_; }
  bool IsAllow() const { return allow_; }
  const VUnicodeString& GetAddress() const { return address_; }
  const VString& GetName() const { return name_; }  // that or, for a domain, how its names end
  const VUnicodeString& GetComment() const { return comment_; }

  bool NeedsName() const { return kind_ == Kind::Domain || kind_ == Kind::Host; }

  int GetFamily() const { return network_ ? network_->GetFamily() : AF_UNSPEC; }
  // Not for 0.0.0.0, which no peer has and some take for all addresses.
  bool AllowsAnybody() const {
    return allow_ && !(kind_ == Kind::Address && network_->IsAnyAddress());
  }
  bool IsWholeFamily() const { return network_ && prefix_ == 0 && port_ == 0; }

  // Whether the peer is meant when it asks for `port`; 0 stands for the connection itself. A name
  // entry with a port never matches that, an address entry does.
  bool MatchName(const VString& name, uint16_t port) const;
  bool MatchAddress(const IInternetAddress* address, uint16_t port) const;
  // What a network holds that is written with the address of one of its peers, as «192.168.7.5/24»,
  // or by a slip: «192.168.7.0/2». Empty for any other.
  VUnicodeString FindWiderNetwork() const;
  // Whether no peer is left for an entry that comes after this one.
  bool Covers(const ConnectionFilterListEntry& later) const;

 private:
  ConnectionFilterListEntry() = default;
  bool ParseAddress();
  bool ParseNetwork();

  VUnicodeString text_;
  Kind kind_ = Kind::Address;
  bool allow_ = false;
  VUnicodeString address_;
  uint16_t port_ = 0;
  VUnicodeString comment_;

  VString name_;            // a host's name or the end of a domain's names
  AddressPointer network_;  // without port
  int prefix_ = 0;
};

// That no name has: something is missing between two words.
bool HasStrayCharacters(std::wstring_view name);

VUnicodeString FormatFilterEntry(const VUnicodeString& kind, const VUnicodeString& access,
                                 const VUnicodeString& address, const VUnicodeString& port,
                                 const VUnicodeString& comment);

// Takes the first field off a line of fields; a missing one is empty.
VUnicodeString TakeFilterField(std::wstring_view& rest);
