#include "keyassist/CommandLine.h"

#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstring>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/system/ProcessEnvironment.h"
#include "Library/VUtils/system/Prompt.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/NumberText.h"
#include "Library/VUtils/text/Tokenize.h"
#include "keyassist/KeyassistMessages.h"
#include "ssh/algorithms/AlgorithmLists.h"
#include "ssh/client/KeyStoreName.h"
#include "ssh/transport/KexNegotiation.h"
#include "ssh/transport/LibrarySettings.h"

namespace {

using Names = VArray<VString>;

// One option being read.
struct Reading {
  CommandLine& line;
  char* value;
  VReportMessageParams& error;

  VUnicodeString GetText() const { return VFileNameFromNative(value); }
  void Refuse(uint32_t id, const VString& what, const VString& allowed = {}) const {
    error = VReportMessageParams(id).With(what).With(allowed);
  }
};

Names SplitNames(const VString& list) {
  Names pieces, names;
  VSplitString(list.c_str(), pieces, ',');
  for (VString& piece : pieces) {
    piece.Trim();
    if (!piece.IsEmpty()) names.Add(piece);
  }
  return names;
}

template <class Condition>
VString Without(const VString& list, Condition isUnwanted) {
  Names kept;
  for (const VString& name : SplitNames(list)) {
    if (!isUnwanted(name)) kept.Add(name);
  }
  return VJoinStrings(kept, ",");
}

// ---- Algorithms. ----

const SSH::AlgorithmTables& Tables() {
  return SSH2::GetAlgorithmTables();
}

const SSH::AlgorithmTable& Ciphers(CommandLine::Protocol protocol) {
  return (protocol == CommandLine::Protocol::SSH1 ? SSH1::GetAlgorithmTables() : Tables()).cipher;
}

void TakeAlgorithms(const Reading& option, VString& list, const SSH::AlgorithmTable& table,
                    uint32_t refusal) {
  if (SSH::ValidateAlgorithmList(option.value, list, table)) return;
  option.Refuse(refusal, option.value, SSH::JoinEnabledNames(table));
}

void TakeExactNames(const Reading& option, VString& list, const VString& valid, uint32_t refusal) {
  const Names names = SplitNames(option.value);
  for (const VString& name : names) {
    if (!SSH2::HasAlgorithm(valid, name)) return option.Refuse(refusal, name, valid);
  }
  list = VJoinStrings(names, ",");
}

void TakeCiphers(const Reading& option) {
  TakeAlgorithms(option, option.line.ciphers, Ciphers(option.line.protocol),
                 msg::CipherArgumentInvalid);
}

void TakeMacs(const Reading& option) {
  TakeAlgorithms(option, option.line.macs, Tables().mac, msg::MacArgumentInvalid);
}

void TakeKexMethods(const Reading& option) {
  option.line.isKexGiven = true;
  TakeAlgorithms(option, option.line.kexMethods, Tables().kex, msg::KexArgumentInvalid);
}

void TakeHostKeyAlgorithms(const Reading& option) {
  option.line.ordersHostKeysByKnownKeys = false;
  TakeExactNames(option, option.line.hostKeyAlgorithms,
                 SSH::JoinEnabledNames(Tables().clientHostKey), msg::HostKeyArgumentInvalid);
}

void TakeCompressionLevel(const Reading& option) {
  const long level = strtol(option.value, nullptr, 10);
  if (level < 0 || level > 9) return option.Refuse(msg::CompressionArgumentInvalid, option.value);
  option.line.compressionLevel = static_cast<int>(level);
}

// ---- The log-in. ----

void TakeAuthMethods(const Reading& option) {
  const VString deprecated = "gssapi-deprecated";
  CommandLine& line = option.line;
  TakeExactNames(option, line.authMethods,
                 SSH::JoinEnabledNames(Tables().authMethod) + "," + deprecated,
                 msg::AuthArgumentInvalid);
  line.allowsGssapiWithoutMic = SSH2::HasAlgorithm(line.authMethods, deprecated);
  line.authMethods.Replace(deprecated.c_str(), "gssapi");  // one method does both

  // Without a GSSAPI log-in, there is no GSSAPI key exchange either.
  const auto isGssapi = [](std::string_view name) { return name.starts_with("gss"); };
  if (line.isKexGiven || std::ranges::any_of(SplitNames(line.authMethods), isGssapi)) return;
  const VString others = Without(line.kexMethods, isGssapi);
  if (!others.IsEmpty()) line.kexMethods = others;
}

void MoveAuthMethodToFront(CommandLine& line, const VString& method) {
  const VString others = Without(line.authMethods, [&](auto& name) { return name == method; });
  line.authMethods = others.IsEmpty() ? method : method + "," + others;
}

void TakeSecret(const Reading& option, VUnicodeString& secret, const char* method) {
  secret = TakeSecretArgument(option.value);
  MoveAuthMethodToFront(option.line, method);
}

void TakeIdentityFile(const Reading& option) {
  constexpr mode_t kOpenToOthers = S_IRGRP | S_IWGRP | S_IROTH | S_IWOTH;
  option.line.identityFile = option.GetText();
  const VUnicodeString file = SSH2::KeyStoreName(option.line.identityFile).store;
  const bool isPublic = std::wstring_view(file).ends_with(L".pub");
  if (!isPublic && VFileStatus(file.c_str()).GetStat().st_mode & kOpenToOthers) {
    Report(topic::kError, msg::IdentityFileTooOpen, option.line.identityFile);
  }
  MoveAuthMethodToFront(option.line, "publickey");
}

// ---- The way there. ----

void TakePort(const Reading& option) {
  if (!VParseUInt16(option.value, &option.line.port)) {
    option.Refuse(msg::PortArgumentInvalid, option.value);
  }
}

// «[user@]server[:port]». A port that is no number becomes 0, to which nothing connects.
void TakeProxy(const Reading& option, const char* kind, uint16_t usualPort) {
  const char* at = strrchr(option.value, '@');
  const char* server = at ? at + 1 : option.value;
  ProxySettings& proxy = option.line.proxy;
  proxy.kind = kind;
  proxy.host = server;
  proxy.port = usualPort;
  if (const AddressPointer address = ParseInternetAddress(server)) {
    proxy.host = address->ToNarrowString(/*withPort=*/false);
    if (address->GetPort() != 0) proxy.port = address->GetPort();
  } else if (const char* colon = strchr(server, ':')) {
    proxy.host = VString(server, colon - server);
    if (!VParseUInt16(colon + 1, &proxy.port)) proxy.port = 0;
  }
}

// ---- All options. ----

enum Form { kFlag, kValue };

struct Option {
  const char* name;  // in any letter case; a name longer than a letter may follow two dashes
  Form form;
  void (*take)(const Reading& option);
};

constexpr Option kOptions[] = {
    {"a", kValue, [](auto& o) { o.line.filesToAdd.push_back(o.GetText()); }},
    {"d", kValue, [](auto& o) { o.line.filesToDelete.push_back(o.GetText()); }},
    {"f", kValue, [](auto& o) { o.line.fingerprintsToDelete.emplace_back(o.value); }},
    {"s", kFlag, [](auto& o) { o.line.wantsList = true; }},
    {"l", kValue, [](auto& o) { o.line.user = o.GetText(); }},
    {"p", kValue, TakePort},
    {"socks4", kValue, [](auto& o) { TakeProxy(o, "SOCKSv4", 1080); }},
    {"socks5", kValue, [](auto& o) { TakeProxy(o, "SOCKSv5", 1080); }},
    {"http-proxy", kValue, [](auto& o) { TakeProxy(o, "HTTP", 80); }},
    {"c", kValue, TakeCiphers},
    {"m", kValue, TakeMacs},
    {"kex", kValue, TakeKexMethods},
    {"hostkeyalgorithm", kValue, TakeHostKeyAlgorithms},
    {"z", kValue, TakeCompressionLevel},
    {"auth", kValue, TakeAuthMethods},
    {"i", kValue, TakeIdentityFile},
    {"pw", kValue, [](auto& o) { TakeSecret(o, o.line.password, "password"); }},
    {"passphrase", kValue, [](auto& o) { TakeSecret(o, o.line.passphrase, "publickey"); }},
    {"spn", kValue, [](auto& o) { o.line.servicePrincipalName = o.GetText(); }},
    {"force-password-change", kFlag, [](auto& o) { o.line.forcesPasswordChange = true; }},
    {"accepthostkeys", kFlag, [](auto& o) { o.line.acceptsNewHostKeys = true; }},
    {"noprompt", kFlag, [](auto& o) { o.line.mayPrompt = false; }},
    {"redirectprompts", kFlag, [](auto&) { SetConsoleUseStdio(true); }},
    {"v", kFlag, [](auto& o) { ++o.line.traceLevel; }},
    {"q", kFlag, [](auto& o) { --o.line.traceLevel; }},
    {"log", kValue, [](auto&) {}},  // accepted; keyassist keeps no log
};

bool IsOption(const char* argument, std::string_view name) {
  if (argument[0] != '-') return false;
  const bool hasTwoDashes = argument[1] == '-';
  if (hasTwoDashes ? name.size() == 1 : name == "log") return false;
  return strcasecmp(argument + (hasTwoDashes ? 2 : 1), name.data()) == 0;
}

VReportMessageParams MakeUsage() {
  return VReportMessageParams(msg::KeyassistUsage)
      .With(FormatVersionText(kProductVersion))
      .With(SSH2::GetLibraryVersionText())
      .With(VReportMessageParams(msg::KeyassistAuthUsage).GetText())
      .With("")  // %4 to %6 of the text stay empty
      .With("")
      .With("");
}

uint64_t GetEnvironmentNumber(const char* name) {
  uint64_t value = 0;
  VParseUInt64(getenv(name), &value, /*base=*/0);
  return value;
}

}  // namespace

