/*
 * Finds the display name of a channel type in a fixed table and returns a literal, which the
 * caller needn't free.
 */
#include "server/session/ChannelTypeNames.h"

#include <string_view>

#include "Library/VUtils/log/VersionText.h"

const wchar_t* GetChannelTypeDisplayName(const wchar_t* type) {
  static constexpr struct {
    std::wstring_view type;
    const wchar_t* name;
  } kNames[] = {
      // no program has RPC, Registry, FTP or HTTP channels
      {L"session", L"SSH"},
      {L"sftp", L"SFTP"},
      {L"scp@" VENDOR_DOMAIN, L"SCP"},
      {L"ftp", L"FTP"},
      {L"ftps", L"FTPS"},
      {L"rpc@" VENDOR_DOMAIN, L"RPC"},
      {L"windows-registry@" VENDOR_DOMAIN, L"Registry"},
      {L"direct-tcpip", L"Port forward"},
      {L"forwarded-tcpip", L"Remote forward"},
      {L"auth-agent@openssh.com", L"Auth-agent"},
      {L"publickey", L"Public-key"},
      {L"x11", L"X11"},
      {L"http", L"HTTP"},
      {L"https", L"HTTPS"},
      {L"HTTP", L"HTTP"},
      {L"HTTPS", L"HTTPS"},
  };
  for (const auto& known : kNames) {
    // Compares the text, not the pointers, so `type` must be a terminated string and not null.
    // Case counts: "http" and "HTTP" have rows of their own, while "Http" gives "Unknown".
    if (known.type == type) return known.name;
  }
  return L"Unknown";
}
