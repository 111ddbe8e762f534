#pragma once

#include "Library/VUtils/objects/VUnknownPointer.h"
#include "ssh/algorithms/AlgorithmLists.h"

namespace SSH {

// One for each of the AlgorithmTables, which say whose keys the last four mean.
enum class AlgorithmClass {
  Kex,
  Cipher,
  Mac,
  Compression,
  AuthMethod,
  Hash,
  ServerHostKey,
  ServerUserKey,
  ClientUserKey,
  ClientHostKey
};

// The list operations of AlgorithmLists.h for one protocol version, for code that serves SSH-1 and
// SSH-2 alike. No program uses this yet, only its tests.
class IAlgorithmSupport : public IUnknown {
 public:
  virtual int GetProtocolVersion() const = 0;

  virtual bool ValidateList(AlgorithmClass kind, const VString& list, VString& names) const = 0;
  // Also false for ServerHostKey and ServerUserKey in SSH-1, as Tervox has only a client for it.
  virtual bool DescribeList(AlgorithmClass kind, const VString& list, VString& text) const = 0;

  // All enabled algorithms. "none" is never listed as a key exchange and always kept as a hash,
  // whatever `filter` says. Key exchanges, ciphers and MACs are displayed with their wire names.
  virtual VString GetNames(AlgorithmClass kind, int filter = 0) const = 0;
  virtual VString GetDisplayNames(AlgorithmClass kind, int filter = 0) const = 0;
};

// SSH-1 for protocol 1, SSH-2 for any other number.
VUnknownPointer<IAlgorithmSupport> CreateAlgorithmSupport(int protocol);

}  // namespace SSH
