/*
 * Turns a service name pattern into the name of a server and brings a client's GSSAPI context up
 * to its first token. MakeTargetName yields the target, PrepareClientContext puts it into the
 * context together with the mechanism and the credentials, and MakeFirstToken starts the context.
 * Failures of that last step are kept in a static map that the whole process shares.
 */
#include "ssh/gssapi/GssapiClient.h"

#include <map>

namespace SSH2 {

static constexpr wchar_t kFullNameToken[] = L"$(FQDN)";

VUnicodeString ExpandServiceName(VUnicodeString pattern, const VString& host, uint16_t port,
                                 const VString& fullName) {
  pattern.Replace(L"$(HOST)", VUnicodeString(host).c_str());
  pattern.Replace(L"$(PORT)", std::to_wstring(port).c_str());
  pattern.Replace(kFullNameToken, VUnicodeString(fullName).c_str());
  return pattern;
}

std::optional<VUnicodeString> MakeTargetName(const VUnicodeString& pattern, IPacketPump& pump,
                                             IHostnameResolverSink* waiter) {
  VString host, fullName;
  uint16_t port = 0;
  pump.GetConfig()->GetRemoteAddress(&host, &port);
  // The full name is asked for only when the pattern holds $(FQDN), so other patterns never wait
  // for a name server.
  if (pattern.find(kFullNameToken) != VUnicodeString::npos &&
      !pump.GetTransport().GetRemoteFQDN(waiter, nullptr, fullName)) {
    return std::nullopt;
  }
  // To a provider, a service without a host is one of the client's own machine.
  return ExpandServiceName(pattern, host, port, fullName.IsEmpty() ? host : fullName);
}

bool PrepareClientContext(VGssapiUserContext& context, const VString& mechanism,
                          const VUnicodeString& target, GssapiDelegation delegation) {
  constexpr uint32_t kLimited = 0x1000;  // no flag of the standard
  if (delegation != GssapiDelegation::None) context.SetRequestFlags(gss::kDelegation);
  if (delegation == GssapiDelegation::Limited) context.SetRequestFlags(kLimited);
  context.SetMechanism(mechanism);
  // A user without a ticket fails here, before the provider asks name servers about the target.
  return context.AcquireCredentials(nullptr, gss::kInitiate) && context.SetTargetName(target);
}

VReportMessageParams MakeFirstToken(VGssapiUserContext& context, const VUnicodeString& target,
                                    VGssapiUserContext::Token& token) {
  static std::map<std::pair<VString, VUnicodeString>, VReportMessageParams> failures;
  const std::pair question(context.GetMechanism(), target);
  // A known failure is returned before the context is started, and `token` stays as it was.
  if (const auto known = failures.find(question); known != failures.end()) return known->second;
  if (context.InitializeContext({}, token)) return VReportMessageParams();
  // Only failures are stored. A success has to run again for the next context, which needs a token
  // of its own.
  return failures[question] = context.GetLastError();
}

}  // namespace SSH2
