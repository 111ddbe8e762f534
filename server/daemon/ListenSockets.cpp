#include "server/daemon/ListenSockets.h"

#include <netinet/tcp.h>

#include <algorithm>
#include <utility>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "config/items/ItemMessages.h"
#include "server/daemon/DaemonMessages.h"

// A longer queue would only make clients wait longer, as the master forks for one after the other.
// The system of a client that finds the queue full tries again by itself.
static constexpr int kBacklog = 128;

AddressPointer ParseListenAddress(const ListenEntry& entry) {
  AddressPointer address = ParseInternetAddress(entry.address.c_str());
  if (!address) Report(topic::kError, msg::AddressNotUsable, entry.address);
  return address;
}

VUnknownPointer<VListenSocket> CreateListenSocket(IListenSocketSink& sink, void* context,
                                                  IInternetAddress& address, int backlog,
                                                  bool keepAlive, VReportMessageParams& error,
                                                  bool servesIPv4Too) {
  error.Reset(0);
  const auto socket =
      MakeObject<VListenSocket>(&sink, &address, CreateServerSocket, GetTimerQueue());
  socket->SetContext(context);
  socket->SetServesIPv4Too(servesIPv4Too);
  if (!socket->Listen(backlog)) {
    const uint32_t cause = static_cast<uint32_t>(VGetLastError());
    error.Reset(msg::AddressNotListening);
    error.With(address.ToString(/*withPort=*/true)).AddMessageInsert(cause);
    socket->Close();
    return {};
  }
  // Accepted sockets inherit both options.
  const int isKeptAlive = keepAlive, on = 1;
  socket->SetOption(SO_KEEPALIVE, &isKeptAlive, sizeof isKeptAlive, SOL_SOCKET);
  socket->SetOption(TCP_NODELAY, &on, sizeof on, IPPROTO_TCP);
  return socket;
}

void AddListenAddressInserts(VReportMessageParams& message, const IInternetAddress& address) {
  message.AddFormattedInsert(L"%1!hu!", address.GetPort());
  message.AddInsert(address.ToString(/*withPort=*/false));
}

void ReportListenAddress(int32_t topic, IInternetAddress& address,
                         const VReportMessageParams& message) {
  VLogEvent event(topic);
  event.SetServerAddress(&address);
  event.SetReportMessage(message);
  PostLogEvent(event);
}

static bool IsSameAddress(const VString& one, const VString& other) {
  const AddressPointer first = ParseInternetAddress(one.c_str());
  const AddressPointer second = ParseInternetAddress(other.c_str());
  return first && second && first->ToString(true) == second->ToString(true);
}

// As on most systems an IPv6 wildcard stands for the IPv4 addresses too, unless the port has some
// of its own.
static bool ServesIPv4Too(const AddressPointer& address, const std::vector<ListenEntry>& entries) {
  if (address->GetFamily() != AF_INET6 || !address->IsAnyAddress()) return false;
  return std::ranges::none_of(entries, [&](const ListenEntry& entry) {
    const AddressPointer other = ParseInternetAddress(entry.address.c_str());
    return other && other->GetFamily() == AF_INET && other->GetPort() == address->GetPort();
  });
}

void ListenSockets::Update(std::vector<ListenEntry> entries, bool keepAlive) {
  const std::vector<ListenEntry> all = entries;
  for (Listener& listener : std::exchange(listeners_, {})) {
    const auto wanted = std::ranges::find_if(entries, [&](const ListenEntry& entry) {
      return IsSameAddress(entry.address, listener.entry.address);
    });
    if (wanted == entries.end()) {
      listener.socket->Close();
      continue;
    }
    listeners_.push_back({*wanted, listener.socket, listener.number});
    entries.erase(wanted);
  }
  for (const ListenEntry& entry : entries) Open(entry, all, keepAlive);
}

void ListenSockets::Open(const ListenEntry& entry, const std::vector<ListenEntry>& all,
                         bool keepAlive) {
  const AddressPointer address = ParseListenAddress(entry);
  if (!address || !owner_.AcceptListenAddress(entry)) return;

  VReportMessageParams error;
  const auto socket = CreateListenSocket(owner_, reinterpret_cast<void*>(++lastNumber_), *address,
                                         kBacklog, keepAlive, error, ServesIPv4Too(address, all));
  if (!socket) return ReportListenAddress(topic::kError, *address, error);
  listeners_.push_back({entry, socket, lastNumber_});
  AddressPointer local;
  owner_.OnListening(entry, socket->GetLocalAddress(local.Receive()) ? *local : *address);
}

bool ListenSockets::IsListeningOn(const VString& address) const {
  return std::ranges::any_of(listeners_, [&](const Listener& listener) {
    return IsSameAddress(listener.entry.address, address);
  });
}

const ListenEntry* ListenSockets::FindEntry(void* acceptContext) const {
  const auto found =
      std::ranges::find(listeners_, reinterpret_cast<uintptr_t>(acceptContext), &Listener::number);
  return found == listeners_.end() ? nullptr : &found->entry;
}
