/*
 * Holds a message in one growing block, or looks at bytes that belong to somebody else, and
 * converts between C++ values and the SSH wire format. Writers get their space from PutRoom, which
 * grows the block; readers check what remains and then advance through Take. Writers and readers
 * have separate positions, so a packet can be read while it is being built. Reads that run short
 * end in Fail, which throws or answers false depending on the count of open no-throw scopes. Wipe
 * must run before a block is given up, and relies on the sensitivity and capacity that belong to
 * that block.
 */
#include "ssh/packet/SSHPacket.h"

#include <cryptopp/integer.h>
#include <string.h>

#include <algorithm>
#include <cassert>

#include "CommonCrypto/RandomSource.h"
#include "CommonCrypto/primitives/ByteOrder.h"
#include "Library/VUtils/text/Encoding.h"
#include "ssh/packet/ControlCharacters.h"
#include "ssh/packet/PacketTrace.h"

namespace SSH2 {

static constexpr size_t kSmallestBlock = 128;

SSHPacket::SSHPacket(size_t capacity, bool sensitive) : sensitive_(sensitive) {
  if (capacity > 0) Reallocate(capacity);
}

// `block_` stays null and `capacity_` 0, so Wipe never touches the foreign bytes, even when the
// view is sensitive.
SSHPacket::SSHPacket(Bytes foreign, bool sensitive)
    : data_(foreign.data()), length_(foreign.size()), isView_(true), sensitive_(sensitive) {}

SSHPacketPointer SSHPacket::Message(uint8_t number, bool sensitive) {
  auto packet = MakeObject<SSHPacket>(kSmallestBlock, sensitive);
  packet->PutByte(number);
  return packet;
}

// The result is constructed directly in the caller's object. The copy constructor, which would
// give it a block of its own, isn't run.
SSHPacket SSHPacket::View(Bytes bytes) {
  return SSHPacket(bytes, false);
}

SSHPacket::SSHPacket(const SSHPacket& other) : VUnknown(other), sensitive_(other.sensitive_) {
  *this = other;
}

// Clear comes before the new sensitivity is taken over, so that old secrets are wiped even when
// `other` isn't sensitive. It also ends a view, without which Reserve would throw.
SSHPacket& SSHPacket::operator=(const SSHPacket& other) {
  if (this == &other) return *this;
  Clear();
  sensitive_ = other.sensitive_;
  hidesChannelData_ = other.hidesChannelData_;
  noThrow_ = 0;
  sender_.Release();
  Reserve(other.length_);
  PutBytes(other.GetView());
  position_ = other.position_;
  return *this;
}

SSHPacket::~SSHPacket() {
  Wipe();
}

// The whole capacity is zeroed, not just `length_` bytes, because Truncate leaves the cut bytes in
// the block. A plain memset before the release could be dropped by the optimizer.
void SSHPacket::Wipe() {
  if (sensitive_ && block_) explicit_bzero(block_.get(), capacity_);
}

// Returns a value so that readers can end with "return Fail()" in both modes.
bool SSHPacket::Fail() const {
  if (noThrow_ == 0) throw SSHPacketError();
  return false;
}

// ---- Writing. ----

void SSHPacket::Reallocate(size_t capacity) {
  // `capacity` must be at least `length_`. Pointers into the old block, such as those from PutRoom
  // and the in-place readers, are invalid afterwards.
  auto block = std::make_unique_for_overwrite<uint8_t[]>(capacity);
  if (length_ > 0) memcpy(block.get(), data_, length_);
  // The old block is wiped while `block_` and `capacity_` still describe it; the assignment below
  // frees it.
  Wipe();
  block_ = std::move(block);
  data_ = block_.get();
  capacity_ = capacity;
}

// Makes room for exactly this much, whereas PutRoom at least doubles the block. The comparison
// subtracts, as `length_` never exceeds the capacity of an owned block, and a sum could overflow.
void SSHPacket::Reserve(size_t bytes) {
  if (isView_) throw SSHPacketError();
  if (bytes > capacity_ - length_) Reallocate(length_ + bytes);
}

uint8_t* SSHPacket::PutRoom(size_t bytes) {
  if (isView_) throw SSHPacketError();
  if (bytes > capacity_ - length_) {
    // An empty packet starts with 128 bytes. A full one of 128 goes to 256, but with 120 bytes in
    // use and 300 wanted it goes straight to 420.
    Reallocate(std::max({kSmallestBlock, 2 * capacity_, length_ + bytes}));
  }
  uint8_t* room = block_.get() + length_;
  length_ += bytes;
  return room;
}

template <class Word>
void SSHPacket::PutWord(Word value) {
  StoreBig(PutRoom(sizeof value), value);
}

void SSHPacket::PutByte(uint8_t value) {
  *PutRoom(1) = value;
}

void SSHPacket::PutUInt16(uint16_t value) {
  PutByte(value >> 8);
  PutByte(value & 0xFF);
}

void SSHPacket::PutUInt32(uint32_t value) {
  PutWord(value);
}

void SSHPacket::PutUInt64(uint64_t value) {
  PutWord(value);
}

// `bytes` must not lie in this packet's own block, which PutRoom may free before the copy.
void SSHPacket::PutBytes(Bytes bytes) {
  uint8_t* room = PutRoom(bytes.size());
  if (!bytes.empty()) memcpy(room, bytes.data(), bytes.size());
}

void SSHPacket::PutString(Bytes bytes) {
  assert(bytes.size() <= UINT32_MAX);
  // Length and bytes are requested together, so the block grows once at most.
  uint8_t* room = PutRoom(4 + bytes.size());
  StoreBig(room, static_cast<uint32_t>(bytes.size()));
  if (!bytes.empty()) memcpy(room + 4, bytes.data(), bytes.size());
}

void SSHPacket::PutString(std::string_view text) {
  PutString({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

// Encoded in place: the text may be a password, and a copy of it would stay in memory.
void SSHPacket::PutUTF8String(const wchar_t* text, const IRemoteCapabilities* peer) {
  const size_t count = wcslen(text);
  const bool utf8 = !peer || peer->SendsUtf8();
  // The first call only measures, since the length goes before the text. The second must use the
  // same encoding, or the length would not fit.
  const size_t size =
      utf8 ? VEncodeUTF8String(nullptr, 0, text, nullptr) : VCountToLocale(text, count);
  PutUInt32(static_cast<uint32_t>(size));
  if (size == 0) return;
  char* room = reinterpret_cast<char*>(PutRoom(size));
  if (utf8) {
    VEncodeUTF8String(room, size, text, nullptr);
  } else {
    VConvertToLocale(room, size, text, count);
  }
}

// Leading zeros go first, then one comes back if the top bit is set, as the number would otherwise
// read as negative. The byte 80 is written as 00 00 00 02 00 80, the bytes 00 7F as 00 00 00 01
// 7F, and zero as a length of 0 alone.
void SSHPacket::PutMPIntBytes(Bytes magnitude) {
  while (!magnitude.empty() && magnitude[0] == 0) magnitude = magnitude.subspan(1);
  const bool needsSignByte = !magnitude.empty() && magnitude[0] & 0x80;
  PutUInt32(static_cast<uint32_t>(magnitude.size() + needsSignByte));
  if (needsSignByte) PutByte(0);
  PutBytes(magnitude);
}

// 127 has 7 bits and takes 7 / 8 + 1 = 1 byte; 255 has 8 and takes 2, written 00 FF.
void SSHPacket::PutMPInt(const CryptoPP::Integer& value) {
  assert(!value.IsNegative());
  // One bit more than the value has, so that the sign is 0; zero itself takes no bytes.
  const size_t size = value.IsZero() ? 0 : value.BitCount() / 8 + 1;
  PutUInt32(static_cast<uint32_t>(size));
  if (size > 0) value.Encode(PutRoom(size), size);
}

bool SSHPacket::PutRandomBytes(size_t count) {
  const auto random = GetRandomSource();
  if (!random) return false;
  const size_t length = length_;
  if (random->GenerateBlock(PutRoom(count), count)) return true;
  // Takes back the room, whose contents are undefined after a failure. The block keeps its new
  // size.
  length_ = length;
  return false;
}

void SSHPacket::PutUInt32At(size_t offset, uint32_t value) {
  // The offset is tested first, so the subtraction can't wrap around. The four bytes must have
  // been written already; this never extends the packet.
  if (isView_ || offset > length_ || length_ - offset < 4) throw SSHPacketError();
  StoreBig(block_.get() + offset, value);
}

// ---- Reading. ----

const uint8_t* SSHPacket::Take(size_t bytes) {
  // Doesn't check anything itself: callers compare with GetRemaining first.
  const uint8_t* start = data_ + position_;
  position_ += bytes;
  return start;
}

template <class Word>
bool SSHPacket::GetWord(Word* out) {
  if (GetRemaining() < sizeof *out) return Fail();
  *out = LoadBig<Word>(Take(sizeof *out));
  return true;
}

bool SSHPacket::GetByte(uint8_t* out) {
  return GetBytes(out, 1);
}

bool SSHPacket::GetBoolean(bool* out) {
  // Any byte but 0 counts as true, as RFC 4251 demands.
  uint8_t byte;
  if (!GetByte(&byte)) return false;
  *out = byte != 0;
  return true;
}

bool SSHPacket::GetUInt16(uint16_t* out) {
  uint8_t bytes[2];
  if (!GetBytes(bytes, sizeof bytes)) return false;
  *out = static_cast<uint16_t>(bytes[0] << 8 | bytes[1]);
  return true;
}

bool SSHPacket::GetUInt32(uint32_t* out) {
  return GetWord(out);
}

bool SSHPacket::GetUInt64(uint64_t* out) {
  return GetWord(out);
}

bool SSHPacket::GetBytes(void* out, size_t length) {
  Bytes bytes;
  if (!GetBytesInPlace(&bytes, length)) return false;
  if (length > 0) memcpy(out, bytes.data(), length);
  return true;
}

bool SSHPacket::GetBytesInPlace(Bytes* out, size_t length) {
  if (length > GetRemaining()) return Fail();
  *out = {Take(length), length};
  return true;
}

bool SSHPacket::GetStringInPlace(Bytes* out) {
  const size_t start = position_;
  uint32_t length;
  if (!GetUInt32(&length)) return false;
  if (length > GetRemaining()) {
    // The length has been read by now, so the position goes back before it. This has to precede
    // Fail, which may not return.
    position_ = start;
    return Fail();
  }
  *out = {Take(length), length};
  return true;
}

static const char* Characters(SSHPacket::Bytes bytes) {
  return reinterpret_cast<const char*>(bytes.data());
}

bool SSHPacket::GetString(VString& out) {
  Bytes bytes;
  if (!GetStringInPlace(&bytes)) return false;
  // Made secure before the text goes in, so that the secret is never put into ordinary storage.
  if (sensitive_) out.MakeSecure();
  out.Empty();
  out.Append(Characters(bytes), bytes.size());
  return true;
}

bool SSHPacket::GetString16(VString& out) {
  const size_t start = position_;
  uint16_t length;
  if (!GetUInt16(&length)) return false;
  if (length > GetRemaining()) {
    position_ = start;
    return Fail();
  }
  if (sensitive_) out.MakeSecure();
  out.Empty();
  out.Append(reinterpret_cast<const char*>(Take(length)), length);
  return true;
}

static bool IsUnwanted(wchar_t c) {
  return IsControl(c) && c != L'\r' && c != L'\n' && c != L'\t';
}

bool SSHPacket::GetUTF8String(VUnicodeString& out, bool sanitize) {
  Bytes bytes;
  if (!GetStringInPlace(&bytes)) return false;
  if (sensitive_) out.MakeSecure();
  size_t consumed = 0;
  VUTF8ToUnicode(out, Characters(bytes), bytes.size(), &consumed);
  if (sanitize) {
    wchar_t* text = out.Unshare();
    std::replace_if(text, text + out.length(), IsUnwanted, L' ');
  }
  // Text that isn't UTF-8 gives false without going through Fail: nothing is thrown, and the read
  // position is already past the string.
  return consumed == bytes.size();
}

// Zero comes out empty, whether it was sent without bytes or as zero bytes. A set top bit isn't
// taken as a sign.
bool SSHPacket::GetMPIntInPlace(Bytes* out) {
  if (!GetStringInPlace(out)) return false;
  while (!out->empty() && out->front() == 0) *out = out->subspan(1);
  return true;
}

bool SSHPacket::GetMPInt(CryptoPP::Integer* out) {
  Bytes magnitude;
  if (!GetMPIntInPlace(&magnitude)) return false;
  out->Decode(magnitude.data(), magnitude.size());
  return true;
}

// `out` must be a different packet, and this one must neither grow nor go away while `out` is in
// use. No-throw scopes don't carry over: `out` goes by its own.
bool SSHPacket::GetSubPacket(SSHPacket& out) {
  Bytes bytes;
  if (!GetStringInPlace(&bytes)) return false;
  // Wipes the old block of `out` under its old sensitivity, so it has to come before the block is
  // released and the flag replaced.
  out.Clear();
  out.block_.reset();
  out.capacity_ = 0;
  out.data_ = bytes.data();
  out.length_ = bytes.size();
  out.isView_ = true;
  out.sensitive_ = sensitive_;
  return true;
}

bool SSHPacket::Skip(size_t bytes) {
  if (bytes > GetRemaining()) return Fail();
  position_ += bytes;
  return true;
}

void SSHPacket::SetReadPosition(size_t position) {
  if (position > length_) {
    Fail();
  } else {
    position_ = position;
  }
}

// ---- The whole. ----

void SSHPacket::Truncate(size_t length) {
  length_ = std::min(length_, length);
  // A read position beyond the new end would make GetRemaining wrap around to a huge number.
  position_ = std::min(position_, length_);
}

// Keeps the block for the next message, along with the sensitivity, the sender and the hiding of
// channel data. A view lets go of the foreign bytes and becomes writable.
void SSHPacket::Clear() {
  Wipe();
  data_ = block_.get();
  isView_ = false;
  length_ = position_ = 0;
}

void SSHPacket::SetSender(IPacketSender* sender, uint64_t cookie) {
  sender_ = sender;
  cookie_ = cookie;
}

void SSHPacket::CopyPayload(uint8_t* out) const {
  if (length_ > 0) memcpy(out, data_, length_);
}

void SSHPacket::Send() {
  if (sender_) sender_->OnPacketSent(this, cookie_);
}

void SSHPacket::Trace(int level, const wchar_t* prefix, IDebugOutput& output) const {
  const ChannelData channelData = hidesChannelData_ ? ChannelData::Hide : ChannelData::Show;
  TracePayload(GetView(), channelData, level, prefix, output);
}

}  // namespace SSH2
