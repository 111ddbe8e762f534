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

// Large, because once the queue is full, further clients may believe that they are connected, and
// wait for ever.
static constexpr int kBacklog = 4096;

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

// An IPv6 wildcard serves IPv4 too, unless IPv4 addresses are configured for the same port.
static bool ServesIPv4Too(const ListenEntry& entry, const std::vector<ListenEntry>& entries) {
  const AddressPointer address = ParseInternetAddress(entry.address.c_str());
  if (!address || address->GetFamily() != AF_INET6 || !address->IsAnyAddress()) return false;
  return std::ranges::none_of(entries, [&](const ListenEntry& each) {
    const AddressPointer other = ParseInternetAddress(each.address.c_str());
    return other && other->GetFamily() == AF_INET && other->GetPort() == address->GetPort();
  });
}

void ListenSockets::Update(const std::vector<ListenEntry>& entries, bool keepAlive) {
  std::vector<Listener> former = std::exchange(listeners_, {});
  std::vector<ListenEntry> missing;
  for (const ListenEntry& entry : entries) {
    const auto open = std::ranges::find_if(former, [&](const Listener& listener) {
      return IsSameAddress(entry.address, listener.entry.address) &&
             listener.servesIPv4Too == ServesIPv4Too(entry, entries);
    });
    if (open == former.end()) {
      missing.push_back(entry);
      continue;
    }
    if (entry.isUsable) {
      open->entry = entry;
    } else {
      Report(topic::kWarning, msg::AddressKept, entry.address);
    }
    listeners_.push_back(std::move(*open));
    former.erase(open);
  }
  // Unlisted sockets are closed before others are opened: a wildcard and a single address can't
  // share a port.
  for (const Listener& listener : former) listener.socket->Close();
  for (const ListenEntry& entry : missing) {
    if (entry.isUsable) Open(entry, keepAlive, ServesIPv4Too(entry, entries));
  }
}

void ListenSockets::Open(const ListenEntry& entry, bool keepAlive, bool servesIPv4Too) {
  const AddressPointer address = ParseListenAddress(entry);
  if (!address || !owner_.AcceptListenAddress(entry)) return;

  VReportMessageParams error;
  const auto socket = CreateListenSocket(owner_, reinterpret_cast<void*>(++lastNumber_), *address,
                                         kBacklog, keepAlive, error, servesIPv4Too);
  if (!socket) return ReportListenAddress(topic::kError, *address, error);
  listeners_.push_back({entry, socket, lastNumber_, servesIPv4Too});
  AddressPointer local;
  owner_.OnListening(entry, socket->GetLocalAddress(local.Receive()) ? *local : *address);
}

bool ListenSockets::IsListeningOn(const VString& address) const {
  return std::ranges::any_of(listeners_, [&](const Listener& listener) {
    return IsSameAddress(listener.entry.address, address);
  });
}

bool ListenSockets::IsUpToDate(const std::vector<ListenEntry>& entries, Comparison areAlike) const {
  const auto isOpen = [&](const ListenEntry& entry) {
    return std::ranges::any_of(listeners_, [&](const Listener& listener) {
      return IsSameAddress(listener.entry.address, entry.address) &&
             areAlike(listener.entry, entry);
    });
  };
  return entries.size() == listeners_.size() && std::ranges::all_of(entries, isOpen);
}

const ListenEntry* ListenSockets::FindEntry(void* acceptContext) const {
  const auto found =
      std::ranges::find(listeners_, reinterpret_cast<uintptr_t>(acceptContext), &Listener::number);
  return found == listeners_.end() ? nullptr : &found->entry;
}
