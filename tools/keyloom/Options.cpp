/*
 * Turns the command line into a filled Options in three passes: read the arguments through a
 * table, refuse options that don't suit the operation, then settle key type, size, algorithm and
 * file. The order matters: the second pass takes a size or type that is set as one that the user
 * gave, and the third fills in defaults for both. Each pass tells the user what is wrong before it
 * reports failure.
 */
#include "tools/keyloom/Options.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <climits>

#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/system/Prompt.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"
#include "ssh/transport/LibrarySettings.h"
#include "tools/keyloom/Complain.h"
#include "tools/keyloom/KeyloomMessages.h"

namespace {

using enum Operation;

// What isn't a number gives a size that no kind of key has.
int ReadBits(const char* text) {
  char* end;
  const long bits = strtol(text, &end, 10);
  // Clamping keeps a huge number from wrapping to a valid size: 4294969344 would become 2048 in 32
  // bits, but is cut to INT_MAX, which the rules for RSA and ECDSA refuse.
  return *end ? -1 : static_cast<int>(std::clamp<long>(bits, INT_MIN, INT_MAX));
}

// Optional takes the next word unless that begins with «-». Required takes any next word, even an
// empty one or one that looks like an option; NotEmpty refuses the empty one.
enum class Value { None, Optional, Required, NotEmpty };

struct Option {
  std::string_view name;
  std::optional<Operation> operation;
  Value value = Value::None;
  // Called only when a value is taken, so it may stay null where `value` is None.
  void (*take)(Options& options, char* value) = nullptr;
};

template <VUnicodeString Options::*kField>
void TakeText(Options& options, char* value) {
  options.*kField = VFileNameFromNative(value);
}

template <std::optional<VUnicodeString> Options::*kField>
void TakeSecret(Options& options, char* value) {
  // Gets the argument's own buffer, not a copy, so that the secret can be overwritten in place.
  options.*kField = TakeSecretArgument(value);
}

// Names match exactly, so -O and -o are different options. Where several set an operation, the
// last one wins: «-p -l» lists fingerprints.
constexpr Option kOptions[] = {
    {"-b", {}, Value::Required, [](Options& o, char* value) { o.bits = ReadBits(value); }},
    {"-f", {}, Value::NotEmpty, TakeText<&Options::keyFile>},
    {"-t", {}, Value::Required, TakeText<&Options::type>},
    {"-c", {}, Value::Required, TakeText<&Options::comment>},
    {"-N", {}, Value::Required, TakeSecret<&Options::newPassphrase>},
    {"-P", {}, Value::Required, TakeSecret<&Options::oldPassphrase>},
    {"-y", Export, Value::Optional, TakeText<&Options::outputFile>},
    {"-x", Convert, Value::Required, TakeText<&Options::outputFile>},
    {"-p", ChangePassphrase},
    {"--test", Test},
    {"-test", Test},
    {"-l", Fingerprints},
    {"-O", GenerateLegacyOpenSsh},
    {"-o", GenerateOpenSsh},
};

int RefuseWithUsage(int status) {
  Complain(msg::KeyloomUsage, FormatVersionText(kProductVersion), SSH2::GetLibraryVersionText());
  return status;
}

int ReadArguments(int argc, char** argv, Options& options) {
  for (int i = 1; i < argc; ++i) {
    if (argv[i][0] != '-') {  // it isn't shown: it may be a passphrase
      Complain(msg::KeyFileNeedsOption);
      return kExitFailure;
    }
    const auto option = std::ranges::find(kOptions, std::string_view(argv[i]), &Option::name);
    if (option == std::end(kOptions)) return RefuseWithUsage(kExitFailure);
    if (option->operation) options.operation = *option->operation;
    if (option->value == Value::None) continue;
    char* const next = i + 1 < argc ? argv[i + 1] : nullptr;
    // In «-y -f key» the -f isn't taken as the output file; the next round reads it as an option.
    // The output file stays empty, and ExportPublicKey derives a name.
    if (option->value == Value::Optional && (!next || next[0] == '-')) continue;
    if (!next || (option->value == Value::NotEmpty && !*next)) {
      return RefuseWithUsage(kExitValueMissing);
    }
    option->take(options, next);
    // Steps over the value, so that it isn't read as an option: «-c -p» sets the comment «-p» and
    // no operation.
    ++i;
  }
  return 0;
}

bool MakesKey(Operation operation) {
  return operation == Generate || operation == GenerateLegacyOpenSsh ||
         operation == GenerateOpenSsh;
}

// Null when all options suit the operation.
const char* FindOffendingOption(const Options& options) {
  const Operation operation = options.operation;
  const bool generates = MakesKey(operation);
  // These open an existing private key, so an old passphrase makes sense. Of them, just
  // ChangePassphrase takes a new one, as Convert keeps the old.
  const bool unlocks = operation == ChangePassphrase || operation == Convert || operation == Test;
  if (options.oldPassphrase && !unlocks) return "-P";
  if (options.newPassphrase && !generates && operation != ChangePassphrase) return "-N";
  if (options.bits != 0 && !generates) return "-b";
  if (!options.type.IsEmpty() && !generates) return "-t";
  return nullptr;
}

// ---- Kinds of keys. Each rule settles the size, or refuses it. ----

bool SettleRsaBits(int& bits) {
  if (bits == 0) bits = 3072;
  // 3072 is 12 times 256 and passes; 2000 lies in the range but is no multiple of 256, and is
  // refused.
  return (bits >= 1024 && bits <= 16384 && bits % 256 == 0) || Complain(msg::RsaBitsInvalid);
}

bool SettleEcdsaBits(int& bits) {
  if (bits == 0) bits = 256;
  return bits == 256 || bits == 384 || bits == 521 || Complain(msg::EcdsaBitsInvalid);
}

// `kWarning` is 0 where the name of the type has said the size.
template <int kBits, uint32_t kWarning = 0>
bool ForceBits(int& bits) {
  // A different size is replaced, not refused: «-t dsa -b 2048» warns and goes on with 1024. Zero
  // means that no size was given, and needs no warning.
  if (kWarning != 0 && bits != 0 && bits != kBits) Complain(kWarning);
  bits = kBits;
  return true;
}

struct KeyType {
  const wchar_t* name;
  const wchar_t* word;    // in the default name of the file
  const char* algorithm;  // %1 is the size
  bool (*settleBits)(int& bits);
};

constexpr const char* kEcdsa = "ecdsa-sha2-nistp%1!d!";
// Several names lead to one algorithm: rsa-sha2-256 and rsa-sha2-512 name ways to sign with the
// same kind of key as ssh-rsa.
constexpr KeyType kKeyTypes[] = {
    {L"rsa", L"rsa", "ssh-rsa", SettleRsaBits},
    {L"ssh-rsa", L"rsa", "ssh-rsa", SettleRsaBits},
    {L"rsa-sha2-256", L"rsa", "ssh-rsa", SettleRsaBits},
    {L"rsa-sha2-512", L"rsa", "ssh-rsa", SettleRsaBits},
    {L"dsa", L"dsa", "ssh-dss", ForceBits<1024, msg::DsaBitsRestricted>},
    {L"ssh-dss", L"dsa", "ssh-dss", ForceBits<1024, msg::DsaBitsRestricted>},
    {L"ecdsa", L"ecdsa", kEcdsa, SettleEcdsaBits},
    {L"ecdsa-sha2-nistp256", L"ecdsa", kEcdsa, ForceBits<256>},
    {L"ecdsa-sha2-nistp384", L"ecdsa", kEcdsa, ForceBits<384>},
    {L"ecdsa-sha2-nistp521", L"ecdsa", kEcdsa, ForceBits<521>},
    {L"ed25519", L"ed25519", "ssh-ed25519", ForceBits<256, msg::Ed25519BitsRestricted>},
    {L"ssh-ed25519", L"ed25519", "ssh-ed25519", ForceBits<256, msg::Ed25519BitsRestricted>},
};

VUnicodeString GetDefaultFolder() {
  // The home comes from the account database, not from $HOME. Both results end in a slash, as the
  // file name is appended directly.
  const passwd* user = getpwuid(getuid());
  return user ? VFileNameFromNative(user->pw_dir) + L"/.tervox/publickey/" : L"./";
}

bool Complete(Options& options) {
  if (options.type.IsEmpty()) options.type = L"rsa";
  const auto type = std::ranges::find_if(
      kKeyTypes, [&](const KeyType& known) { return options.type.CompareNoCase(known.name) == 0; });
  if (type == std::end(kKeyTypes)) return Complain(msg::KeyTypeUnsupported, options.type);
  if (!type->settleBits(options.bits)) return false;
  options.algorithm.FormatMessage(type->algorithm, options.bits);
  if (!options.keyFile.IsEmpty()) return true;
  // With no type or size given this ends in «id_rsa_3072». Operations that read a key get the same
  // default name, and for them the file must exist already.
  options.keyFile.FormatMessage(L"%1id_%2_%3!d!", GetDefaultFolder(), type->word, options.bits);
  return MakesKey(options.operation) || VFileStatus(options.keyFile.c_str()).Exists() ||
         Complain(msg::DefaultKeyMissing, options.keyFile);
}

}  // namespace

int ParseCommandLine(int argc, char** argv, Options& options) {
  if (const int status = ReadArguments(argc, argv, options)) return status;
  if (const char* option = FindOffendingOption(options)) {
    Complain(msg::OptionNotForOperation, option);
    return kExitFailure;
  }
  return Complete(options) ? 0 : kExitFailure;
}
