#pragma once

#include <span>
#include <vector>

#include "server/interfaces/IUser.h"

// A file that maps certificates, by their SHA-1 thumbprints, to users. No program uses this yet.
// Its lines:
//
//   username "alice b" thumbprint 0a:1b:...   ; a comment
class CertificateUserMap {
 public:
  // Adds the well-formed lines of the file. GetLoadErrors tells about the others.
  void Load(const VUnicodeString& path);
  const std::vector<VReportMessageParams>& GetLoadErrors() const { return loadErrors_; }

  // An empty message if the certificate, in DER, is listed for the user, else the reason.
  VReportMessageParams Match(std::span<const uint8_t> certificate, const IUser& user) const;

 private:
  struct Entry {
    VUnicodeString user;
    std::vector<uint8_t> thumbprint;
  };

  bool ParseLine(VUnicodeString line);

  VUnicodeString path_;
  std::vector<Entry> entries_;
  std::vector<VReportMessageParams> loadErrors_;
};
