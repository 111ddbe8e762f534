/*
 * Finds the canonical name of the machine, either without blocking and kept for the process, or
 * blocking and looked up at each call. The first caller of GetOwnHostName starts the look-up and
 * later ones only join `waiters`. Lookup then stores the name and calls them back.
 */
#include "ssh/gssapi/OwnHostName.h"

#include <unistd.h>

#include <vector>

#include "Library/VUtils/net/HostnameLookup.h"
#include "Library/VUtils/net/ProcessNetwork.h"

namespace SSH2 {
namespace {

std::optional<VString> ownHostName;
std::vector<VUnknownPointer<IHostnameResolverSink>> waiters;

VString GetPlainHostName() {
  // gethostname needn't terminate a name that it cuts off. The zeroed buffer and the byte held
  // back make sure of an end.
  char name[256] = {};
  gethostname(name, sizeof(name) - 1);
  return name;
}

class Lookup final : public VUnknown<IHostnameResolverSink> {
  void OnResolved(void*, const IReportMessageParams* status,
                  const HostnameResolution* result) override {
    const bool isFound = status->GetMessageId() == 0 && !result->name.IsEmpty();
    // Stored before the waiters are told, because they may call GetOwnHostName at once and would
    // otherwise be queued again.
    ownHostName = isFound ? result->name : GetPlainHostName();
    // The list is emptied before the loop, so a waiter that registers during a callback can't
    // disturb the iteration.
    for (const auto& waiter : std::exchange(waiters, {})) {
      if (waiter) waiter->OnResolved(nullptr, status, result);
    }
  }
};

}  // namespace

std::optional<VString> GetOwnHostName(IHostnameResolverSink* waiter) {
  if (ownHostName) return ownHostName;
  // A null waiter is queued too: the size of the list shows whether a look-up is already running.
  waiters.push_back(VUnknownPointer<IHostnameResolverSink>::Retain(waiter));
  if (waiters.size() == 1) {
    GetServerHostnameResolver()->ResolveName(MakeObject<Lookup>().Get(), nullptr,
                                             GetPlainHostName().c_str(), 0, 0);
  }
  return std::nullopt;
}

bool ResolveOwnHostName(VString& name, VReportMessageParams& error) {
  HostnameResolution found;
  const int code = ResolveHostName(GetPlainHostName().c_str(), 0, 0, found);
  if (code != 0) SetLookupErrorMessage(code, &error);
  name = found.name;
  return code == 0;
}

}  // namespace SSH2
