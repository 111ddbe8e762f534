#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Library/VUtils/objects/IBuffer.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/objects/VUnknownPointer.h"
#include "Library/VUtils/text/VBasicString.h"

// How a field is delimited: by a length prefix (in the packet's byte order) or by a terminator. A
// raw field has neither; the reader knows its length.
enum class PacketFraming { Length32, Length16, Length8, NulTerminated, CrLfTerminated, Raw };

// A protocol message, or a stream of bytes, that is built and taken apart field by field.
//
// The bytes lie in a chain of buffers, its segments, which packets may share: what is large travels
// without being copied. Fields run on from one segment into the next. A secure packet wipes the
// buffers that it made.
//
// Reads answer false when the bytes aren't all there, and then have read nothing. Lengths that the
// bytes claim are checked against what is there before anything is allocated.
//
// No program uses this yet, only its tests. SSH's messages are SSH2::SSHPacket.
class VPacket : public VUnknown<IUnknown> {
 public:
  static constexpr size_t kNoLimit = SIZE_MAX;
  static constexpr size_t npos = SIZE_MAX;

  explicit VPacket(size_t initialSize = 0, bool secure = false);
  explicit VPacket(std::span<const uint8_t> content, bool secure = false);  // a copy

  // Integers are big-endian unless told otherwise.
  void SetLittleEndian() { bigEndian_ = false; }
  void SetBigEndian() { bigEndian_ = true; }

  size_t GetLength() const;
  size_t GetRemaining() const { return CountReadable(kNoLimit); }

  // ---- Reading. ----

  // How many more bytes may be read.
  void SetReadLimit(size_t limit) { readLimit_ = limit; }

  bool ReadUInt8(uint8_t* value) { return ReadInteger(value); }
  bool ReadUInt16(uint16_t* value) { return ReadInteger(value); }
  bool ReadInt32(int32_t* value) { return ReadInteger(value); }
  bool ReadUInt32(uint32_t* value) { return ReadInteger(value); }
  bool ReadUInt64(uint64_t* value) { return ReadInteger(value); }

  // Fields. `length` counts for raw ones only.
  // A field that is longer than `out` isn't read; a raw one fills it.
  bool ReadBytes(std::span<uint8_t> out, PacketFraming framing);
  bool ReadString(VString& out, PacketFraming framing, size_t length = 0);
  bool ReadString(std::string& out, PacketFraming framing, size_t length = 0);
  // A byte that begins no whole UTF-8 character becomes the character of its value.
  bool ReadUTF8String(VUnicodeString& out, PacketFraming framing, size_t length = 0);
  bool ReadUTF8String(VString& out, PacketFraming framing, size_t length = 0);   // as locale text
  bool ReadToBuffer(IBuffer* buffer, PacketFraming framing, size_t length = 0);  // appends
  // The field as a packet of its own that shares the bytes.
  bool ReadPacket(VUnknownPointer<VPacket>& out, PacketFraming framing, size_t length = 0);
  bool SkipField(PacketFraming framing, size_t length = 0);
  bool Skip(size_t length) { return SkipField(PacketFraming::Raw, length); }

  // Reads the next bytes that lie in one segment: `length` of them at `offset`. False at the end.
  bool GetReadChunk(VUnknownPointer<IBuffer>& segment, size_t* offset, size_t* length);

  bool PeekUInt32At(uint32_t* value, size_t offset);  // from the start of the packet
  // The offset of the pattern from the read position. A prefix of the pattern at the very end of
  // the data also counts; `matched` is then less than the pattern's length.
  bool Find(std::string_view pattern, size_t* offset, size_t* matched) const;
  bool EqualsRemaining(const VPacket& other) const;  // whatever the read limits

  void Rewind() { read_ = {}; }
  bool UnreadBytes(size_t count);  // false when fewer were read

  // ---- Writing: at the end, unless the position was moved. ----

