#include "Library/VUtils/packets/VPacket.h"

#include <algorithm>
#include <cstring>

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "Library/VUtils/packets/VBufferSlice.h"
#include "Library/VUtils/text/Encoding.h"

// What a new segment offers beyond the write that needs it.
static constexpr size_t kSpareRoom = 1024;

VPacket::VPacket(size_t initialSize, bool secure) : secure_(secure) {
  if (initialSize) AddOwnSegment(initialSize);
}

VPacket::VPacket(std::span<const uint8_t> content, bool secure) : secure_(secure) {
  if (!content.empty()) AddOwnSegment(content.size());
  Put(content.data(), content.size());
}

size_t VPacket::GetLength() const {
  size_t length = 0;
  for (const Segment& segment : segments_) length += segment.buffer->GetDataLength();
  return length;
}

void VPacket::RestoreState(const State& state) {
  read_ = state.read;
  readLimit_ = state.readLimit;
  write_ = state.write;
}

// ---- Reading. ----

// The next bytes from a position on, as far as they lie in one segment; the position moves to them.
// At the end of the content there are none, and it stays where more may be written.
std::span<uint8_t> VPacket::BytesAt(Cursor& at) const {
  for (Cursor next = at; next.segment < segments_.size(); next = {next.segment + 1, 0}) {
    IBuffer& buffer = *segments_[next.segment].buffer;
    const size_t length = buffer.GetDataLength();
    if (next.offset >= length) continue;
    at = next;
    return {static_cast<uint8_t*>(buffer.GetData()) + next.offset, length - next.offset};
  }
  return {};
}

std::span<uint8_t> VPacket::NextBytes() {
  const auto bytes = BytesAt(read_);
  return bytes.first(std::min(bytes.size(), readLimit_));
}

void VPacket::Consume(size_t count) {
  read_.offset += count;
  if (readLimit_ != kNoLimit) readLimit_ -= count;
}

// The caller has checked that there are `count` bytes.
void VPacket::Take(void* out, size_t count) {
  for (auto* next = static_cast<uint8_t*>(out); count;) {
    const auto bytes = NextBytes();
    const size_t step = std::min(bytes.size(), count);
    memcpy(next, bytes.data(), step);
    Consume(step);
    next += step;
    count -= step;
  }
}

// Stops counting once there are `enough` bytes; the result may be larger.
size_t VPacket::CountReadable(size_t enough) const {
  size_t count = 0;
  size_t offset = read_.offset;
  for (size_t i = read_.segment; i < segments_.size() && count < enough; ++i, offset = 0) {
    const size_t length = segments_[i].buffer->GetDataLength();
    if (length > offset) count += length - offset;
  }
  return std::min(count, readLimit_);
}

size_t VPacket::PositionOf(const Cursor& cursor) const {
  size_t position = cursor.offset;
  for (size_t i = 0; i < cursor.segment; ++i) position += segments_[i].buffer->GetDataLength();
  return position;
}

// Where two segments meet, this is the end of the first one, so that bytes which are written there
// later come after the cursor.
VPacket::Cursor VPacket::CursorAt(size_t offset) const {
  for (size_t i = 0; i < segments_.size(); ++i) {
    const size_t length = segments_[i].buffer->GetDataLength();
    if (offset <= length) return {i, offset};
    offset -= length;
  }
  return {segments_.size(), 0};
}

template <class T>
bool VPacket::ReadInteger(T* value) {
  uint8_t split[sizeof(T)];
  const auto next = NextBytes();
  const uint8_t* bytes = next.data();
  if (next.size() >= sizeof(T)) {
    Consume(sizeof(T));
  } else {
    if (CountReadable(sizeof(T)) < sizeof(T)) return false;
    Take(split, sizeof(T));
    bytes = split;
  }
  uint64_t result = 0;
  for (size_t i = 0; i < sizeof(T); ++i) {
    result = result << 8 | bytes[bigEndian_ ? i : sizeof(T) - 1 - i];
  }
  *value = static_cast<T>(result);
  return true;
}

template bool VPacket::ReadInteger(uint8_t*);
template bool VPacket::ReadInteger(uint16_t*);
template bool VPacket::ReadInteger(int32_t*);
template bool VPacket::ReadInteger(uint32_t*);
template bool VPacket::ReadInteger(uint64_t*);

bool VPacket::PeekUInt32At(uint32_t* value, size_t offset) {
  const State before = SaveState();
  read_ = CursorAt(offset);
  const bool read = ReadUInt32(value);
  RestoreState(before);
  return read;
}

static std::string_view TerminatorOf(PacketFraming framing) {
  if (framing == PacketFraming::NulTerminated) return {"\0", 1};
  if (framing == PacketFraming::CrLfTerminated) return "\r\n";
  return {};
}

