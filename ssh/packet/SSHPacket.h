#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/text/VBasicString.h"
#include "ssh/packet/IRemoteCapabilities.h"
#include "ssh/packet/ISSHPacket.h"

namespace CryptoPP {
class Integer;
}

namespace SSH2 {

class SSHPacket;

// Thrown by reads past the end of a packet.
class SSHPacketError {};

// Notified when a packet that names it in SetSender has been encoded.
class IPacketSender : public IUnknown {
 public:
  virtual void OnPacketSent(SSHPacket* packet, uint64_t cookie) = 0;
};

// The byte buffer in which every SSH message, key blob, signature, SFTP and agent message is built
// and parsed, in the data types of RFC 4251. Writers append; readers take from the read position
// and leave it where it was when they fail.
//
// A reader that finds too little throws SSHPacketError, or answers false while an
// SSHPacketNoThrowScope is open on the packet. Lengths from the wire are checked before anything is
// allocated for them.
//
// A sensitive packet zeroes its bytes when they are freed or moved, and text read from it becomes
// secure.
class SSHPacket : public VUnknown<ISSHPacket> {
 public:
  using Bytes = std::span<const uint8_t>;

  explicit SSHPacket(size_t capacity = 0, bool sensitive = false);
  // A message for the transport, begun with its number.
  static VUnknownPointer<SSHPacket> Message(uint8_t number, bool sensitive = false);
  // Reads bytes that stay the caller's and must outlive the packet. Writing to it throws
  // SSHPacketError.
  static SSHPacket View(Bytes bytes);
  // A copy owns its bytes, is as sensitive and has no sender.
  SSHPacket(const SSHPacket& other);
  SSHPacket& operator=(const SSHPacket& other);
  ~SSHPacket() override;

  // ---- Writing. ----
  void Reserve(size_t bytes);
  void PutByte(uint8_t value);
  void PutBoolean(bool value) { PutByte(value); }
  void PutUInt16(uint16_t value);
  void PutUInt32(uint32_t value);
  void PutUInt64(uint64_t value);
  void PutBytes(Bytes bytes);
  void PutBytes(const void* data, size_t length) {
    PutBytes({static_cast<const uint8_t*>(data), length});
  }
  // A string: uint32 length and the bytes.
  void PutString(Bytes bytes);
  void PutString(std::string_view text);
  void PutPacket(const SSHPacket& other) { PutString(other.GetView()); }
  // UTF-8, or the locale's encoding for a peer that doesn't send UTF-8.
  void PutUTF8String(const wchar_t* text, const IRemoteCapabilities* peer = nullptr);
  void PutMPIntBytes(Bytes magnitude);  // unsigned, big-endian
  void PutMPInt(const CryptoPP::Integer& value);
  bool PutRandomBytes(size_t count);  // false, and nothing added, when the random source fails
  // Adds bytes for the caller to fill in, such as file data; they are undefined until then.
  uint8_t* PutRoom(size_t bytes);
  void PutUInt32At(size_t offset, uint32_t value);  // overwrites 4 bytes

  // ---- Reading. ----
  bool GetByte(uint8_t* out);
  bool GetBoolean(bool* out);
  bool GetUInt16(uint16_t* out);
  bool GetUInt32(uint32_t* out);
  bool GetUInt64(uint64_t* out);
  bool GetBytes(void* out, size_t length);
  bool GetBytesInPlace(Bytes* out, size_t length);
  bool GetString(VString& out);
  bool GetStringInPlace(Bytes* out);  // valid while the packet lives and doesn't grow
  bool GetString16(VString& out);     // with a uint16 length; no program calls this yet
  // False also when not all bytes were UTF-8; `out` then holds the text before the first that
  // isn't. Sanitizing turns control characters but CR, LF and TAB into blanks.
  bool GetUTF8String(VUnicodeString& out, bool sanitize);
  bool GetMPIntInPlace(Bytes* out);  // without leading zero bytes
  bool GetMPInt(CryptoPP::Integer* out);
  bool GetSubPacket(SSHPacket& out);  // makes `out` a view of the next string
  bool Skip(size_t bytes);

  size_t GetReadPosition() const { return position_; }
  void SetReadPosition(size_t position);  // a position past the end fails as a read does
  size_t GetRemaining() const { return length_ - position_; }
  Bytes GetUnread() const { return GetView().subspan(position_); }

  // ---- The whole. ----
  Bytes GetView() const { return {data_, length_}; }
  size_t GetLength() const { return length_; }
  bool IsEmpty() const { return length_ == 0; }
  void Truncate(size_t length);  // leaves a shorter packet as it is
  void Clear();
  bool IsSensitive() const { return sensitive_; }
  void SetSensitive() { sensitive_ = true; }
  // Traces show "XXXXXXXX" in place of channel data.
  void HideChannelData() { hidesChannelData_ = true; }
  void SetSender(IPacketSender* sender, uint64_t cookie);

  // ISSHPacket
  size_t Prepare() override { return length_; }
  void CopyPayload(uint8_t* out) const override;
  uint8_t GetMessageNumber() const override { return IsEmpty() ? 0 : data_[0]; }
  void Send() override;  // only notifies the sender
  void Trace(int level, const wchar_t* prefix, IDebugOutput& output) const override;

 private:
  friend class SSHPacketNoThrowScope;

  SSHPacket(Bytes foreign, bool sensitive);

  bool Fail() const;                  // throws unless a no-throw scope is open
  const uint8_t* Take(size_t bytes);  // no more than remain
  template <class Word>
  bool GetWord(Word* out);
  template <class Word>
  void PutWord(Word value);
  void Reallocate(size_t capacity);
  void Wipe();

  const uint8_t* data_ = nullptr;  // block_, or somebody else's bytes
  size_t length_ = 0;
  std::unique_ptr<uint8_t[]> block_;
  size_t capacity_ = 0;
  size_t position_ = 0;
  int noThrow_ = 0;
  bool isView_ = false;
  bool sensitive_;
  bool hidesChannelData_ = false;
  VUnknownPointer<IPacketSender> sender_;
  uint64_t cookie_ = 0;
};

using SSHPacketPointer = VUnknownPointer<SSHPacket>;

class SSHPacketNoThrowScope {
 public:
  explicit SSHPacketNoThrowScope(SSHPacket& packet) : packet_(packet) { ++packet_.noThrow_; }
  ~SSHPacketNoThrowScope() { --packet_.noThrow_; }
  SSHPacketNoThrowScope(const SSHPacketNoThrowScope&) = delete;
  SSHPacketNoThrowScope& operator=(const SSHPacketNoThrowScope&) = delete;

 private:
  SSHPacket& packet_;
};

}  // namespace SSH2
