#pragma once

#include <optional>

#include "Library/VUtils/text/VBasicString.h"

namespace SSH2 {

enum class HostKeyKind { SSH1 = 1, SSH2 = 2, Authority = 4 };

// A server as it is looked up and stored. What is empty, or 0, isn't known.
struct KnownHost {
  // An authority's may be «*.domain», for the hosts one label below it, or «::», for any name.
  VString name;
  VString address;  // numeric
  uint16_t port = 0;

  KnownHost Normalised() const;  // with numeric addresses in their canonical text
};

// One line of a host-key database's index: «2,server,192.0.2.7:22,server_192.0.2.7_22.pub».
struct HostKeyEntry {
  HostKeyKind kind = HostKeyKind::SSH2;
  KnownHost host;
  VUnicodeString keyFile;  // in the database's folder

  // Nothing for a comment, and for a line of another form.
  static std::optional<HostKeyEntry> Parse(const VUnicodeString& line);
  VUnicodeString Format() const;

  bool Matches(HostKeyKind wantedKind, const KnownHost& normalised) const;
  bool IsSame(const HostKeyEntry& other) const;
  VString GetDomain() const;  // of an authority's pattern; else empty
  VUnicodeString MakeBaseFileName() const;
};

}  // namespace SSH2
