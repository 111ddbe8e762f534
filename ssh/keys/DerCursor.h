#pragma once

#include "Library/VUtils/text/VBasicString.h"
#include "ssh/packet/SSHPacket.h"

namespace SSH2 {

// Reads DER: elements of a tag, a length and that much content, one after the other. The bytes stay
// the caller's. Reads answer false for another kind of element and for one that isn't whole, and
// then have read nothing.
class DerCursor {
 public:
  using Bytes = SSHPacket::Bytes;

  struct Element {
    uint8_t tag = 0;
    Bytes content;
    Bytes whole;  // with its header
  };

  static constexpr uint8_t kInteger = 0x02, kBitString = 0x03, kOctetString = 0x04, kOid = 0x06,
                           kSequence = 0x30;

  explicit DerCursor(Bytes bytes = {}) : rest_(bytes) {}
  void Assign(Bytes bytes) { rest_ = bytes; }

  bool ReadElement(Element& out);
  // The content of the next element, which must have that tag.
  bool ReadContent(uint8_t tag, Bytes& content);
  // A cursor over the elements within.
  bool Enter(uint8_t tag, DerCursor& inside);

  bool ReadObjectIdentifier(VString& out);  // «1.2.840.113549.1.1.1»
  bool ReadIntegerBytes(Bytes& out) { return ReadContent(kInteger, out); }
  bool ReadUnsignedIntegerBytes(Bytes& out);  // without leading zero bytes
  bool ReadOctetString(Bytes& out) { return ReadContent(kOctetString, out); }
  bool ReadString(VUnicodeString& out);  // UTF8String, PrintableString, IA5String, UniversalString
  bool ReadTime(int64_t& out);  // UTCTime or GeneralizedTime, in UTC, as seconds since 1970

  bool Skip(size_t bytes);
  size_t Remaining() const { return rest_.size(); }

 private:
  template <class Take>
  bool Read(Take take);

  Bytes rest_;
};

}  // namespace SSH2
