#include "tests/fuzz/GuestHome.h"
#include "tests/server/tervoxd/sftp/SftpClient.h"

using namespace SSH2;

// The input is a row of requests, each after a byte with its length. The first one is an INIT.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const GuestHome home;
  SftpClient client(*home.session);
  SSHPacket input = SSHPacket::View({data, size});
  const SSHPacketNoThrowScope noThrow(input);
  uint8_t length;
  SSHPacket::Bytes request;
  while (input.GetByte(&length) && input.GetBytesInPlace(&request, length)) {
    const SSHPacket record = SftpClient::Pack(request);
    client.Send({reinterpret_cast<const char*>(record.GetView().data()), record.GetLength()});
    client.connection.data.clear();
  }
  return 0;
}
