#include <arpa/inet.h>

#include <cstring>
#include <optional>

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

// The server's handles begin at a random number, and those of the input at 0.
static void ShiftHandles(std::string& record, uint32_t first) {
  constexpr std::string_view kHandle("\0\0\0\4\0\0\0", 7);
  for (size_t at = record.find(kHandle); at != record.npos && at + kHandle.size() < record.size();
       at = record.find(kHandle, at + 1)) {
    const uint32_t shifted = htonl(first + static_cast<uint8_t>(record[at + kHandle.size()]));
    memcpy(&record[at + 4], &shifted, sizeof shifted);
  }
}

// The input is a row of requests, each after a byte with its length. The first one is an INIT.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const GuestHome home;
  SftpClient client(*home.session);
  SSHPacket input = SSHPacket::View({data, size});
  const SSHPacketNoThrowScope noThrow(input);
  uint8_t length;
  SSHPacket::Bytes request;
  std::optional<uint32_t> firstHandle;
  while (input.GetByte(&length) && input.GetBytesInPlace(&request, length)) {
    const SSHPacket packed = SftpClient::Pack(request);
    std::string record(reinterpret_cast<const char*>(packed.GetView().data()), packed.GetLength());
    if (firstHandle) ShiftHandles(record, *firstHandle);
    client.Send(record);
    const std::string reply = std::exchange(client.connection.data, {});
    constexpr size_t kType = 4, kHandle = 13;
    uint32_t handle;
    if (firstHandle || reply.size() != kHandle + sizeof handle) continue;
    if (reply[kType] != SSH_FXP_HANDLE) continue;
    memcpy(&handle, &reply[kHandle], sizeof handle);
    firstHandle = ntohl(handle);
  }

  TestClock clock(VGetMonotonicTime());  // MKDIR waits for a missing parent: here time flies
  while (GetTimerQueue()->GetWait() != -1) {
    clock.Set(VGetMonotonicTime() + kFileTimeSecond);
    GetTimerQueue()->RunDueTimers();
  }
  return 0;
}