CommandLine::CommandLine(Protocol version)
    : user(VGetCurrentUserName()),
      protocol(version),
      ciphers(SSH::JoinEnabledNames(Ciphers(version), SSH::kWithoutNone)),
      macs(SSH::JoinEnabledNames(Tables().mac, SSH::kWithoutNone)),
      kexMethods(SSH::JoinEnabledNames(Tables().kex, SSH::kWithoutNone)),
      hostKeyAlgorithms(SSH::JoinEnabledNames(Tables().clientHostKey, SSH::kWithoutNone)),
      writeBufferSize(GetEnvironmentNumber("TRANSPORT_WRITE_BUFFER_SIZE")),
      readBufferSize(GetEnvironmentNumber("TRANSPORT_READ_BUFFER_SIZE")),
      writeBufferCount(static_cast<uint16_t>(GetEnvironmentNumber("TRANSPORT_WRITE_BUFFER_COUNT"))),
      readBufferCount(static_cast<uint16_t>(GetEnvironmentNumber("TRANSPORT_READ_BUFFER_COUNT"))) {
  if (const char* level = getenv("MARVOSS_TRACE_LEVEL")) {
    traceLevel = static_cast<int>(strtol(level, nullptr, 10));
  }
}

bool CommandLine::Parse(int argc, char** argv, VReportMessageParams& error) {
  error.Reset(0);
  for (int index = 1; index < argc; ++index) {
    const char* argument = argv[index];
    if (IsOption(argument, "help")) {
      ReportMessage(topic::kError, MakeUsage());
      return false;
    }
    const Option* option = std::ranges::find_if(
        kOptions, [&](const Option& known) { return IsOption(argument, known.name); });
    if (argument[0] != '-' && host.IsEmpty()) {
      host = argument;
    } else if (option == std::end(kOptions)) {
      error = MakeUsage();
    } else if (option->form == kValue && ++index == argc) {
      error.Reset(IsOption(argument, "log") ? msg::LogOptionLacksFile : msg::OptionLacksValue);
      error.With(argument);
    } else {
      option->take({*this, argv[index], error});
    }
    if (error != 0) return false;
  }
  if (host.IsEmpty()) error = MakeUsage();
  const std::string_view name = host;
  if (const size_t at = name.rfind('@'); at != name.npos) {
    error = VReportMessageParams(msg::UserBeforeHost)
                .With(host)
                .With(VString(name.substr(0, at)))
                .With(VString(name.substr(at + 1)));
  }
  return error == 0;
}
