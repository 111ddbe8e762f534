#pragma once

#include "Library/VUtils/objects/VUnknownPointer.h"
#include "ssh/packet/IDebugOutput.h"

namespace SSH2 {

// What the transport sends: a payload that begins with its message number. Most are SSHPackets.
// Channels also have classes of their own, which spare a copy of the data.
class ISSHPacket : public IUnknown {
 public:
  // Called once, right before the packet is encoded: fixes the payload until Send, and answers its
  // length. 0 drops the packet.
  virtual size_t Prepare() = 0;
  virtual void CopyPayload(uint8_t* out) const = 0;
  virtual uint8_t GetMessageNumber() const = 0;
  virtual size_t GetExtraPadding() const { return 0; }  // hides the length of a secret; at most 128
  // Called after the packet has been encoded; notifies its sender.
  virtual void Send() = 0;
  virtual void Trace(int level, const wchar_t* prefix, IDebugOutput& output) const = 0;
};

using PacketPointer = VUnknownPointer<ISSHPacket>;

}  // namespace SSH2
