#pragma once

#include <functional>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "ssh/transport/KexProposal.h"
#include "ssh/transport/VConfigFixupOffer.h"

namespace SSH2 {

// The algorithms that two proposals have in common: the first in the client's order that the server
// also has. A name is empty where there is none.
struct KexNegotiation {
  struct Direction {
    VString cipher, mac, compression;  // an AEAD cipher is its own MAC
    bool IsComplete() const {
      return !cipher.IsEmpty() && !mac.IsEmpty() && !compression.IsEmpty();
    }
  };

  VString kexMethod, hostKey;
  Direction toServer, toClient;
  bool isGuessWrong = false;  // the sides prefer different key exchanges or host keys

  KexNegotiation() = default;
  // `allowsNullHostKey` tells whether the chosen method can do without a host key.
  KexNegotiation(const KexProposal& client, const KexProposal& server,
                 const std::function<bool(const VString& kexMethod)>& allowsNullHostKey);

  bool IsComplete() const {
    return !kexMethod.IsEmpty() && !hostKey.IsEmpty() && toServer.IsComplete() &&
           toClient.IsComplete();
  }

  // Names the algorithm classes in which the sides have nothing in common. For the first class
  // where the peer offers something that is supported but not configured, `offer` proposes it.
  VReportMessageParams DescribeFailure(const KexProposal& peer, VConfigFixupOffer& offer) const;
};

bool HasAlgorithm(const VString& list, std::string_view name);

}  // namespace SSH2