template <class T>
bool VPacket::ReadLength(size_t* length) {
  T value;
  if (!ReadInteger(&value)) return false;
  *length = value;
  return true;
}

bool VPacket::ReadFieldLength(PacketFraming framing, size_t* length) {
  switch (framing) {
    case PacketFraming::Length32:
      return ReadLength<uint32_t>(length);
    case PacketFraming::Length16:
      return ReadLength<uint16_t>(length);
    case PacketFraming::Length8:
      return ReadLength<uint8_t>(length);
    case PacketFraming::Raw:
      return true;
    default:
      break;
  }
  const std::string_view terminator = TerminatorOf(framing);
  size_t matched;
  return Find(terminator, length, &matched) && matched == terminator.size();
}

// `takeBytes` gets the length of the field and reads just as many bytes, or answers false.
template <class TakeBytes>
bool VPacket::ReadField(PacketFraming framing, size_t length, TakeBytes takeBytes) {
  const State before = SaveState();
  if (ReadFieldLength(framing, &length) && CountReadable(length) >= length && takeBytes(length)) {
    char terminator[2];
    Take(terminator, TerminatorOf(framing).size());
    return true;
  }
  RestoreState(before);
  return false;
}

bool VPacket::ReadBytes(std::span<uint8_t> out, PacketFraming framing) {
  return ReadField(framing, out.size(), [&](size_t size) {
    if (size > out.size()) return false;
    Take(out.data(), size);
    return true;
  });
}

bool VPacket::ReadString(VString& out, PacketFraming framing, size_t length) {
  return ReadField(framing, length, [&](size_t size) {
    Take(out.GetBuffer(size), size);
    out.SetLength(size);
    return true;
  });
}

bool VPacket::ReadString(std::string& out, PacketFraming framing, size_t length) {
  return ReadField(framing, length, [&](size_t size) {
    out.resize(size);
    Take(out.data(), size);
    return true;
  });
}

static void DecodeUTF8(VUnicodeString& out, const char* text, size_t length) {
  size_t done;
  VUTF8ToUnicode(out, text, length, &done);
  VUnicodeString more(L"", out.GetMode());
  while (done < length) {
    out += static_cast<wchar_t>(static_cast<uint8_t>(text[done++]));
    size_t used;
    VUTF8ToUnicode(more, text + done, length - done, &used);
    out += more;
    done += used;
  }
}

bool VPacket::ReadUTF8String(VUnicodeString& out, PacketFraming framing, size_t length) {
  return ReadField(framing, length, [&](size_t size) {
    const auto next = NextBytes();
    if (next.size() >= size) {
      DecodeUTF8(out, reinterpret_cast<const char*>(next.data()), size);
      Consume(size);
    } else {
      VBasicBuffer whole(size, secure_ || out.IsSecure());
      Take(whole.GetData(), size);
      DecodeUTF8(out, static_cast<const char*>(whole.GetData()), size);
    }
    return true;
  });
}

bool VPacket::ReadUTF8String(VString& out, PacketFraming framing, size_t length) {
  VUnicodeString wide(L"", out.GetMode());
  if (!ReadUTF8String(wide, framing, length)) return false;
  out = VString(wide);
  return true;
}

bool VPacket::ReadToBuffer(IBuffer* buffer, PacketFraming framing, size_t length) {
  return ReadField(framing, length, [&](size_t size) {
    while (size) {
      const auto bytes = NextBytes();
      const size_t step = std::min(bytes.size(), size);
      size -= step;
      if (!buffer->Append(bytes.data(), step, size)) return false;
      Consume(step);
    }
    return true;
  });
}

bool VPacket::ReadPacket(VUnknownPointer<VPacket>& out, PacketFraming framing, size_t length) {
  out.Release();
  return ReadField(framing, length, [&](size_t size) {
    out = MakeObject<VPacket>(0, secure_);
    while (size) {
      const size_t step = std::min(NextBytes().size(), size);
      IBuffer* whole = segments_[read_.segment].buffer.Get();
      out->AppendSegment(MakeObject<VBufferSlice>(whole, read_.offset, step).Get());
      Consume(step);
      size -= step;
    }
    return true;
  });
}

bool VPacket::SkipField(PacketFraming framing, size_t length) {
  return ReadField(framing, length, [&](size_t size) {
    while (size) {
      const size_t step = std::min(NextBytes().size(), size);
      Consume(step);
      size -= step;
    }
    return true;
  });
}

bool VPacket::GetReadChunk(VUnknownPointer<IBuffer>& segment, size_t* offset, size_t* length) {
  const size_t available = NextBytes().size();
  if (!available) return false;
  segment = segments_[read_.segment].buffer;
  *offset = read_.offset;
  *length = available;
  Consume(available);
  return true;
}

