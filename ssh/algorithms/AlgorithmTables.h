#pragma once

#include <vector>

#include "Library/VUtils/text/VBasicString.h"
#include "Library/VUtils/text/VStringArray.h"

namespace SSH {

// An algorithm that Tervox knows by name. A disabled one is neither offered nor accepted.
struct AlgorithmEntry {
  VString name;     // on the wire
  VString display;  // as people read it
  bool isEnabled = true;
  bool isRecommended = true;
  bool isGssapi = false;
};

using AlgorithmTable = std::vector<AlgorithmEntry>;

enum class Use { Recommended, Allowed, Disabled };
// What an entry is made from: a row of the constant tables.
struct AlgorithmRow {
  const char* name;
  const char* display = nullptr;  // null: shown as `name`; ciphers and MACs are then never offered
  Use use = Use::Recommended;
};
AlgorithmEntry MakeEntry(const AlgorithmRow& row);

// The algorithms of one protocol version, each table in order of preference. That is also the order
// of the configured lists' defaults.
struct AlgorithmTables {
  AlgorithmTable kex, cipher, mac, compression, authMethod, hash;
  AlgorithmTable serverHostKey;  // of a server's own keys
  AlgorithmTable serverUserKey;  // of the keys that a server accepts from users
  AlgorithmTable clientUserKey;  // of the keys that a client authenticates with
  AlgorithmTable clientHostKey;  // of the host keys that a client accepts
};

}  // namespace SSH

namespace SSH1 {
const SSH::AlgorithmTables& GetAlgorithmTables();
}

namespace SSH2 {

const SSH::AlgorithmTables& GetAlgorithmTables();

// These change the tables, while a program starts and before it serves anybody.
void AddKexAlgorithm(const char* name, const char* display);  // a GSSAPI method, after all others
// In spite of its name, about the keys of users: enables only these in serverUserKey.
void SetHostKeyAvailability(const VStringArray& names);
void ResetAlgorithmTables();  // takes back both

}  // namespace SSH2
