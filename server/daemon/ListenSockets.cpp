#include "server/daemon/ListenSockets.h"

#include <algorithm>
#include <utility>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "config/items/ItemMessages.h"
#include "server/daemon/DaemonMessages.h"

static constexpr int kBacklog = 4096;

static void ReportAddress(int32_t topic, const AddressPointer& address,
                          const VReportMessageParams& message) {
  VLogEvent event(topic);
  event.SetServerAddress(address.Get());
  event.SetReportMessage(message);
  PostLogEvent(event);
}

static void ReportListening(VListenSocket& socket, const VUnicodeString& title) {
  AddressPointer address;
  socket.GetLocalAddress(address.Receive());
  VReportMessageParams message(msg::ServiceListening);
  if (address) {
    message.AddFormattedInsert(L"%1!hu!", address->GetPort());
    message.AddInsert(address->ToString(/*withPort=*/false));
  } else {
    message.With(L"<unknown>").With(L"<unknown>");
  }
  ReportAddress(topic::kInformation, address, message.With(title));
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

bool ListenSockets::Open(const std::vector<ListenEntry>& entries, const VUnicodeString& title,
                         bool keepAlive) {
  for (const ListenEntry& entry : entries) {
    const AddressPointer address = ParseInternetAddress(entry.address.c_str());
    if (!address) {
      Report(topic::kError, msg::AddressNotUsable, entry.address);
      continue;
    }
    const auto socket =
        MakeObject<VListenSocket>(&owner_, address.Get(), CreateServerSocket, GetTimerQueue());
    socket->SetContext(entry.context);
    socket->SetServesIPv4Too(ServesIPv4Too(address, entries));
    if (!socket->Listen(kBacklog)) {
      VReportMessageParams message(msg::AddressNotListening);
      const uint32_t cause = static_cast<uint32_t>(VGetLastError());
      message.With(address->ToString(/*withPort=*/true)).AddMessageInsert(cause);
      ReportAddress(topic::kError, address, message);
      socket->Close();
      continue;
    }
    const int on = keepAlive;  // for the connections, which inherit it
    socket->SetOption(SO_KEEPALIVE, &on, sizeof on, SOL_SOCKET);
    sockets_.push_back(socket);
    ReportListening(*socket, title);
  }
  return !IsEmpty();
}

void ListenSockets::CloseAll() {
  for (const auto& socket : std::exchange(sockets_, {})) socket->Close();
}

VListenSocket* ListenSockets::Find(void* context) const {
  const auto found = std::ranges::find_if(
      sockets_, [context](const auto& socket) { return socket->GetContext() == context; });
  return found == sockets_.end() ? nullptr : found->Get();
}
