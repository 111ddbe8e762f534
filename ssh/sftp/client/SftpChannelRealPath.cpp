// REALPATH as version 6 has it, also from older servers.

#include "Library/VUtils/system/Paths.h"
#include "ssh/client/ServerText.h"
#include "ssh/sftp/client/ComposePath.h"
#include "ssh/sftp/client/SftpChannel.h"

namespace SSH2 {

// Resolves paths on the server. From version 6 one REALPATH carries the base, the check and the
// components; for older servers the path is composed here, then looked up with STAT and resolved
// with a plain REALPATH. Either way the sink gets one name with attributes.
static constexpr wchar_t kTrace[] = L"SEND : RealPath, base=%1";

void SftpChannel::RealPath(const VString& base, const std::vector<VString>& components, Check check,
                           NameSink sink) {
  if (version_ < 6) {
    return EmulateRealPath(ComposePath(base, components, options_.asksForRoots), check,
                           std::move(sink));
  }
  const SSHPacketPointer request = Begin(SSH_FXP_REALPATH, base, kLevelEvents, kTrace);
  // The components come after the check byte, so it may be left out only when there are none.
  if (check != Check::None || !components.empty()) request->PutByte(static_cast<uint8_t>(check));
  for (const VString& component : components) {
    pump_.Trace(kLevelEvents, L"SEND :           change-path=%1", DecodeServerText(component));
    request->PutString(component);
  }
  SendForName(request, std::move(sink));
}

void SftpChannel::ResolveLinks(const VString& path, NameSink sink) {
  const SSHPacketPointer request = Begin(SSH_FXP_REALPATH, path, kLevelEvents, kTrace);
  // Without a check, a server that knows version 6 may answer with the path as it came.
  const bool knowsCheck = version_ >= 6 || info_.versions.find('6') != VString::npos;
  if (knowsCheck) request->PutByte(static_cast<uint8_t>(Check::StatAlways));
  SendForName(request, std::move(sink));
}

void SftpChannel::EmulateRealPath(const VString& path, Check check, NameSink sink) {
  const auto self = SftpChannelPointer::Retain(this);
  Stat(path, 0, [=](const SftpReport& known, std::optional<SftpAttrib> attributes) {
    if (!attributes && check == Check::StatAlways) return sink(known, {});
    // The path may not exist yet, so the answer still carries attributes, with an unknown type.
    if (!attributes) attributes.emplace(self->version_).type = SftpFileType::Unknown;
    if (check == Check::None) return sink(SftpReport(), SftpName{path, *attributes});

    // Some servers resolve only directories, so they are asked about the file's folder.
    VString asked = path, name;
    // For a regular file "/a/b.txt" the server is asked about "/a". If that is really "/srv/a",
    // the result is "/srv/a/b.txt".
    if (attributes->type == SftpFileType::Regular) asked = VSplitPath(path, name);
    if (asked.IsEmpty()) asked = ".";
    self->SendForName(self->Begin(SSH_FXP_REALPATH, asked, kLevelEvents, kTrace),
                      [=](const SftpReport& resolved, const std::optional<SftpName>& real) {
                        // A lost connection is reported whatever the check. After another failure,
                        // only StatAlways fails; otherwise the path is returned as it was
                        // composed.
                        const bool isLost = resolved.GetExtraValue() == SSH_FX_CONNECTION_LOST;
                        if (!real && (isLost || check == Check::StatAlways))
                          return sink(resolved, {});
                        const VString result =
                            real ? ComposePath(real->name, {name}, /*hasRoots=*/false) : path;
                        sink(SftpReport(), SftpName{result, *attributes});
                      });
  });
}

}  // namespace SSH2
