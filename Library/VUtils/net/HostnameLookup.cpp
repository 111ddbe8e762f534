#include "Library/VUtils/net/HostnameLookup.h"

#include <netdb.h>

#include <cerrno>
#include <cstring>

#include "Library/VUtils/net/AddrInfo.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/NetMessages.h"

int ResolveHostName(const char* host, uint16_t port, int protocol, HostnameResolution& result) {
  if (!host || std::strlen(host) >= NI_MAXHOST) return EAI_NONAME;

  addrinfo hints{};
  hints.ai_flags = AI_CANONNAME;
  hints.ai_socktype = SocketTypeForProtocol(protocol);
  hints.ai_protocol = protocol;
  AddrInfoList found;
  const int code = GetAddrInfo(host, nullptr, hints, found);
  if (code != 0) return code;

  HostnameResolution resolution;
  for (const addrinfo* info = found.get(); info; info = info->ai_next) {
    AddressPointer address = CreateInternetAddressFromAddrInfo(info);
    if (!address) continue;
    address->SetPort(port);
    resolution.addresses.push_back(std::move(address));
  }
  if (resolution.addresses.empty()) return EAI_FAMILY;

  if (const char* canonical = found->ai_canonname) {
    resolution.name = canonical;
    VString alias;
    if (MakeHostAlias(host, canonical, alias)) resolution.aliases.push_back(alias);
  }
  result = std::move(resolution);
  return 0;
}

static int ToLookupCode(int hostError) {
  switch (hostError) {
    case HOST_NOT_FOUND:
    case NO_DATA:
      return EAI_NONAME;
    case TRY_AGAIN:
      return EAI_AGAIN;
    case NO_RECOVERY:
      return EAI_FAIL;
    default:
      return EAI_SYSTEM;
  }
}

// getnameinfo() doesn't serve: it reports that there is no name also when the name server refuses
// to answer.
int ResolveAddressName(const IInternetAddress* address, HostnameResolution& result) {
  const sockaddr* socketAddress;
  socklen_t length;
  const void* bytes;
  int size;
  if (!address || !address->GetSockAddr(&socketAddress, &length) ||
      !address->GetRawAddress(&bytes, &size)) {
    return EAI_FAMILY;
  }
  hostent entry;
  hostent* found = nullptr;
  int error = 0;
  std::vector<char> texts(1024);
  while (gethostbyaddr_r(bytes, static_cast<socklen_t>(size), address->GetFamily(), &entry,
                         texts.data(), texts.size(), &found, &error) == ERANGE) {
    texts.resize(2 * texts.size());
  }
  if (!found) return ToLookupCode(error);
  result = {VString(found->h_name), {CreateInternetAddress(socketAddress, length)}, {}};
  for (char** alias = found->h_aliases; *alias; ++alias) result.otherNames.emplace_back(*alias);
  return 0;
}

bool MakeHostAlias(const char* requested, const char* canonical, VString& alias) {
  struct Name {
    explicit Name(std::string_view text) : label(text) {
      const size_t dot = text.find('.');
      if (dot == 0 || dot == text.npos) return;
      label = text.substr(0, dot);
      domain = text.substr(dot);
    }
    std::string_view label;
    std::string_view domain;  // with the dot before it
  };
  const Name asked(requested);
  const Name found(canonical);
  if (asked.label == found.label) return false;
  alias = VString(asked.label);
  alias.Append(found.domain.empty() ? asked.domain : found.domain);
  return true;
}

void SetLookupErrorMessage(int code, IReportMessageParams* status) {
  static constexpr struct {
    int code;
    uint32_t id;
  } kMessages[] = {
      {EAI_BADFLAGS, msg::InvalidParameter},
      {EAI_NONAME, msg::HostNotFound},
      {EAI_NODATA, msg::HostNotFound},
      {EAI_AGAIN, msg::HostNotFoundOrServerFailed},
      {EAI_FAIL, msg::NameServerRefused},
      {EAI_FAMILY, msg::AddressFamilyNotSupported},
      {EAI_SOCKTYPE, msg::SocketTypeNotSupported},
      {EAI_SERVICE, msg::SocketClassNotFound},
      {EAI_MEMORY, msg::SocketOutOfMemory},
      {EAI_SYSTEM, msg::LookupSystemError},
  };
  for (const auto& message : kMessages) {
    if (message.code == code) return status->Reset(message.id);
  }
  status->Reset(msg::LookupUnexpectedError);
  status->AddFormattedInsert(L"%1!d!", static_cast<uint64_t>(code));
}
