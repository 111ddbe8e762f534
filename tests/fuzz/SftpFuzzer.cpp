#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/loop/VSelector.h"
#include "tests/fuzz/GuestHome.h"
#include "tests/server/tervoxd/sftp/SftpClient.h"
#include "tests/support/TestClock.h"

using namespace SSH2;

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  SetProcessLoop(MakeObject<VSelector>().Get(), MakeObject<VTimerQueue>().Get());
  return 0;
}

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

  TestClock clock(VGetMonotonicTime());  // MKDIR waits for a missing parent: here time flies
  while (GetTimerQueue()->GetWait() != -1) {
    clock.Set(VGetMonotonicTime() + kFileTimeSecond);
    GetTimerQueue()->RunDueTimers();
  }
  return 0;
}
