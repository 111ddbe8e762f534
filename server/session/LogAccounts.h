#pragma once

#include <vector>

#include "Library/VUtils/system/VSharedMemoryCache.h"
#include "Library/VUtils/text/VBasicString.h"

// How much clients have made all processes of a daemon log of late. Whoever causes more than his
// share has further records left out, until a new period begins for everybody.
class LogAccounts {
 public:
  static constexpr uint64_t kShare = 2'000'000;
  static constexpr uint64_t kPeriod = 600;  // in seconds
  static constexpr size_t kLimit = 50;

  bool Create(int* error);  // before the first fork

  struct Omission {
    VUnicodeString owner;
    uint64_t records;
  };
  struct Answer {
    bool isWritten = true;
    bool isFirstOmission = false;        // of this owner in this period
    std::vector<Omission> ofLastPeriod;  // told once, to whoever logs first after it
  };
  // Whether a record of that size, which `owner` causes, is to be written.
  Answer Count(const VUnicodeString& owner, uint64_t size);

 private:
  struct Account;
  struct Data;

  static Account& Find(Data& data, const VUnicodeString& owner);

  VSharedMemoryCache memory_;
  Data* data_ = nullptr;
};
