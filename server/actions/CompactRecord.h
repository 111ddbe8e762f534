#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "Library/VUtils/text/VBasicString.h"

// Numbers and texts in few bytes, for what may have to wait by the hundred thousand. Small numbers
// and most characters take one byte, and the `common` text takes one wherever it stands in others.
// Any wide text comes back as it was.
class CompactRecord {
 public:
  void Add(uint64_t number);
  void AddText(std::wstring_view text, std::wstring_view common = {});

  size_t GetSize() const { return bytes_.capacity(); }
  void Shrink() { bytes_.shrink_to_fit(); }

  class Reader {
   public:
    explicit Reader(const CompactRecord& record) : rest_(record.bytes_) {}
    uint64_t Take();
    VUnicodeString TakeText(std::wstring_view common = {});

   private:
    std::string_view rest_;
  };

 private:
  std::string bytes_;
};
