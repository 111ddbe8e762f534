#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "config/filters/BlockWords.h"
#include "config/profile/VProfileKey.h"

// An address that a daemon listens on, with the certificate that it shows there.
struct ListenAddress {
  VUnicodeString address;          // numeric, with or without a port: «0.0.0.0», «[::]:443»
  VUnicodeString certificatePath;  // may be empty
  bool certificateIsPasswordProtected = false;
  VUnicodeString subkeyName;  // where the settings store keeps it; empty for a new one

  // Takes the words that it knows out of an entry of the configuration file. False for an invalid
  // value.
  bool Parse(BlockWords& words);
  bool Load(VProfileKey& key);
  bool Save(VProfileKey& key, size_t position) const;
  // These store only whether the certificate has a password, and never the password itself.
  void LoadCredentials(VProfileKey& key);
  bool SaveCredentials(VProfileKey& key) const;

  // Whether the address is usable and the certificate file exists. `name` is the option's, for the
  // message.
  bool Validate(const wchar_t* name, IReportMessageParams& report) const;

  // An address without a port equals the same address with any port.
  bool operator==(const ListenAddress& other) const;
};

// For HTTPS, and for HTTP without TLS.
struct HttpListenAddress : ListenAddress {
  static constexpr const wchar_t* kProgram = L"tervox-httpsd";

  bool Save(VProfileKey& key, size_t position) const;
};

struct FtpsListenAddress : ListenAddress {
  static constexpr const wchar_t* kProgram = L"tervox-ftpsd";

  bool useGlobalSettings = false;        // only kept in the settings store; has no effect yet
  uint32_t requiredEncryptionLevel = 2;  // 0: none, 1: to log in, 2: for all
  uint32_t clientCertificateAuthenticationMode = 0;  // 0: none, 1: requested, 2: required
  bool isLegacyEntry = false;  // stored before there was useGlobalSettings; not compared

  bool Parse(BlockWords& words);
  bool Load(VProfileKey& key);
  bool Save(VProfileKey& key, size_t position) const;
  bool operator==(const FtpsListenAddress& other) const;
};
