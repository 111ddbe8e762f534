#pragma once

#include <memory>

#include "ssh/algorithms/AlgorithmTables.h"
#include "ssh/algorithms/Cipher.h"
#include "ssh/algorithms/Mac.h"

namespace SSH2 {

// Makes algorithms by their wire names; null for an unknown one. SSH-1 names its ciphers by number.
std::unique_ptr<Cipher> CreateCipher(const char* name);
std::unique_ptr<Cipher> CreateCipherBySSH1Number(int number);
// `shortSha1Key`: the peer's software uses 128-bit keys for HMAC-SHA1.
std::unique_ptr<Mac> CreateMac(const char* name, bool shortSha1Key = false);

// SSH-2's tables of ciphers and MACs.
SSH::AlgorithmTable ListCiphers();
SSH::AlgorithmTable ListMacs();

// The table of a registry's entries. One without a display name is left out, so it is never
// offered. One that can't be created is disabled.
template <class Entries>
SSH::AlgorithmTable ListRegistry(const Entries& entries) {
  SSH::AlgorithmTable table;
  for (const auto& entry : entries) {
    if (!entry.row.display) continue;
    table.push_back(MakeEntry(entry.row));
    if (!entry.create) table.back().isEnabled = false;
  }
  return table;
}

}  // namespace SSH2
