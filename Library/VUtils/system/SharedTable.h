#pragma once

#include "Library/VUtils/system/VSharedMemoryCache.h"

// What the processes of all daemons know in common, such as a table of fixed size. It begins as
// zeros.
template <class Data>
class SharedTable {
 public:
  // For the master, before its first fork. The data lies in a file; where there can be none, each
  // daemon has its own, and the errno says why. False with an errno: then there is none.
  bool Open(int* error, const char* path) {
    void* data;
    return memory_.OpenOrCreate(path, sizeof(Data), &data, error);
  }

  // Calls `work` with the data while nobody else has it. Does nothing where there is none.
  void With(const auto& work) {
    auto* const data = static_cast<Data*>(memory_.GetData());
    if (!data || memory_.Lock() != 0) return;
    work(*data);
    memory_.Unlock();
  }

 private:
  VSharedMemoryCache& memory_ = *new VSharedMemoryCache;  // for what still runs at the exit, too
};
