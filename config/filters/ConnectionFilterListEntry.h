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
  // The host's name, or the end that all names of the domain have.
  const VString& GetName() const { return name_; }
  const VUnicodeString& GetComment() const { return comment_; }

  bool NeedsName() const { return kind_ == Kind::Domain || kind_ == Kind::Host; }

  int GetFamily() const { return network_ ? network_->GetFamily() : AF_UNSPEC; }
  // False for 0.0.0.0: no peer has that address, though some administrators write it for all.
  bool AllowsSomebody() const {
    return allow_ && !(kind_ == Kind::Address && network_->IsAnyAddress());
  }
  bool IsWholeFamily() const { return network_ && prefix_ == 0 && port_ == 0; }

  // Whether the entry is for this client, or for this target of a forwarding. `port` is the
  // target's, and 0 for a client. An address entry with a port matches clients, too, and a name
  // entry with a port doesn't.
  bool MatchName(const VString& name, uint16_t port) const;
  bool MatchAddress(const IInternetAddress* address, uint16_t port) const;
  // The whole network, if the entry gives it by another address than its first: 192.168.7.0/24 for
  // «192.168.7.5/24», and 192.0.0.0/2 for the slip «192.168.7.0/2». Else empty.
  VUnicodeString FindWiderNetwork() const;
  // Whether this entry's network holds every peer that the later one is for. All of IPv4, or all of
  // IPv6, counts as holding every name, though a host may have addresses of both.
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

// Whether the text has characters that no host name has. A blank or a quote often shows that a
// comma is missing.
bool HasStrayCharacters(std::wstring_view name);

VUnicodeString FormatFilterEntry(const VUnicodeString& kind, const VUnicodeString& access,
                                 const VUnicodeString& address, const VUnicodeString& port,
                                 const VUnicodeString& comment);

// Takes the first field off a line of fields; a missing one is empty.
VUnicodeString TakeFilterField(std::wstring_view& rest);
