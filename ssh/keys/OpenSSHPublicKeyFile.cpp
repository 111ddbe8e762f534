#include "ssh/keys/OpenSSHPublicKeyFile.h"

#include <algorithm>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/text/Base64Codec.h"
#include "Library/VUtils/text/Encoding.h"
#include "ssh/keys/Armour.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

namespace {

struct KeyLine {
  std::string_view options, type, blob, comment;
};

std::string_view TakeWord(std::string_view& text) {
  const std::string_view word = text.substr(0, text.find_first_of(" \t"));
  text = Trim(text.substr(word.size()));
  return word;
}

// Options end at the first blank outside quotes.
std::string_view TakeOptions(std::string_view& text) {
  bool isQuoted = false;
  size_t length = 0;
  for (; length < text.size() && (isQuoted || (text[length] != ' ' && text[length] != '\t'));
       ++length) {
    if (text[length] == '\\' && text.substr(length + 1).starts_with('"')) {
      ++length;
    } else if (text[length] == '"') {
      isQuoted = !isQuoted;
    }
  }
  const std::string_view options = text.substr(0, length);
  text = Trim(text.substr(length));
  return options;
}

bool TakeKey(std::string_view text, KeyLine& line) {
  line.type = TakeWord(text);
  line.blob = TakeWord(text);
  line.comment = text;
  // A blob begins with the length of a short name, and names look like this.
  return line.blob.starts_with("AAAA") &&
         line.type.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-.@") == line.type.npos;
}

bool SplitLine(std::string_view text, KeyLine& line) {
  line.options = {};
  if (TakeKey(text, line)) return true;
  line.options = TakeOptions(text);
  return TakeKey(text, line);
}

// The options of authorized_keys that are understood, and the attributes that they become. Any
// other may limit what the key can be used for, so a key that has one is refused.
constexpr struct {
  std::string_view name;
  const wchar_t* attribute;
} kOptions[] = {
    {"command", L"X-Command"},
    // Its variables are never set, but it restricts nothing: the key is admitted all the same.
    {"environment", L"environment"},
    // These permit what every key may do unless an option forbids it.
    {"agent-forwarding", L"agent-forwarding"},
    {"port-forwarding", L"port-forwarding"},
    {"pty", L"pty"},
    {"user-rc", L"user-rc"},
    {"x11-forwarding", L"X11-forwarding"},
};

bool EqualsNoCase(std::string_view a, std::string_view b) {
  return VString(a).CompareNoCase(b) == 0;
}

// The next option: its name, and its value with \" resolved. False when it is malformed.
bool TakeOption(std::string_view& options, std::string_view& name, std::string& value) {
  name = options.substr(0, options.find_first_of("=,"));
  options.remove_prefix(name.size());
  value.clear();
  if (options.starts_with('=')) {
    if (!options.starts_with("=\"")) return false;
    options.remove_prefix(2);
    while (!options.starts_with('"')) {
      if (options.starts_with("\\\"")) options.remove_prefix(1);
      if (options.empty()) return false;
      value += options[0];
      options.remove_prefix(1);
    }
    options.remove_prefix(1);
  }
  if (options.empty()) return true;
  const bool isSeparated = options.starts_with(',');
  options.remove_prefix(1);
  return isSeparated;
}

// Turns the options into attributes of the key. False, with the option's name, for one that can't
// be honoured.
bool ApplyOptions(std::string_view options, KeyBase& key, std::string_view& name) {
  std::string value;
  while (!options.empty()) {
    if (!TakeOption(options, name, value)) return false;
    const auto known = std::ranges::find_if(
        kOptions, [&](const auto& option) { return EqualsNoCase(option.name, name); });
    if (known == std::end(kOptions)) return false;
    // With two commands, nobody can tell which of them the key is meant for.
    VUnicodeString earlier;
    if (known->name == "command" && key.GetAttribute(known->attribute, earlier)) return false;
    key.SetAttribute(known->attribute, DecodeText(value).c_str());
  }
  return true;
}

}  // namespace

bool OpenSSHPublicKeyFile::Recognises(std::string_view contents) {
  bool isEmpty = true;
  for (std::string_view text; NextLine(contents, text);) {
    text = Trim(text);
    if (text.empty() || text.starts_with('#')) continue;
    KeyLine line;
    if (SplitLine(text, line)) return true;
    isEmpty = false;
  }
  return isEmpty;
}

bool OpenSSHPublicKeyFile::Parse(const VString& contents) {
  contents_ = contents;
  lines_.clear();
  refused_.clear();
  std::string_view rest = contents_, text;
  for (size_t number = 1; NextLine(rest, text); ++number) {
    text = Trim(text);
    if (!text.empty() && !text.starts_with('#')) lines_.push_back({number, text});
  }
  return true;
}

std::unique_ptr<PublicKey> OpenSSHPublicKeyFile::ReadKey(size_t index) {
  KeyLine line;
  SecureBytes blob;
  if (!SplitLine(lines_[index].text, line) || !DecodeBase64(line.blob, blob)) {
    Fail(KeyError(msg::FileFormatIncorrect));
    return nullptr;
  }
  VReportMessageParams error;
  auto key = ReadPublicKey(AsBytes(blob), error);
  if (!key) {
    Fail(error);
    return nullptr;
  }
  if (line.type != key->GetAlgorithmName()) {
    Fail(KeyError(msg::FileFormatIncorrect));
    return nullptr;
  }
  std::string_view option;
  if (!ApplyOptions(line.options, *key, option)) {
    refused_.try_emplace(line.blob, Refusal{index, option});
  }
  const auto refused = refused_.find(line.blob);
  if (refused != refused_.end() && refused->second.index <= index) {
    VReportMessageParams warning = KeyError(msg::AuthorizedKeyPassedOver);
    warning.AddInsert(std::to_string(lines_[refused->second.index].number));
    warning.AddInsert(GetName());
    warning.AddInsert(DecodeText(refused->second.option));
    ReportMessage(topic::kWarning, warning);
    Fail(warning);
    return nullptr;
  }
  if (!line.comment.empty()) key->SetAttribute(L"Comment", DecodeText(line.comment).c_str());
  return key;
}

std::unique_ptr<PrivateKey> OpenSSHPublicKeyFile::GetPrivateKey(const wchar_t*) {
  Fail(KeyError(msg::FileFormatIncorrect));
  return nullptr;
}

bool OpenSSHPublicKeyFile::SavePublicKey(const PublicKey& key) {
  SSHPacket blob;
  key.GetBlob(blob);
  VString text = key.GetAlgorithmName() + " " +
                 Base64Codec::EncodeToString(blob.GetView().data(), blob.GetLength());
  VUnicodeString comment;
  if (JoinAttributes(key).Get(L"Comment", comment) && !comment.IsEmpty()) {
    text += " " + VUnicodeToUTF8(comment);
  }
  text += '\n';
  return Save(text, KeyFileSecrecy::Public);
}

}  // namespace SSH2
