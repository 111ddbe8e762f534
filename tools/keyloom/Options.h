#pragma once

#include <optional>

#include "Library/VUtils/text/VBasicString.h"

enum class Operation {
  Generate,
  GenerateLegacyOpenSsh,
  GenerateOpenSsh,
  ChangePassphrase,
  Export,   // the public key
  Convert,  // the private key, to OpenSSH's format
  Test,
  Fingerprints,
};

// What one run of keyloom is to do.
struct Options {
  Operation operation = Operation::Generate;
  int bits = 0;
  VString algorithm;
  VUnicodeString type, keyFile, outputFile, comment;
  std::optional<VUnicodeString> oldPassphrase, newPassphrase;  // asked for when absent
};

inline constexpr int kExitValueMissing = 1;
inline constexpr int kExitFailure = 255;

// Reads, checks and completes the options, and overwrites passphrases where the process list shows
// them. 0, or the exit status after the user has been told what is wrong.
int ParseCommandLine(int argc, char** argv, Options& options);
