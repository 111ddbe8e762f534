/*
 * Sets up and tears down the library's global state, with a count of starts deciding when. The
 * first start registers key exchanges and key stores, loads what connections need and keeps its
 * outcome for later ones. The last termination empties the registries and tables again.
 */
#include "ssh/library/SSHLibrary.h"

#include "CommonCrypto/ConfigString.h"
#include "CommonCrypto/RandomSource.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "ssh/algorithms/AlgorithmTables.h"
#include "ssh/client/ClientPasswordCache.h"
#include "ssh/connection/ConnectionService.h"
#include "ssh/kex/GexModuli.h"
#include "ssh/kex/KexMethods.h"
#include "ssh/keys/KeyStore.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/pkcs11/Pkcs11Store.h"
#include "ssh/transport/HostKeys.h"
#include "ssh/transport/IKexMethod.h"
#include "ssh/transport/LibrarySettings.h"
#include "ssh/transport/Service.h"

namespace SSH2 {

static int startCount = 0;
static uint32_t startError = 0;

bool InitializeSSHLibrary(bool fips, VReportMessageParams& error) {
  // The count rises even when the start fails, so a failed start needs its TerminateSSHLibrary
  // too; only then can a new first start have another outcome.
  if (startCount++ == 0) {
    const VFileTime start = VGetMonotonicTime();
    startError = fips ? msg::FipsModeUnsupported : 0;
    if (!fips) {
      RegisterKexMethods();
      RegisterGssapiKexMethods();
      RegisterKeyStoreOpener(OpenPkcs11Store);
      SetConfigStringKeys(kConfigStringKeysPath);  // without this file, keys are random
      ClientPasswordCache::Open();
      GetRandomSource();  // seeds it
      SetInitDuration(VGetElapsedSince(start));
    }
  }
  error = VReportMessageParams(startError);
  return startError == 0;
}

void TerminateSSHLibrary() {
  // After two starts, the first call brings the count to 1 and returns; the second does the work.
  if (--startCount > 0) return;
  SetServerIdentification("", "", "");
  SetClientIdentification("", "");
  DropRandomSource();
  ClearConnectionRegistries();
  ClearGlobalServiceMap();
  ClearKeyStoreOpeners();
  ClearKexMethods();
  ResetAlgorithmTables();
  VReportMessageParams ignored;
  LoadGexModuliTable(nullptr, ignored);  // empties it
  ClientPasswordCache::Close();
  ClearHostKeys();
}

}  // namespace SSH2
