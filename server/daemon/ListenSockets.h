#pragma once

#include <functional>
#include <vector>

#include "Library/VUtils/net/VListenSocket.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

// An address to listen on, and what the daemon knows it by.
struct ListenEntry {
  VString address;  // numeric, with its port
  void* context = nullptr;
};

// The sockets that a daemon accepts connections on.
class ListenSockets {
 public:
  explicit ListenSockets(IListenSocketSink& owner) : owner_(owner) {}

  // Opens what isn't open yet. Addresses that can't be used are reported; false when none is left.
  bool Open(const std::vector<ListenEntry>& entries, const VUnicodeString& title, bool keepAlive);
  // Closes those that aren't in the list, and takes those that stay out of it.
  void Sync(std::vector<ListenEntry>& entries);
  void CloseAll();
  bool IsEmpty() const { return sockets_.empty(); }
  VListenSocket* Find(void* context) const;

 private:
  IListenSocketSink& owner_;
  std::vector<VUnknownPointer<VListenSocket>> sockets_;
};
