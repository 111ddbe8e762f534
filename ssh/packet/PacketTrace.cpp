/*
 * Turns a message payload into a hex dump with its secrets blanked out. The message number is
 * looked up in a table; a match names the function that copies the fields through Redaction,
 * replacing secret strings, and other messages are copied whole. Channel data is hidden only if
 * the caller asks. TracePayload adds the level check and delivers the text.
 */
#include "ssh/packet/PacketTrace.h"

#include <algorithm>

#include "Library/VUtils/log/DebugTrace.h"
#include "Library/VUtils/log/HexDump.h"
#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/SSH1Messages.h"
#include "ssh/packet/SSHPacket.h"
#include "ssh/packet/UserauthMessages.h"

namespace SSH2 {

namespace {

// Copies a message's fields to what is shown of it. Each step is false for a field that can't be
// read, which ends the copy.
class Redaction {
 public:
  // The scope lives as long as this object, so a malformed field makes a step return false instead
  // of throwing.
  Redaction(SSHPacket& message, SSHPacket& shown)
      : message_(message), noThrow_(message), shown_(shown) {}

  bool Show(size_t bytes) {
    SSHPacket::Bytes field;
    if (!message_.GetBytesInPlace(&field, bytes)) return false;
    shown_.PutBytes(field);
    return true;
  }
  bool ShowString(SSHPacket::Bytes* text) {
    if (!message_.GetStringInPlace(text)) return false;
    shown_.PutString(*text);
    return true;
  }
  bool HideString() {
    SSHPacket::Bytes secret;
    if (!message_.GetStringInPlace(&secret)) return false;
    shown_.PutString("XXXXXXXX");
    return true;
  }
  bool ShowRest() { return Show(message_.GetRemaining()); }

 private:
  SSHPacket& message_;
  SSHPacketNoThrowScope noThrow_;
  SSHPacket& shown_;
};

bool ShowLogin(Redaction& fields) {
  SSHPacket::Bytes user, service, method;
  if (!fields.ShowString(&user) || !fields.ShowString(&service) || !fields.ShowString(&method)) {
    return false;
  }
  // Other methods are shown in full, as their fields aren't treated as secrets here.
  if (!std::ranges::equal(method, std::string_view("password"))) return fields.ShowRest();
  // The one byte is the flag for a password change. Without a change there is no second string, so
  // the last step fails and the copy simply ends.
  return fields.Show(1) && fields.HideString() && fields.HideString();  // second: a new password
}

bool ShowAnswers(Redaction& fields) {
  if (!fields.Show(4)) return false;
  // The four bytes above are the count of answers, which isn't relied on: strings are hidden until
  // none can be read. Each one uses up at least its length field, so the loop ends.
  while (fields.HideString()) {
  }
  return true;
}

// The cookie of an X display lets everybody use it.
bool ShowChannelRequest(Redaction& fields) {
  SSHPacket::Bytes type, protocol;
  if (!fields.Show(4) || !fields.ShowString(&type)) return false;
  if (!std::ranges::equal(type, std::string_view("x11-req"))) return fields.ShowRest();
  // Two flags, the name of the authentication protocol, the cookie, then the screen number.
  return fields.Show(2) && fields.ShowString(&protocol) && fields.HideString() && fields.ShowRest();
}

template <size_t kBytes>
bool HideStringAfter(Redaction& fields) {
  // The bytes shown first are fixed fields such as the channel number; extended data has 8, as a
  // data type follows it.
  return fields.Show(kBytes) && fields.HideString();
}

struct SecretMessage {
  uint8_t number;
  // Such messages are hidden only on request; the rest of the table is hidden regardless.
  bool isChannelData;
  bool (*show)(Redaction& fields);
};

// One table serves both protocol versions: SSH-2 uses none of the SSH-1 numbers in it, and SSH-1
// none of the others.
constexpr SecretMessage kSecretMessages[] = {
    {SSH1::SSH_CMSG_AUTH_PASSWORD, false, HideStringAfter<0>},
    {SSH1::SSH_CMSG_STDIN_DATA, true, HideStringAfter<0>},
    {SSH1::SSH_SMSG_STDOUT_DATA, true, HideStringAfter<0>},
    {SSH1::SSH_SMSG_STDERR_DATA, true, HideStringAfter<0>},
    {SSH1::SSH_MSG_CHANNEL_DATA, true, HideStringAfter<4>},
    {SSH1::SSH_CMSG_AUTH_TIS_RESPONSE, false, HideStringAfter<0>},
    {SSH_MSG_USERAUTH_REQUEST, false, ShowLogin},
    {SSH_MSG_USERAUTH_INFO_RESPONSE, false, ShowAnswers},
    {SSH_MSG_CHANNEL_REQUEST, false, ShowChannelRequest},
    {SSH_MSG_CHANNEL_DATA, true, HideStringAfter<4>},
    {SSH_MSG_CHANNEL_EXTENDED_DATA, true, HideStringAfter<8>},
};

}  // namespace

VUnicodeString FormatPayload(std::span<const uint8_t> payload, ChannelData channelData,
                             std::span<const uint8_t> header) {
  SSHPacket message = SSHPacket::View(payload);
  const auto* secret =
      std::ranges::find(kSecretMessages, message.GetMessageNumber(), &SecretMessage::number);
  const bool hides = secret != std::end(kSecretMessages) &&
                     (!secret->isChannelData || channelData == ChannelData::Hide);

  // The copy still holds the fields that were shown, so it is marked sensitive as well.
  SSHPacket shown(0, /*sensitive=*/true);
  shown.PutBytes(header);
  Redaction fields(message, shown);
  // The message number comes first in every payload, so the functions in the table begin with the
  // field after it.
  fields.Show(1);
  if (hides) {
    // The result can be ignored: a field that can't be read stops the copy, so what follows it in
    // a truncated message is left out rather than shown raw.
    secret->show(fields);
  } else {
    fields.ShowRest();
  }
  return FormatHexDump(shown.GetView().data(), shown.GetLength(), true);
}

void TracePayload(std::span<const uint8_t> payload, ChannelData channelData, int level,
                  const wchar_t* prefix, IDebugOutput& output, std::span<const uint8_t> header) {
  const int debugLevel = output.GetDebugLevel();
  // Checked before formatting, so a trace that nobody sees costs no dump.
  if (debugLevel < level) return;
  VUnicodeString line(prefix ? prefix : L"");
  line += FormatPayload(payload, channelData, header);
  if (debugLevel >= kLevelTraceFile) WriteDebugTrace(line.c_str());
  output.Output(level, line);
}

}  // namespace SSH2
