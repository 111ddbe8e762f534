#include "server/session/LogAccounts.h"

#include <algorithm>
#include <cwchar>

#include "Library/VUtils/system/MonotonicClock.h"

struct LogAccounts::Account {
  wchar_t owner[100];  // cut to what there is room for
  uint64_t size, omitted;

  bool Is(const VUnicodeString& name) const {
    return wcsncmp(owner, name.c_str(), std::size(owner) - 1) == 0;
  }
  void SetOwner(const VUnicodeString& name) { wcsncpy(owner, name.c_str(), std::size(owner) - 1); }
};

struct LogAccounts::Data {
  VFileTime begin;
  Account accounts[kLimit];
  Account others;  // those who find no account
};

bool LogAccounts::Create(int* error) {
  void* data = nullptr;
  const bool isCreated = memory_.Create(sizeof(Data), &data, error);
  data_ = static_cast<Data*>(data);
  return isCreated;
}

// A new owner takes over the smallest account with what was counted there: so nobody gains by
// coming from ever new addresses, and small ones lose nothing by it.
LogAccounts::Account& LogAccounts::Find(Data& data, const VUnicodeString& owner) {
  Account* smallest = data.accounts;
  for (Account& account : data.accounts) {
    if (account.Is(owner)) return account;
    if (account.size < smallest->size) smallest = &account;
  }
  if (smallest->size >= kShare) {
    data.others.SetOwner(L"others");
    data.others.size = kShare;
    return data.others;
  }
  smallest->SetOwner(owner);
  return *smallest;
}

LogAccounts::Answer LogAccounts::Count(const VUnicodeString& owner, uint64_t size) {
  Answer answer;
  // Records are also made in the identity of users, who could stop the process just then.
  if (memory_.LockUnlessStuck() != 0) return answer;
  if (VGetElapsedSince(data_->begin) >= kPeriod * kFileTimeSecond) {
    const auto tell = [&answer](const Account& account) {
      if (account.omitted != 0) answer.ofLastPeriod.push_back({account.owner, account.omitted});
    };
    std::ranges::for_each(data_->accounts, tell);
    tell(data_->others);
    *data_ = {.begin = VGetMonotonicTime(), .accounts = {}, .others = {}};
  }
  Account& account = Find(*data_, owner);
  answer.isWritten = account.size < kShare;
  if (answer.isWritten) {
    account.size += size;
  } else {
    answer.isFirstOmission = ++account.omitted == 1;
  }
  memory_.Unlock();
  return answer;
}
