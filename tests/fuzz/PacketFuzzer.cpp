/*
 * Pushes the input through the receive path in reads of a chosen size: into the buffer, through
 * the packet reader, and on to the key exchange proposal parser. Decompression and decryption are
 * set up before the first byte and stay as they are for the run.
 */
#include <string.h>

#include <algorithm>

#include "ssh/transport/KexProposal.h"
#include "ssh/transport/PacketReader.h"
#include "ssh/transport/ReceiveBuffer.h"

using namespace SSH2;

// What a peer sends before it has logged in. Two bytes ahead of it choose how the packets are
// protected, and how much of them a read brings.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  PacketReader reader;
  // The two low bits are independent, so 3 turns on both zlib and the cipher.
  if (data[0] & 1) {
    auto decompressor = CreateDecompressor("zlib");
    decompressor->Initialize();
    reader.SetDecompressor(std::move(decompressor));
  }
  if (data[0] & 2) {
    static constexpr uint8_t kZero[16] = {};
    PacketKeys keys = {CreateCipher("aes128-cbc"), CreateMac("none")};
    keys.cipher->SetDecryptionKey(kZero, kZero);
    reader.SetKeys(std::move(keys));
  }
  // Gives 1 to 256, never zero, which would keep the loop below from advancing.
  const size_t readSize = 1 + data[1];
  ReceiveBuffer received(readSize, 2 * readSize);
  data += 2, size -= 2;

  while (size > 0) {
    const auto room = received.GetRoom(reader.GetPacketSize());
    const size_t count = std::min({size, readSize, room->GetCapacity()});
    memcpy(room->GetData(), data, count);
    received.Add(count);
    data += count, size -= count;

    PacketReader::Result result;
    while ((result = reader.Read(received.GetUnread())) == PacketReader::Result::Packet) {
      received.Consume(reader.GetConsumed());
      SSHPacket packet = SSHPacket::View(reader.GetPayload());
      // A proposal that breaks off or is malformed ends only its own parsing, and the packets
      // behind it are still read.
      try {
        packet.Skip(1);
        KexProposal().Read(packet);
      } catch (const SSHPacketError&) {
      }
    }
    // Only a lack of bytes is a reason to go on. After another result the stream has no further
    // packets to offer.
    if (result != PacketReader::Result::Incomplete) return 0;
    received.Consume(reader.GetConsumed());
  }
  return 0;
}
