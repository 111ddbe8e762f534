#pragma once

#include "Library/VUtils/gssapi/VGssapiUserContext.h"
#include "ssh/gssapi/IGssapiControl.h"
#include "ssh/transport/IPacketPump.h"

// How a client begins with GSSAPI, for a key exchange and a log-in alike.
namespace SSH2 {

// RFC 4462 forbids SPNEGO: SSH negotiates the mechanism itself.
inline constexpr char kSpnegoMechanism[] = "1.3.6.1.5.5.2";

VUnicodeString ExpandServiceName(VUnicodeString pattern, const VString& host, uint16_t port,
                                 const VString& fullName);

// The pattern filled for the server at the other end of the SSH connection. None while the server's
// full name is being looked up; `waiter` is told when to ask again.
std::optional<VUnicodeString> MakeTargetName(const VUnicodeString& pattern, IPacketPump& pump,
                                             IHostnameResolverSink* waiter);

// Makes a new context ready for its first InitializeContext. False with the context's last error.
bool PrepareClientContext(VGssapiUserContext& context, const VString& mechanism,
                          const VUnicodeString& target, GssapiDelegation delegation);

// Makes the first token of a context that PrepareClientContext has made ready. The provider may
// have to ask a Kerberos server, and waits half a minute if that doesn't answer. So this process
// doesn't ask again for a mechanism and a target that have failed. Returns message 0 when there is
// a token.
VReportMessageParams MakeFirstToken(VGssapiUserContext& context, const VUnicodeString& target,
                                    VGssapiUserContext::Token& token);

}  // namespace SSH2
