#pragma once

#include "Library/VUtils/text/VBasicString.h"
#include "ssh/packet/SSHPacket.h"

namespace SSH2 {

// What one side offers in its KEXINIT: comma lists, the preferred algorithm first.
struct KexProposal {
  struct Direction {
    VString ciphers, macs, compressions;
  };

  VString kexMethods;  // and the markers of extensions
  VString hostKeys;
  Direction toServer, toClient;
  bool kexPacketFollows = false;  // a guess at the method's first message comes next

  // The whole message. Null when there are no random bytes for its cookie.
  SSHPacketPointer Write() const;
  void Read(SSHPacket& message);  // from after its number
};

// Markers among the key-exchange methods, named after the side that sends them.
inline constexpr char kExtInfoClient[] = "ext-info-c";  // it takes EXT_INFO
inline constexpr char kExtInfoServer[] = "ext-info-s";
inline constexpr char kStrictKexClient[] = "kex-strict-c-v00@openssh.com";
inline constexpr char kStrictKexServer[] = "kex-strict-s-v00@openssh.com";

}  // namespace SSH2
