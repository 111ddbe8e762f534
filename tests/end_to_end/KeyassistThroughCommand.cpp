// keyassist with the proxy command in PROXY_COMMAND, which its command line has no option for.

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VConsoleDestination.h"
#include "keyassist/KeyassistMessages.h"
#include "keyassist/PublicKeyProcessor.h"
#include "keyassist/proxy/ProxyMessages.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/client/hostkeys/HostKeyMessages.h"
#include "ssh/library/SSHLibrary.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/transport/LibrarySettings.h"

static bool Run(int argc, char** argv) {
  CommandLine commandLine;
  VReportMessageParams error;
  if (!commandLine.Parse(argc, argv, error)) return false;
  commandLine.proxy.kind = "Proxy Command";
  commandLine.proxy.command = getenv("PROXY_COMMAND");
  KeyassistUnix application(commandLine);
  return MakeObject<PublicKeyProcessor>(application)->Run() == 0;
}

int main(int argc, char** argv) {
  CarryMessages(
      {kSshMessages, kSshClientMessages, kSshHostKeyMessages, kProxyMessages, kKeyassistMessages});
  const auto console = MakeObject<VConsoleDestination>();
  console->AddTopic(topic::kError, L"");
  GetReportRouter().AddDestination(console.Get());
  VReportMessageParams error;
  SSH2::InitializeSSHLibrary(/*fips=*/false, error);
  SSH2::SetClientIdentification("test", "1");
  const bool succeeded = Run(argc, argv);
  SSH2::TerminateSSHLibrary();
  GetReportRouter().RemoveAllDestinations();
  return succeeded ? 0 : 255;
}