bool VPacket::Find(std::string_view pattern, size_t* offset, size_t* matched) const {
  const size_t readable = GetRemaining();
  Cursor at = read_;
  for (size_t passed = 0; passed < readable;) {
    const auto bytes = BytesAt(at);
    const size_t available = std::min(bytes.size(), readable - passed);
    const void* first = memchr(bytes.data(), pattern[0], available);
    const size_t before =
        first ? static_cast<size_t>(static_cast<const uint8_t*>(first) - bytes.data()) : available;
    at.offset += before;
    passed += before;
    if (!first) continue;

    std::string_view left = pattern.substr(0, readable - passed);
    const size_t length = left.size();
    for (Cursor next = at; !left.empty();) {
      const auto there = BytesAt(next);
      const size_t step = std::min(there.size(), left.size());
      if (memcmp(there.data(), left.data(), step) != 0) break;
      next.offset += step;
      left.remove_prefix(step);
    }
    if (left.empty()) {
      *offset = passed;
      *matched = length;
      return true;
    }
    ++at.offset;
    ++passed;
  }
  *offset = npos;
  *matched = 0;
  return false;
}

bool VPacket::EqualsRemaining(const VPacket& other) const {
  for (Cursor here = read_, there = other.read_;;) {
    const auto ours = BytesAt(here);
    const auto theirs = other.BytesAt(there);
    const size_t step = std::min(ours.size(), theirs.size());
    if (!step) return ours.empty() && theirs.empty();
    if (memcmp(ours.data(), theirs.data(), step) != 0) return false;
    here.offset += step;
    there.offset += step;
  }
}

bool VPacket::UnreadBytes(size_t count) {
  const size_t position = PositionOf(read_);
  if (count > position) return false;
  if (!count) return true;
  read_ = CursorAt(position - count);
  if (readLimit_ != kNoLimit) readLimit_ += count;
  return true;
}

// ---- Writing. ----

// Where the next bytes go: over those that follow the write position, else into free room, else
// into a new segment with room for all that is wanted.
std::span<uint8_t> VPacket::NextRoom(size_t wanted) {
  if (const auto following = BytesAt(write_); !following.empty()) return following;
  for (; write_.segment < segments_.size(); write_ = {write_.segment + 1, 0}) {
    const auto& [buffer, own] = segments_[write_.segment];
    const size_t capacity = own ? buffer->GetCapacity() : 0;
    if (write_.offset >= capacity) continue;
    return {static_cast<uint8_t*>(buffer->GetData()) + write_.offset, capacity - write_.offset};
  }
  return AddOwnSegment(wanted + kSpareRoom);
}

std::span<uint8_t> VPacket::AddOwnSegment(size_t capacity) {
  auto buffer = MakeObject<VBasicBuffer>(capacity, secure_);
  const std::span room(static_cast<uint8_t*>(buffer->GetData()), capacity);
  segments_.push_back({std::move(buffer), true});
  return room;
}

void VPacket::Advance(size_t count) {
  write_.offset += count;
  IBuffer& buffer = *segments_[write_.segment].buffer;
  if (write_.offset > buffer.GetDataLength()) buffer.SetDataLength(write_.offset);
}

void VPacket::Put(const void* data, size_t count) {
  for (auto* next = static_cast<const uint8_t*>(data); count;) {
    const auto room = NextRoom(count);
    const size_t step = std::min(room.size(), count);
    memcpy(room.data(), next, step);
    Advance(step);
    next += step;
    count -= step;
  }
}

template <class T>
void VPacket::WriteInteger(T value) {
  uint8_t bytes[sizeof(T)];
  auto rest = static_cast<uint64_t>(value);
  for (size_t i = 0; i < sizeof(T); ++i, rest >>= 8) {
    bytes[bigEndian_ ? sizeof(T) - 1 - i : i] = static_cast<uint8_t>(rest);
  }
  Put(bytes, sizeof(T));
}

template void VPacket::WriteInteger(uint8_t);
template void VPacket::WriteInteger(uint16_t);
template void VPacket::WriteInteger(int32_t);
template void VPacket::WriteInteger(uint32_t);
template void VPacket::WriteInteger(uint64_t);

void VPacket::WriteUInt32At(uint32_t value, size_t offset) {
  const Cursor before = std::exchange(write_, CursorAt(offset));
  WriteUInt32(value);
  write_ = before;
}

void VPacket::WriteFieldLength(PacketFraming framing, size_t length) {
  switch (framing) {
    case PacketFraming::Length32:
      return WriteUInt32(static_cast<uint32_t>(length));
    case PacketFraming::Length16:
      return WriteUInt16(static_cast<uint16_t>(length));
    case PacketFraming::Length8:
      return WriteUInt8(static_cast<uint8_t>(length));
    default:
      return;
  }
}

