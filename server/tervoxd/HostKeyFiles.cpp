/*
 * Loads the host keys that the configuration names, checks that the server can work with them, and
 * makes a missing one. LoadAndTestHostKeyFiles decides whether a key is still to be made, has
 * LoadHostKeyFiles read the files, and returns 0 or the number of a message. GenerateHostKeyFile
 * writes a key pair for the first path, after which the files are loaded again. Each load empties
 * the shared list of keys first and notes a fingerprint per usable file in the configuration.
 */
#include "server/tervoxd/HostKeyFiles.h"

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Tokenize.h"
#include "server/tervoxd/TervoxdMessages.h"
#include "ssh/keys/Fingerprints.h"
#include "ssh/keys/KeyFileFormats.h"
#include "ssh/transport/HostKeys.h"

using SSH2::FingerprintType;

// Logs the key's fingerprints, or a warning if they differ from `last`. A new configuration has no
// last fingerprint, so only a failed reload can warn: it applies the old configuration again.
static void TellFingerprints(const VUnicodeString& path, VUnicodeString& last) {
  const VUnicodeString md5(SSH2::GetKeyFileFingerprint(path.c_str(), FingerprintType::MD5));
  const VUnicodeString sha1(SSH2::GetKeyFileFingerprint(path.c_str(), FingerprintType::SHA1));
  // `last` may be in either form, so only a difference from both is a change. It is kept as SHA-1
  // afterwards.
  if (!last.IsEmpty() && last != md5 && last != sha1) {
    Report(topic::kWarning, msg::HostKeyChanged, path, sha1, last);
  } else {
    Report(topic::kInformation, msg::HostKeyFingerprint, L"MD5", path, md5);
    Report(topic::kInformation, msg::HostKeyFingerprint, L"SHA-1", path, sha1);
  }
  last = sha1;
}

static void ReportHostKeys(const KovelConfig& config, const VStringArray& unusableFiles) {
  for (const VUnicodeString& path : unusableFiles) {
    Report(topic::kWarning, msg::HostKeyNotUsable, path);
  }
  if (SSH2::GetHostKeys().empty()) {
    // With no paths configured both warnings appear, the cause before the result.
    if (config.HostKeyFilenames->IsEmpty()) Report(topic::kWarning, msg::NoHostKeyFiles);
    Report(topic::kWarning, msg::NoHostKeys);
  } else if (!config.HostKeyAlgorithms->IsEmpty()) {
    Report(topic::kInformation, msg::HostKeyAlgorithmsAllowed, config.HostKeyAlgorithms.GetValue());
  }
}

void LoadHostKeyFiles(KovelConfig& config, bool mayLackKey) {
  const VStringArray& paths = config.HostKeyFilenames;
  // Refers into `config`, where TellFingerprints thus leaves its results. The padding gives every
  // path an entry, so that the index below is valid.
  VStringArray& fingerprints = config.HostKeyFingerprints;
  while (fingerprints.GetCount() < paths.GetCount()) fingerprints.Add(L"");

  SSH2::ClearHostKeys();
  VStringArray unusableFiles;
  for (size_t i = 0; i < paths.GetCount(); ++i) {
    const VUnicodeString& path = paths[i];
    if (!SSH2::IsHostKeyFileUsable(path.c_str(), config.AllowSHA1AlgorithmsForRSAKeys)) {
      // Only collected here, because the warnings are withheld when a key is about to be made.
      unusableFiles.Add(path);
    } else {
      // The first file for an algorithm wins. A later one isn't loaded, but its fingerprints are
      // still told.
      const bool isAlgorithmTaken = SSH2::IsHostKeyLoaded(path.c_str());
      if (isAlgorithmTaken) {
        Report(topic::kWarning, msg::HostKeyNotNeeded, path);
      } else {
        SSH2::LoadHostKey(path.c_str());
      }
      TellFingerprints(path, fingerprints[i]);
    }
    // Applies to unusable files, too. The error is only reported; a key that was loaded stays in
    // use.
    const VFileStatus file(path.c_str());
    if (file.Exists() && !IsRootOnly(file.GetStat())) {
      Report(topic::kError, msg::HostKeyUnsafe, path);
    }
  }

  // If the key is missing, PrepareDaemon generates it and calls this function again, which then
  // reports.
  const bool isKeyToBeMade = mayLackKey && SSH2::GetHostKeys().empty();
  if (!isKeyToBeMade) ReportHostKeys(config, unusableFiles);
}

