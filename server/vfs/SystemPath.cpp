#include "server/vfs/SystemPath.h"

#include <algorithm>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/text/Encoding.h"

// ASCII text is the same in every encoding.
static bool IsPlain(std::string_view text) {
  return std::ranges::all_of(text, [](unsigned char ch) { return ch > 0 && ch < 0x80; });
}

bool ToSystemPath(const VString& path, std::string& native) {
  if (IsPlain(path)) {
    native = std::string_view(path);
    return true;
  }
  // Only the shortest encoding of each character is accepted: "/" and "." may hide in longer ones.
  const VUnicodeString text = PathToText(path);
  if (VUnicodeToUTF8(text) == path) return VFileNameToNative(text, native);
  VSetLastError(msg::NoUnicodeMapping);
  return false;
}

VString FromSystemPath(std::string_view native) {
  return IsPlain(native) ? VString(native) : VUnicodeToUTF8(VFileNameFromNative(native));
}

// Bytes that the user's own locale can't decode may together be a character in UTF-8. Then
// VFileNameToPeer refuses the name, and the peer gets it with these bytes escaped, as the server
// keeps it.
VString ToPeerPath(const VString& path) {
  std::string bytes;
  return IsPlain(path) || !VFileNameToPeer(PathToText(path), bytes) ? path : VString(bytes);
}

VString FromPeerPath(std::string_view bytes) {
  return IsPlain(bytes) ? VString(bytes) : VUnicodeToUTF8(VFileNameFromPeer(bytes));
}

VUnicodeString PathToText(const VString& path) {
  VUnicodeString text;
  VUTF8ToUnicode(text, path.c_str(), path.length());
  return text;
}
