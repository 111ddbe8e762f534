/*
 * Passes an owner's settings on to the output side and answers its questions about the peer and
 * the algorithms. The algorithm answers come from kex_, either from its negotiation or from the
 * peer's proposal, and go out through the two Give helpers, whose result says whether there was
 * anything to tell. Those that differ by direction first go through Directions, which turns
 * toServer and toClient into sending and receiving as this side sees them.
 */
#include <utility>

#include "ssh/transport/Transport.h"

// What a transport's owner sets, and what it asks.

namespace SSH2 {

// ---- Settings. ----

size_t Transport::SetWriteBufferSize(size_t bytes) {
  // The limits may change the figure, so the caller gets back what output_ was really given.
  const size_t taken = kWriteBuffers.LimitSize(bytes);
  output_.SetBufferSize(taken);
  return taken;
}

unsigned Transport::SetWriteBufferCount(unsigned count) {
  const unsigned taken = kWriteBuffers.LimitCount(count);
  output_.SetBufferCount(taken);
  return taken;
}

void Transport::WrapSocket(IWrapperSocket* wrapper) {
  // The base call comes first, since socket_ is read after it: output_ has to get the socket that
  // the base class leaves there.
  TransportBase::WrapSocket(wrapper);
  if (socket_) output_.ChangeSocket(socket_.Get());
}

// ---- Queries. ----

uint64_t Transport::GetIdleSeconds() const {
  return VGetElapsedSince(lastActivity_) / kFileTimeSecond;
}

// Writes out even when the value is empty, so a false result also clears what the caller had
// there.
static bool Give(const VString& value, VString& out) {
  out = value;
  return !value.IsEmpty();
}

// Either pointer may be null. The result still speaks for both directions: if the sending name is
// empty and the receiving one is "none", both are stored and the answer is false.
static bool Give(const VString& sending, const VString& receiving, VString* send,
                 VString* receive) {
  if (send) *send = sending;
  if (receive) *receive = receiving;
  return !sending.IsEmpty() && !receiving.IsEmpty();
}

bool Transport::GetRemoteIdentification(VString& out) const {
  return Give(MakePrintable(remoteLine_), out);
}

bool Transport::GetRemoteSoftware(VString& name, VString& version) const {
  // On false the two strings stay as they were, unlike with Give.
  if (!peerIdentification_) return false;
  name = peerIdentification_->GetSoftwareName();
  version = peerIdentification_->GetSoftwareVersion();
  return true;
}

bool Transport::GetServerSigAlgs(VString& out) const {
  return Give(serverSigAlgs_, out);
}

bool Transport::GetKexMethod(VString& out) const {
  return Give(kex_.GetNegotiation().kexMethod, out);
}

bool Transport::GetHostKeyAlgorithm(VString& out) const {
  return Give(kex_.GetNegotiation().hostKey, out);
}

// What goes from here to the peer, and what comes from there.
template <class Lists>
static std::pair<const decltype(Lists::toServer)&, const decltype(Lists::toServer)&> Directions(
    const Lists& lists, bool isServer) {
  // A server sends what is meant for the client. The pair refers into lists, so lists has to
  // outlive it.
  if (isServer) return {lists.toClient, lists.toServer};
  return {lists.toServer, lists.toClient};
}

bool Transport::GetCiphers(VString* send, VString* receive) const {
  const auto [sending, receiving] = Directions(kex_.GetNegotiation(), IsServer());
  return Give(sending.cipher, receiving.cipher, send, receive);
}

bool Transport::GetMacs(VString* send, VString* receive) const {
  const auto [sending, receiving] = Directions(kex_.GetNegotiation(), IsServer());
  return Give(sending.mac, receiving.mac, send, receive);
}

bool Transport::GetCompressions(VString* send, VString* receive) const {
  const auto [sending, receiving] = Directions(kex_.GetNegotiation(), IsServer());
  return Give(sending.compression, receiving.compression, send, receive);
}

bool Transport::GetPeerKexAlgorithms(VString& out) const {
  return Give(kex_.GetPeerProposal().kexMethods, out);
}

bool Transport::GetPeerHostKeyAlgorithms(VString& out) const {
  return Give(kex_.GetPeerProposal().hostKeys, out);
}

bool Transport::GetPeerCiphers(VString* send, VString* receive) const {
  const auto [sending, receiving] = Directions(kex_.GetPeerProposal(), IsServer());
  return Give(sending.ciphers, receiving.ciphers, send, receive);
}

bool Transport::GetPeerMacs(VString* send, VString* receive) const {
  const auto [sending, receiving] = Directions(kex_.GetPeerProposal(), IsServer());
  return Give(sending.macs, receiving.macs, send, receive);
}

bool Transport::GetPeerCompressions(VString* send, VString* receive) const {
  const auto [sending, receiving] = Directions(kex_.GetPeerProposal(), IsServer());
  return Give(sending.compressions, receiving.compressions, send, receive);
}

IUnknown* Transport::GetKexGssapiContext() const {
  const IKexMethod* method = kex_.GetMethod();
  // Null also stands for having no method at the moment.
  return method ? method->GetGssapiContext() : nullptr;
}

}  // namespace SSH2
