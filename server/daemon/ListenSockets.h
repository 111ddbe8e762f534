#pragma once

#include <vector>

#include "Library/VUtils/net/VListenSocket.h"
#include "Library/VUtils/text/VBasicString.h"

// An address to listen on, and what the daemon knows it by.
struct ListenEntry {
  VString address;  // numeric, with its port
  void* context = nullptr;
};

// The sockets that a daemon accepts connections on. The owner is given each connection, with the
// context of the address that it came to.
class ListenSockets {
 public:
  explicit ListenSockets(IListenSocketSink& owner) : owner_(owner) {}

  // Addresses that can't be used are reported. False when nothing listens in the end.
  bool Open(const std::vector<ListenEntry>& entries, const VUnicodeString& title, bool keepAlive);
  void CloseAll();
  bool IsEmpty() const { return sockets_.empty(); }
  VListenSocket* Find(void* context) const;

 private:
  IListenSocketSink& owner_;
  std::vector<VUnknownPointer<VListenSocket>> sockets_;
};
