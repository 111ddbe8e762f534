#pragma once

#include <memory>
#include <vector>

#include "Library/VUtils/net/VListenSocket.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

// An address to listen on, with the daemon's settings for it.
struct ListenEntry {
  VString address;                   // numeric, with its port
  std::shared_ptr<void> settings{};  // released when the address is no longer listened on
  // False if a setting is wrong, such as a missing certificate. The address is then not opened; if
  // it is open already, its old settings stay.
  bool isUsable = true;
};

// Null if the entry's text isn't an address, which is logged.
AddressPointer ParseListenAddress(const ListenEntry& entry);

// A socket that accepts connections for `sink`. Null with the reason in `error`.
VUnknownPointer<VListenSocket> CreateListenSocket(IListenSocketSink& sink, void* context,
                                                  IInternetAddress& address, int backlog,
                                                  bool keepAlive, VReportMessageParams& error,
                                                  bool servesIPv4Too = false);

// Appends the port and the address as two inserts.
void AddListenAddressInserts(VReportMessageParams& message, const IInternetAddress& address);
// Logs a line whose server address is `address`.
void ReportListenAddress(int32_t topic, IInternetAddress& address,
                         const VReportMessageParams& message);

// The server, as ListenSockets calls it.
class IListenOwner : public IListenSocketSink {
 public:
  // Called before each address is opened, in the list's order. False: the address is skipped.
  virtual bool AcceptListenAddress(const ListenEntry&) { return true; }
  virtual void OnListening(const ListenEntry& entry, IInternetAddress& local) = 0;
};

// The sockets that a daemon accepts connections on.
class ListenSockets {
 public:
  explicit ListenSockets(IListenOwner& owner) : owner_(owner) {}

  // Listens on exactly these addresses. A socket whose address is still in the list stays open, and
  // takes the new settings. Addresses that can't be opened are logged.
  void Update(const std::vector<ListenEntry>& entries, bool keepAlive);
  void CloseAll() { Update({}, false); }
  bool IsEmpty() const { return listeners_.empty(); }
  bool IsListeningOn(const VString& address) const;
  // Whether Update would change nothing. `areAlike` compares two entries of one address.
  using Comparison = bool (*)(const ListenEntry& one, const ListenEntry& other);
  bool IsUpToDate(const std::vector<ListenEntry>& entries, Comparison areAlike) const;
  // The entry of the socket that has called OnAccept with this context. Null if the socket has been
  // closed since.
  const ListenEntry* FindEntry(void* acceptContext) const;

 private:
  struct Listener {
    ListenEntry entry;
    VUnknownPointer<VListenSocket> socket;
    uintptr_t number;  // the socket's context; never reused
    bool servesIPv4Too;
  };

  void Open(const ListenEntry& entry, bool keepAlive, bool servesIPv4Too);

  IListenOwner& owner_;
  std::vector<Listener> listeners_;
  uintptr_t lastNumber_ = 0;
};
