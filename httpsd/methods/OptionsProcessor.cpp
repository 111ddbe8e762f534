/*
 * Answers OPTIONS with headers alone. For "*" and "/" the answer concerns the whole server, and
 * "Allow" doesn't depend on a user; for other paths it does.
 */
#include "httpsd/methods/OptionsProcessor.h"

#include "httpsd/methods/Methods.h"

static bool IsServerWide(std::string_view path) {
  return path == "*" || path == "/";
}

bool OptionsProcessor::IsPathValid(std::string_view path) const {
  return IsServerWide(path) || RequestProcessor::IsPathValid(path);
}

// Must exempt no path for which ProcessData calls ListAllowedMethods, since that needs the user's
// files and rights.
bool OptionsProcessor::NeedsAuthorization(const std::string& path) {
  return !IsServerWide(path);
}

void OptionsProcessor::ProcessData(HttpData&) {
  const auto config = GetServerConfig();
  HttpPacket packet = CreateResponsePacket(http_status::kOk);
  packet.SetHeader(HttpPacket::Group::General, "DAV", "1");
  packet.SetHeader(HttpPacket::Group::Entity, "Allow",
                   IsServerWide(path_) ? ListEnabledMethods(*config)
                                       : ListAllowedMethods(*config, GetFiles(), path_));
  packet.SetContentLength(0);
  SendResponse(std::move(packet));
}
