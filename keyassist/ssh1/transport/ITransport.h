#pragma once

#include "ssh/transport/ITransport.h"

namespace SSH1 {

// Owners hold a transport of either version the same way. These are the answers to what only SSH-2
// has: algorithm lists, MACs, re-keying, global requests and services by name.
class ITransport : public SSH2::ITransport {
 public:
  bool IsServer() const final { return false; }
  void SetProbeOnly(bool) final {}
  bool GetServerSigAlgs(VString&) const final { return false; }
  bool GetPeerKexAlgorithms(VString&) const final { return false; }
  bool GetPeerHostKeyAlgorithms(VString&) const final { return false; }
  bool GetPeerCiphers(VString*, VString*) const final { return false; }
  bool GetPeerMacs(VString*, VString*) const final { return false; }
  bool GetPeerCompressions(VString*, VString*) const final { return false; }
  bool GetKexMethod(VString&) const final { return false; }
  bool GetHostKeyAlgorithm(VString&) const final { return false; }
  bool GetMacs(VString*, VString*) const final { return false; }
  bool GetCompressions(VString*, VString*) const final { return false; }
  void Rekey() final {}
  void SendRequestSuccess() final {}
  void SendRequestFailure() final {}
  uint64_t GetIdleSeconds() const final { return 0; }
  IUnknown* GetKexGssapiContext() const final { return nullptr; }
  void RegisterService(const char*, SSH2::ServiceFactory) final {}
};

}  // namespace SSH1
