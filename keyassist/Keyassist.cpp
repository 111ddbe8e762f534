// keyassist: adds, removes and lists a user's public keys on an SSH server.

#include "CommonCrypto/CryptoMessages.h"
#include "Library/VUtils/gssapi/GssapiMessages.h"
#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VConsoleDestination.h"
#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/system/Prompt.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "keyassist/KeyassistMessages.h"
#include "keyassist/PublicKeyProcessor.h"
#include "keyassist/proxy/ProxyMessages.h"
#include "keyassist/ssh1/transport/Ssh1Reports.h"
#include "ssh/agent/AgentMessages.h"
#include "ssh/algorithms/AlgorithmMessages.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/client/hostkeys/HostKeyMessages.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/library/SSHLibrary.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/pkcs11/Pkcs11Messages.h"
#include "ssh/transport/LibrarySettings.h"

// 0, or the identifier of a failure that has been reported.
static uint32_t Run(int argc, char** argv, bool hasLocale) {
  CommandLine commandLine;
  VReportMessageParams error;
  if (!commandLine.Parse(argc, argv, error)) {
    if (error != 0) ReportMessage(topic::kError, error);
    return error.GetMessageId();
  }
  if (!hasLocale && commandLine.traceLevel > 0) Report(topic::kError, msg::ToolLocaleNotSet);

  SSH2::SetClientIdentification("keyassist",
                                VWideToLocale(FormatVersionText(kProductVersion)).c_str());
  KeyassistUnix application(commandLine);
  return MakeObject<PublicKeyProcessor>(application)->Run();
}

int main(int argc, char** argv) {
  const bool hasLocale = UseProgramLocale();
  CarryMessages({kSystemMessages, kNetMessages, kCryptoMessages, kAlgorithmMessages, kSshMessages,
                 kSshAgentMessages, kSshClientMessages, kSshHostKeyMessages, kProxyMessages,
                 kKeyFileMessages, kPkcs11Messages, kGssapiMessages, kKeyassistMessages,
                 kSsh1Messages});
  const auto console = MakeObject<VConsoleDestination>();
  console->AddTopic(topic::kError, L"keyassist ");
  GetReportRouter().AddDestination(console.Get());

  VReportMessageParams error;
  const bool isStarted = SSH2::InitializeSSHLibrary(/*fips=*/false, error);
  if (!isStarted) ReportMessage(topic::kError, error);
  const bool succeeded = isStarted && Run(argc, argv, hasLocale) == 0;
  SSH2::TerminateSSHLibrary();
  GetReportRouter().RemoveAllDestinations();
  return succeeded ? 0 : 255;
}
