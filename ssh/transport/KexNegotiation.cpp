/*
 * Picks what two KEXINITs have in common, and explains what is missing when that fails. The comma
 * lists are searched in the client's order, so both sides reach the same result if each passes the
 * client's proposal first. The method is chosen first, since it decides whether the host key
 * "null" may be taken, and in each direction the cipher comes before the MAC. DescribeFailure
 * works from the names that the constructor left empty.
 */
#include "ssh/transport/KexNegotiation.h"

#include <algorithm>
#include <string>

#include "ssh/algorithms/AlgorithmLists.h"
#include "ssh/algorithms/AlgorithmRegistries.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {
namespace {

// Takes the first name off a comma list.
std::string_view TakeName(std::string_view& list) {
  // Both limits are for the last name. "a,b" gives "a" and leaves "b"; then no comma is found, so
  // end is 1, the name is "b" and the list becomes empty.
  const size_t end = std::min(list.find(','), list.size());
  const std::string_view name = list.substr(0, end);
  list.remove_prefix(std::min(end + 1, list.size()));
  return name;
}

std::string_view GetFirstName(std::string_view list) {
  return TakeName(list);
}

bool IsMarker(std::string_view name) {
  return name == kExtInfoClient || name == kExtInfoServer || name == kStrictKexClient ||
         name == kStrictKexServer;
}

VString Choose(std::string_view client, const VString& server,
               const std::function<bool(std::string_view name)>& isExcluded = {}) {
  while (!client.empty()) {
    const std::string_view name = TakeName(client);
    if (HasAlgorithm(server, name) && !(isExcluded && isExcluded(name))) return VString(name);
  }
  return {};
}

KexNegotiation::Direction Choose(const KexProposal::Direction& client,
                                 const KexProposal::Direction& server) {
  KexNegotiation::Direction chosen;
  chosen.cipher = Choose(client.ciphers, server.ciphers);
  const auto cipher = CreateCipher(chosen.cipher.c_str());
  // An AEAD cipher gives its own name as the MAC, so that IsComplete holds even if the MAC lists
  // share nothing.
  const bool isAead = cipher && cipher->GetTagLength() > 0;
  chosen.mac = isAead ? chosen.cipher : Choose(client.macs, server.macs);
  chosen.compression = Choose(client.compressions, server.compressions);
  return chosen;
}

}  // namespace

bool HasAlgorithm(const VString& list, std::string_view name) {
  std::string_view rest = list;
  while (!rest.empty()) {
    // An empty name is never found, even when the list has an empty entry, as in "a,,b".
    if (TakeName(rest) == name) return !name.empty();
  }
  return false;
}

KexNegotiation::KexNegotiation(
    const KexProposal& client, const KexProposal& server,
    const std::function<bool(const VString& kexMethod)>& allowsNullHostKey) {
  // Markers stand among the methods but can't be run, so they must not be chosen even if both
  // sides send one.
  kexMethod = Choose(client.kexMethods, server.kexMethods, IsMarker);
  const bool allowsNull = !kexMethod.IsEmpty() && allowsNullHostKey(kexMethod);
  hostKey = Choose(client.hostKeys, server.hostKeys,
                   [&](std::string_view name) { return name == "null" && !allowsNull; });
  toServer = Choose(client.toServer, server.toServer);
  toClient = Choose(client.toClient, server.toClient);
  // Only the first names count, whatever is chosen in the end: "a,b" against "b,a" is a wrong
  // guess, though the sides do agree on a method.
  isGuessWrong = GetFirstName(client.kexMethods) != GetFirstName(server.kexMethods) ||
                 GetFirstName(client.hostKeys) != GetFirstName(server.hostKeys);
}

VReportMessageParams KexNegotiation::DescribeFailure(const KexProposal& peer,
                                                     VConfigFixupOffer& offer) const {
  std::string failures;
  const auto check = [&](const char* what, const VString& chosen) {
    if (!chosen.IsEmpty()) return false;
    if (!failures.empty()) failures += ", ";
    failures += what;
    return true;
  };
  const auto propose = [&](VConfigFixupOffer::Code code, uint32_t question, const VString& offered,
                           const SSH::AlgorithmTable& table) {
    const VString usable = SSH::IntersectAlgorithmList(offered, table);
    if (offer.IsSet() || usable.IsEmpty()) return;
    offer.Set(code, VReportMessageParams(question), std::string(usable));
  };

  const SSH::AlgorithmTables& tables = GetAlgorithmTables();
  using enum VConfigFixupOffer::Code;
  if (check("key exchange", kexMethod)) {
    propose(KeyExchange, msg::OfferCompatibleKexMethods, peer.kexMethods, tables.kex);
  }
  // A missing host key or compression is named in the failure but brings no proposal.
  check("host key", hostKey);
  if (check("cipher to the server", toServer.cipher)) {
    propose(Ciphers, msg::OfferCompatibleCiphers, peer.toServer.ciphers, tables.cipher);
  }
  if (check("cipher to the client", toClient.cipher)) {
    propose(Ciphers, msg::OfferCompatibleCiphers, peer.toClient.ciphers, tables.cipher);
  }
  if (check("MAC to the server", toServer.mac)) {
    propose(Macs, msg::OfferCompatibleMacs, peer.toServer.macs, tables.mac);
  }
  if (check("MAC to the client", toClient.mac)) {
    propose(Macs, msg::OfferCompatibleMacs, peer.toClient.macs, tables.mac);
  }
  check("compression to the server", toServer.compression);
  check("compression to the client", toClient.compression);
  return VReportMessageParams(msg::NoCommonAlgorithms).With(failures);
}

}  // namespace SSH2
