/*
 * Turns a call's outcome into a Status; the last error must be untouched since that call.
 */
#include "server/vfs/Status.h"

#include <cerrno>

#include "Library/VUtils/messages/LastError.h"

Status Status::FromSystemResult(bool succeeded) {
  if (succeeded) return {};
  const int error = VGetLastError();
  return Status(static_cast<uint32_t>(error ? error : EIO));  // 0 would be a success
}
