#pragma once

#include "Library/VUtils/objects/IUnknown.h"
#include "Library/VUtils/text/VBasicString.h"

class IDeferredProcedureDispatcher;

namespace SSH2 {

struct AlgorithmLists {
  VString ciphers, macs, compressions;  // comma lists, for both directions
  int compressionLevel = 5;
};

// What the owner of a transport decides about it. On a client an empty list means the recommended
// algorithms; a server that names no host-key algorithms offers those of all its keys.
class ITransportConfig : public IUnknown {
 public:
  virtual VString GetKexAlgorithms() = 0;
  virtual VString GetHostKeyAlgorithms() = 0;
  virtual AlgorithmLists GetAlgorithmLists() = 0;
  virtual bool IsSshRsaAllowed() = 0;      // signatures with SHA-1
  virtual VString GetServerSigAlgs() = 0;  // what a server tells its clients
  virtual bool ForceUtf8() { return false; }
  virtual int GetChannelLimit() { return 0; }  // 0: the default limit
  // The loop to which the look-up of GetRemoteFQDN returns; null for the process's own.
  virtual IDeferredProcedureDispatcher* GetLookupDispatcher() { return nullptr; }

  // Clients only.
  virtual bool GetRemoteAddress(VString* /*host*/, uint16_t* /*port*/) { return false; }
  virtual VUnicodeString GetHostKeyDatabasePath() { return {}; }  // folders joined by ";"
  virtual bool OrderHostKeysByKnownKeys() { return false; }
  virtual void DeprecateDss() {}                        // no program implements this yet
  virtual uint32_t GetMaxPacketSize() { return 4096; }  // in both directions; SSH-1 only
};

}  // namespace SSH2
