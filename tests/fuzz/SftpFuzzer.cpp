#include <unistd.h>

#include "tests/server/tervoxd/sftp/SftpClient.h"
#include "tests/support/FileSizeLimit.h"
#include "tests/support/TemporaryFolder.h"

using namespace SSH2;

// The server waits for folders that are missing.
extern "C" int nanosleep(const timespec*, timespec*) {
  return 0;
}

namespace {

// Kept in his home, and nobody to the system: whatever gets out does no harm.
struct Guest : FakeUser {
  Guest() { uid = getuid() == 0 ? 65534 : getuid(); }
  bool IsRestrictedToHome(const KovelConfig&) const override { return true; }
  bool ImpersonateRaw() override { return seteuid(uid) == 0; }
  bool RevertRaw() override { return seteuid(getuid()) == 0; }
};

}  // namespace

// The input is a row of requests, each after a byte with its length. The first one is an INIT.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const FileSizeLimit limit(1 << 20);
  const TemporaryFolder folder("/dev/shm");
  WriteTestFile(folder / "file", "one\ntwo\n");
  std::filesystem::create_directory(folder / "folder");
  const auto user = MakeObject<Guest>();
  for (const char* name : {"", "file", "folder"}) {
    if (chown((folder / name).c_str(), user->uid, user->gid) != 0) abort();
  }
  user->home = VUnicodeString(folder.GetPath().c_str());
  const auto session = MakeObject<FakeSession>(user);
  SetServerConfig(session->config);

  SftpClient client(*session);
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
