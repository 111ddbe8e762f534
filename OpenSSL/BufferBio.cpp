/*
 * Backs an OpenSSL BIO with the caller's own buffers, so that TLS records pass through memory and
 * not a socket. CreateBufferBio stores the address of a Wire pointer, and Read and Write follow it
 * at each call, so it must point to a live Wire whenever OpenSSL uses the BIO.
 */
#include "OpenSSL/BufferBio.h"

#include <openssl/bio.h>

#include <cstring>

namespace OpenSSL {

static Wire& GetWire(BIO* bio) {
  return **static_cast<Wire**>(BIO_get_data(bio));
}

static int Read(BIO* bio, char* out, size_t room, size_t* count) {
  auto& input = GetWire(bio).input;
  *count = std::min(room, input.size());
  BIO_clear_retry_flags(bio);
  if (*count == 0) {
    // Tells OpenSSL to wait for more input; without the flag the 0 would count as a failure.
    BIO_set_retry_read(bio);
    return 0;
  }
  memcpy(out, input.data(), *count);
  input = input.subspan(*count);
  return 1;
}

static int Write(BIO* bio, const char* bytes, size_t length, size_t* count) {
  IBuffer& output = *GetWire(bio).output;
  *count = length;
  return output.Append(bytes, length, /*extra=*/output.GetDataLength()) != nullptr;
}

static long Control(BIO*, int command, long, void*) {
  // A flush succeeds at once, as Write holds nothing back.
  return command == BIO_CTRL_FLUSH;
}

BIO* CreateBufferBio(Wire** current) {
  static BIO_METHOD* const method = [] {
    BIO_METHOD* created = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "buffers");
    BIO_meth_set_read_ex(created, Read);
    BIO_meth_set_write_ex(created, Write);
    BIO_meth_set_ctrl(created, Control);
    return created;
  }();
  BIO* bio = BIO_new(method);
  if (!bio) return nullptr;
  BIO_set_data(bio, current);
  BIO_set_init(bio, 1);
  return bio;
}

}  // namespace OpenSSL