// Whether one of the server's keys can be used with "Host Key Algorithms".
static bool ServesHostKeyAlgorithms(const KovelConfig& config) {
  VArray<VString> algorithms;
  VSplitString(VString(config.HostKeyAlgorithms).c_str(), algorithms, ',');
  // An empty setting restricts nothing. Otherwise one match is enough: an RSA key alone serves
  // "rsa-sha2-256,ssh-ed25519".
  return algorithms.IsEmpty() || std::ranges::any_of(algorithms, [](const VString& algorithm) {
           return SSH2::FindHostKey(algorithm.c_str()) != nullptr;
         });
}

uint32_t LoadAndTestHostKeyFiles(KovelConfig& config, bool isForReload) {
  const VStringArray& paths = config.HostKeyFilenames;
  // A key is made only at the start, and only for the first path. Since links aren't followed, a
  // dangling one counts as existing and prevents it.
  const bool isToBeMade = !isForReload && config.AutoGenerateHostKey && !paths.IsEmpty() &&
                          !VFileStatus(paths[0].c_str(), /*noFollow=*/true).Exists();
  LoadHostKeyFiles(config, isToBeMade);
  if (SSH2::GetHostKeys().empty()) {
    if (!isToBeMade) {
      // A key exchange with GSSAPI can prove the server's identity without a host key, so an empty
      // list of keys is acceptable then.
      const bool canKerberosStandIn = config.KeyExchangeMethods->Find(L"gss-") != -1;
      return canKerberosStandIn ? 0 : msg::NoHostKeys;
    }
    const VUnicodeString folder = VGetDirectoryPart(paths[0]);
    // The folder isn't created here, so its absence is reported now, before a key is generated for
    // nothing.
    if (!VFileStatus(folder.c_str()).IsDirectory()) {
      Report(topic::kError, msg::HostKeyNotGenerated,
             VReportMessageParams(ENOENT).GetSingleLineTextTrimmed());
      return msg::HostKeyNotUsable;
    }
    Report(topic::kInformation, msg::HostKeyToBeMade, paths[0]);
    // No key is loaded yet, so the test below would fail for "rsa-sha2-512" although the new key
    // will serve it. "ssh-ed25519" alone goes on to that test and fails.
    if (config.HostKeyAlgorithms->Find(L"rsa") != -1) return 0;  // the daemon makes an RSA key
  }
  if (ServesHostKeyAlgorithms(config)) return 0;
  Report(topic::kError, msg::HostKeyAlgorithmsUnserved, config.HostKeyAlgorithms.GetValue());
  return msg::HostKeyAlgorithmsUnserved;
}

// Writes the private key, and the public one to the same path with «.pub» behind it. False with the
// cause in `error`.
static bool WriteKeyFiles(const VUnicodeString& path, const SSH2::PrivateKey& key,
                          VReportMessageParams& error) {
  const auto privateFile =
      SSH2::CreateKeyFileByFormat(SSH2::KeyFileFormat::MarvossPrivate, path.c_str());
  const auto publicFile =
      SSH2::CreateKeyFileByFormat(SSH2::KeyFileFormat::StandardPublic, (path + L".pub").c_str());
  const bool isPrivateSaved = privateFile->SavePrivateKey(key, nullptr, "none");
  if (isPrivateSaved && publicFile->SavePublicKey(key.GetPublicKey())) return true;
  // The public file is tried only after the private one was saved, so this tells which of the two
  // failed.
  error = (isPrivateSaved ? publicFile : privateFile)->GetLastError();
  return false;
}

uint32_t GenerateHostKeyFile(const KovelConfig& config) {
  // Needs at least one configured path. Whatever exists there, even a dangling link, is left
  // untouched and ends in an error.
  const VUnicodeString& path = config.HostKeyFilenames.GetValue()[0];
  if (path.IsEmpty() || VFileStatus(path.c_str(), /*noFollow=*/true).Exists()) {
    Report(topic::kError, msg::HostKeyNotUsable, path);
    return msg::HostKeyNotUsable;
  }

  Report(topic::kWarning, msg::GeneratingHostKey, path);
  const auto key = SSH2::CreatePrivateKey(KovelConfig::kHostKeyAlgorithm);
  VReportMessageParams error;
  const bool isGenerated = key->Generate(KovelConfig::kHostKeyBits);
  if (!isGenerated) error = key->GetLastError();
  // The files are written only if the key was generated; `error` comes from whichever step failed.
  if (!isGenerated || !WriteKeyFiles(path, *key, error)) {
    Report(topic::kError, msg::HostKeyNotGenerated, error.GetSingleLineTextTrimmed());
    return msg::HostKeyNotUsable;
  }
  Report(topic::kInformation, msg::HostKeyGenerated);
  return 0;
}
