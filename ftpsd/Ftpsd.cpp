// The FTPS daemon.

#include "ftpsd/FtpSslServerUnix.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "server/daemon/DaemonMain.h"
#include "server/tls/ServerTls.h"

// Registers the FTP and TLS messages first, then passes DaemonMain the daemon's names and a
// factory for the server object.
int main(int argc, char** argv) {
  CarryMessages({kFtpMessages});
  CarryTlsMessages();
  const auto createServer = []() -> VUnknownPointer<VServerUnix> {
    return MakeObject<FtpSslServerUnix>();
  };
  return DaemonMain(argc, argv, {L"tervox-ftpsd", L"TervoxFTPS", createServer});
}