void VPacket::WriteTerminator(PacketFraming framing) {
  const std::string_view terminator = TerminatorOf(framing);
  Put(terminator.data(), terminator.size());
}

void VPacket::WriteBytes(const void* data, size_t length, PacketFraming framing) {
  WriteFieldLength(framing, length);
  Put(data, length);
  WriteTerminator(framing);
}

void VPacket::WriteUTF8String(std::wstring_view text, PacketFraming framing) {
  size_t size;
  try {
    size = VEncodeUTF8(nullptr, 0, text.data(), text.size(), nullptr);
  } catch (const IllegalSequence&) {
    VUnicodeString repaired(text, secure_ ? StringMode::Secure : StringMode::Normal);
    VReplaceLoneHighSurrogates(repaired);
    return WriteUTF8String(repaired, framing);
  }
  WriteFieldLength(framing, size);
  if (size) {
    const auto room = NextRoom(size);
    if (room.size() >= size) {
      VEncodeUTF8(reinterpret_cast<char*>(room.data()), size, text.data(), text.size(), nullptr);
      Advance(size);
    } else {
      VBasicBuffer whole(size, secure_);
      auto* utf8 = static_cast<char*>(whole.GetData());
      VEncodeUTF8(utf8, size, text.data(), text.size(), nullptr);
      Put(utf8, size);
    }
  }
  WriteTerminator(framing);
}

void VPacket::WriteUTF8String(std::string_view localeText, PacketFraming framing) {
  VUnicodeString wide(localeText.data(), localeText.size(),
                      secure_ ? StringMode::Secure : StringMode::Normal);
  // A text that the locale can't decode gives nothing; read as a file name it is all there.
  if (wide.IsEmpty()) wide = VFileNameFromNative(localeText);
  WriteUTF8String(wide, framing);
}

void VPacket::WritePacket(const VPacket& source, PacketFraming framing) {
  WriteFieldLength(framing, source.GetLength());
  for (const Segment& segment : source.segments_) {
    Put(segment.buffer->GetData(), segment.buffer->GetDataLength());
  }
  WriteTerminator(framing);
}

void VPacket::PutBuffer(IBuffer* buffer) {
  if (BytesAt(write_).empty()) return AppendSegment(buffer);
  Put(buffer->GetData(), buffer->GetDataLength());
}

void VPacket::WriteBuffer(IBuffer* buffer, PacketFraming framing) {
  WriteFieldLength(framing, buffer->GetDataLength());
  PutBuffer(buffer);
  WriteTerminator(framing);
}

void VPacket::WritePacketSegments(const VPacket& source, PacketFraming framing) {
  WriteFieldLength(framing, source.GetLength());
  for (const Segment& segment : source.segments_) {
    // This packet must not get what the source adds to its segment later.
    const size_t length = segment.buffer->GetDataLength();
    PutBuffer(MakeObject<VBufferSlice>(segment.buffer.Get(), 0, length).Get());
  }
  WriteTerminator(framing);
}

bool VPacket::MoveWritePosition(ptrdiff_t distance) {
  const size_t position = GetWritePosition();
  if (distance < 0 && position < -static_cast<size_t>(distance)) return false;
  const size_t target = position + static_cast<size_t>(distance);
  const size_t within = std::min(target, GetLength());
  if (within != position) write_ = CursorAt(within);
  const std::vector<uint8_t> zeros(target - within);
  Put(zeros.data(), zeros.size());
  return true;
}

void VPacket::TruncateAtWritePosition() {
  const size_t length = GetWritePosition();
  const size_t read = std::min(PositionOf(read_), length);
  write_ = CursorAt(length);
  if (write_.segment < segments_.size()) {
    segments_[write_.segment].buffer->SetDataLength(write_.offset);
    segments_.resize(write_.segment + 1);
  }
  read_ = CursorAt(read);
}

// ---- Segments. ----

void VPacket::AppendSegment(IBuffer* buffer) {
  const bool writingAtEnd = BytesAt(write_).empty();
  segments_.push_back({VUnknownPointer<IBuffer>::Retain(buffer), false});
  if (writingAtEnd) write_ = {segments_.size(), 0};
}

VUnknownPointer<IBuffer> VPacket::DetachFirstSegment() {
  if (segments_.empty()) return {};
  if (read_.segment == 0 && read_.offset < segments_[0].buffer->GetDataLength()) return {};
  VUnknownPointer<IBuffer> first = std::move(segments_[0].buffer);
  segments_.erase(segments_.begin());
  for (Cursor* cursor : {&read_, &write_}) {
    *cursor = cursor->segment ? Cursor{cursor->segment - 1, cursor->offset} : Cursor{};
  }
  return first;
}
