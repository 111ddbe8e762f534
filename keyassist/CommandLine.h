#pragma once

#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "keyassist/proxy/ProxySettings.h"

// What keyassist's arguments and environment ask for. Lists are joined by ","; the defaults of the
// algorithms need the SSH library to be started.
struct CommandLine {
  enum class Protocol { SSH1, SSH2 };  // no option chooses it
  explicit CommandLine(Protocol version = Protocol::SSH2);

  // Options stand before or behind the host name. False with the error to report, or with
  // identifier 0 when --help was answered. Passwords and passphrases are wiped from the
  // arguments, which the process list shows.
  bool Parse(int argc, char** argv, VReportMessageParams& error);

  // ---- The server, and what to do there. ----
  VString host;
  uint16_t port = 22;
  VUnicodeString user;
  std::vector<VUnicodeString> filesToAdd, filesToDelete;
  std::vector<VString> fingerprintsToDelete;
  bool wantsList = false;

  // ---- The connection. ----
  Protocol protocol;
  ProxySettings proxy;
  VString ciphers, macs, kexMethods, hostKeyAlgorithms;
  bool isKexGiven = false;
  bool ordersHostKeysByKnownKeys = true;
  int compressionLevel = 0;
  int traceLevel = 0;
  uint64_t writeBufferSize = 0, readBufferSize = 0;  // 0: the transport's own
  uint16_t writeBufferCount = 0, readBufferCount = 0;

  // ---- The log-in. ----
  VString authMethods = "keyboard-interactive,publickey,password,gssapi";
  VUnicodeString password{L"", StringMode::Secure}, passphrase{L"", StringMode::Secure};
  VUnicodeString identityFile;
  VUnicodeString servicePrincipalName = L"host@$(HOST)";
  bool allowsGssapiWithoutMic = false;
  bool forcesPasswordChange = false;
  bool mayPrompt = true;
  bool acceptsNewHostKeys = false;
};
