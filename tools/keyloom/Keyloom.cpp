// Makes, converts and inspects key pairs: one operation a run.

#include <csignal>
#include <cstring>

#include "CommonCrypto/CryptoMessages.h"
#include "Library/VUtils/system/Prompt.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "ssh/algorithms/AlgorithmMessages.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/library/SSHLibrary.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/pkcs11/Pkcs11Messages.h"
#include "tools/keyloom/Complain.h"
#include "tools/keyloom/KeyloomMessages.h"
#include "tools/keyloom/Operations.h"

// A failure is only reported, and the run goes on without that handler.
static void HandleInterrupt(int number, const char* name) {
  if (signal(number, OnInterruptSignal) == SIG_ERR) {
    Complain(msg::KeyloomSignalNotRegistered, name, strerror(errno));
  }
}

int main(int argc, char** argv) {
  UseProgramLocale();
  // Comes before the handlers are set, as HandleInterrupt may already have to build a message from
  // its number.
  CarryMessages({kKeyloomMessages, kKeyFileMessages, kSshMessages, kAlgorithmMessages,
                 kPkcs11Messages, kCryptoMessages, kSystemMessages});
  HandleInterrupt(SIGINT, "SIGINT");
  HandleInterrupt(SIGQUIT, "SIGQUIT");
  HandleInterrupt(SIGTERM, "SIGTERM");

  Options options;
  // A status other than 0 ends the run here, before the SSH library is started; 0 means that there
  // is an operation to run.
  if (const int status = ParseCommandLine(argc, argv, options)) return status;
  VReportMessageParams error;
  if (!SSH2::InitializeSSHLibrary(/*fips=*/false, error)) {
    VWriteStderr(error.GetText());
    return kExitFailure;
  }
  // The result is kept, so that the library is shut down after a failed operation too.
  const bool succeeded = RunOperation(options);
  SSH2::TerminateSSHLibrary();
  return succeeded ? 0 : kExitFailure;
}