  void WriteUInt8(uint8_t value) { WriteInteger(value); }
  void WriteUInt16(uint16_t value) { WriteInteger(value); }
  void WriteInt32(int32_t value) { WriteInteger(value); }
  void WriteUInt32(uint32_t value) { WriteInteger(value); }
  void WriteUInt64(uint64_t value) { WriteInteger(value); }

  // Fields. Their length must fit the framing.
  void WriteBytes(const void* data, size_t length, PacketFraming framing);
  void WriteBytes(std::span<const uint8_t> bytes, PacketFraming framing) {
    WriteBytes(bytes.data(), bytes.size(), framing);
  }
  void WriteString(std::string_view text, PacketFraming framing) {
    WriteBytes(text.data(), text.size(), framing);
  }
  // A character that UTF-8 can't hold becomes U+FFFD.
  void WriteUTF8String(std::wstring_view text, PacketFraming framing);
  void WriteUTF8String(std::string_view localeText, PacketFraming framing);
  void WritePacket(const VPacket& source, PacketFraming framing);  // all of its content

  // The same without a copy: the bytes are shared and must not change while this packet needs them.
  void WriteBuffer(IBuffer* buffer, PacketFraming framing);
  void WritePacketSegments(const VPacket& source, PacketFraming framing);

  // Overwrites a placeholder, or appends when it lies at the end of the content. The write position
  // is unchanged.
  void WriteUInt32At(uint32_t value, size_t offset);

  size_t GetWritePosition() const { return PositionOf(write_); }
  // False, with nothing changed, before the start. Beyond the end it adds zeros.
  bool MoveWritePosition(ptrdiff_t distance);
  void SeekWriteEnd() { write_ = CursorAt(GetLength()); }
  void SetWritePositionToRead() { write_ = CursorAt(PositionOf(read_)); }
  void TruncateAtWritePosition();

  // ---- Segments. ----

  // Adds a buffer at the end of the content. What is written later doesn't touch its free room.
  void AppendSegment(IBuffer* buffer);
  // Removes the first segment once all of it was read, else answers nothing.
  VUnknownPointer<IBuffer> DetachFirstSegment();

  // ---- Positions, to come back to while the segments before them are the same. ----

  struct Cursor {
    size_t segment = 0;
    size_t offset = 0;
  };
  struct State {
    Cursor read;
    size_t readLimit;
    Cursor write;
  };
  State SaveState() const { return {read_, readLimit_, write_}; }
  void RestoreState(const State& state);

 private:
  template <class T>
  bool ReadInteger(T* value);
  template <class T>
  void WriteInteger(T value);

  std::span<uint8_t> BytesAt(Cursor& at) const;
  std::span<uint8_t> NextBytes();
  void Consume(size_t count);
  void Take(void* out, size_t count);
  size_t CountReadable(size_t enough) const;
  size_t PositionOf(const Cursor& cursor) const;
  Cursor CursorAt(size_t offset) const;

  template <class T>
  bool ReadLength(size_t* length);
  bool ReadFieldLength(PacketFraming framing, size_t* length);
  template <class TakeBytes>
  bool ReadField(PacketFraming framing, size_t length, TakeBytes takeBytes);

  std::span<uint8_t> NextRoom(size_t wanted);
  std::span<uint8_t> AddOwnSegment(size_t capacity);
  void Advance(size_t count);
  void Put(const void* data, size_t count);
  void WriteFieldLength(PacketFraming framing, size_t length);
  void WriteTerminator(PacketFraming framing);
  void PutBuffer(IBuffer* buffer);

  struct Segment {
    VUnknownPointer<IBuffer> buffer;
    bool own;  // allocated by this packet, which may write into its free room
  };

  std::vector<Segment> segments_;
  Cursor read_;
  Cursor write_;
  size_t readLimit_ = kNoLimit;
  bool bigEndian_ = true;
  const bool secure_;
};
