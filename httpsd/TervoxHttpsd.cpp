// The HTTPS and WebDAV daemon.

#include "httpsd/HttpsServerUnix.h"
#include "httpsd/HttpsdMessages.h"
#include "httpsd/forms/FormMessages.h"
#include "httpsd/logins/WebLoginMessages.h"
#include "httpsd/message/HttpMessages.h"
#include "server/daemon/DaemonMain.h"
#include "server/tls/ServerTls.h"

int main(int argc, char** argv) {
  CarryTlsMessages();
  CarryMessages({kHttpMessages, kFormMessages, kWebLoginMessages, kHttpsdMessages});
  const auto createServer = []() -> VUnknownPointer<VServerUnix> {
    return MakeObject<HttpsServerUnix>();
  };
  return DaemonMain(argc, argv, {L"tervox-httpsd", L"TervoxHTTPS", createServer});
}
