/*
 * Answers who the peer is by one reverse look-up of its address, whose result is kept for later
 * callers. The first Get starts it, further ones only add their waiter, and OnResolved stores the
 * name before it calls them all. A result that comes while nobody waits is kept aside, as a
 * substitute should the look-up for Get find nothing.
 */
#include "ssh/transport/RemoteHostName.h"

#include <utility>

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/ProcessNetwork.h"

namespace SSH2 {

bool RemoteHostName::Get(ISocket* socket, IHostnameResolverSink* resolverSink,
                         IHostnameResolverSink* waiter, void* context,
                         IDeferredProcedureDispatcher* dispatcher, VString& name) {
  if (resolved_) {
    trace_.Trace(kLevelLookups, L"GetRemoteFQDN() : already resolved: %1!hs!.", name_);
    name = name_;
    return true;
  }
  if (!waiters_.empty()) {
    trace_.Trace(kLevelLookups, L"GetRemoteFQDN() : lookup pending.");
    waiters_.push_back({VUnknownPointer<IHostnameResolverSink>::Retain(waiter), context});
    return false;
  }

  AddressPointer address;
  const SocketStatus status = socket ? socket->GetPeerAddress(address.Receive()) : ENOTCONN;
  if (status != 0) {
    // Without an address no look-up can succeed, so the failure is final: later calls get the same
    // empty name at once.
    resolved_ = true;
    trace_.Trace(kLevelEvents, L"WARNING : Could not get remote address: %1",
                 VReportMessageParams(status).GetTextTrimmed());
    name = name_;
    return true;
  }
  trace_.Trace(kLevelLookups, L"GetRemoteFQDN() : starting lookup of address %1!ls!.",
               address->ToString(false));
  // Entered before the look-up starts, so that OnResolved finds a waiter however soon it is
  // called.
  waiters_.push_back({VUnknownPointer<IHostnameResolverSink>::Retain(waiter), context});
  GetServerHostnameResolver()->ResolveAddress(resolverSink, nullptr, address.Get(), dispatcher);
  return false;
}

void RemoteHostName::OnResolved(const IReportMessageParams* status,
                                const HostnameResolution* result) {
  const VString found = status->GetMessageId() == 0 ? result->name : VString();
  // Taken out before any of them is called, so a sink may call Get again without changing the list
  // that is being walked.
  const auto waiters = std::exchange(waiters_, {});
  if (!waiters.empty()) {
    trace_.Trace(kLevelLookups, L"OnHostname() : satisfying GetRemoteFQDN().");
    resolved_ = true;
    // Set as the default; Record overwrites it only with a real name, not with an empty or numeric
    // one.
    name_ = nameFromConnect_;
  }
  Record(status, found);
  for (const Waiter& waiter : waiters) {
    if (waiter.sink) waiter.sink->OnResolved(waiter.context, status, result);
  }
}

// Here resolved_ tells whose result this is: true when callers of Get waited for it, false when it
// came unasked.
void RemoteHostName::Record(const IReportMessageParams* status, const VString& found) {
  if (found.IsEmpty()) {
    if (!resolved_) return;
    trace_.Trace(kLevelEvents, L"WARNING : Could not get remote FQDN: %1",
                 status->GetTextTrimmed());
  } else if (IsNumericAddress(found.c_str())) {
    trace_.Trace(resolved_ ? kLevelEvents : kLevelLookups,
                 L"OnHostname() : hostname was numeric ip.");
  } else if (resolved_) {
    trace_.Trace(kLevelLookups, L"OnHostname() : have hostname, recording %1!hs!.", found);
    name_ = found;
  } else {
    trace_.Trace(kLevelEvents, L"Resolved hostname to %1!hs!", found);
    nameFromConnect_ = found;
  }
}

}  // namespace SSH2
