#include "httpsd/logins/Credentials.h"

#include "Library/VUtils/text/Base64Codec.h"
#include "httpsd/logins/WebLoginMessages.h"
#include "httpsd/message/HttpPacket.h"

static std::string_view TakeWord(std::string_view& text) {
  text = Str::Trim(text);
  const std::string_view word = text.substr(0, text.find_first_of(Str::kWhiteSpace));
  text.remove_prefix(word.size());
  return word;
}

// Returns false if only a part of the word could be decoded.
static bool Decode(std::string_view word, VString& bytes) {
  size_t length = Base64Codec::MaxDecodedLength(word.size());
  const bool isWhole =
      Base64Codec::Decode(word, reinterpret_cast<uint8_t*>(bytes.GetBuffer(length)), &length);
  bytes.SetLength(length);
  return isWhole;
}

// These functions return 0, or the message that says what is wrong.

static uint32_t ReadBasic(std::string_view word, Credentials& credentials) {
  if (word.empty()) return msg::AuthorizationHasNoCredentials;
  VString text("", StringMode::Secure);
  Decode(word, text);
  const auto [name, password] = Str::Cut(text.c_str(), ':');
  if (!password) return msg::AuthorizationHasNoPassword;
  credentials.userName = name;
  credentials.password.Append(*password);
  credentials.token.clear();
  credentials.scheme = AuthorizationScheme::Basic;
  return 0;
}

static uint32_t ReadProductScheme(std::string_view word, Credentials& credentials) {
  // If there is a cookie, too, the scheme stays Token, so that a refusal empties the cookie.
  if (credentials.token.empty()) credentials.scheme = AuthorizationScheme::ProductScheme;
  if (const auto token = Str::Cut(word, '=').after) credentials.token = *token;
  return credentials.token.empty() ? msg::AuthorizationHasNoCredentials : 0;
}

// Negotiate isn't supported, so the data is only checked.
static uint32_t ReadNegotiate(std::string_view word, Credentials& credentials) {
  credentials.scheme = AuthorizationScheme::Negotiate;
  VString data("", StringMode::Secure);
  return !word.empty() && Decode(word, data) ? 0 : msg::NegotiateDataMalformed;
}

static constexpr struct {
  const char* name;
  uint32_t (*read)(std::string_view word, Credentials& credentials);
} kSchemes[] = {
    {"Basic", ReadBasic},
    {"Marvoss-Software-Tervox", ReadProductScheme},
    {"Negotiate", ReadNegotiate},
};

static uint32_t ReadHeader(std::string_view value, Credentials& credentials) {
  const std::string_view name = TakeWord(value);
  if (name.empty()) return msg::AuthorizationHasNoScheme;
  for (const auto& scheme : kSchemes) {
    if (Str::EqualsNoCase(name, scheme.name)) return scheme.read(TakeWord(value), credentials);
  }
  return msg::AuthorizationSchemeUnsupported;
}

Credentials Credentials::Parse(const HttpHeaders& headers) {
  Credentials credentials;
  const std::string cookie = headers.GetTokenCookieName();
  credentials.token = headers.GetCookies()[cookie];
  if (!credentials.token.empty()) {
    credentials.scheme = AuthorizationScheme::Token;
    credentials.removal = BuildSetCookieValue(cookie, "", headers.IsSecure());
  }

  const std::string* const value = headers.Find("Authorization");
  if (value) credentials.error = ReadHeader(*value, credentials);
  if (credentials.error == 0) return credentials;
  credentials.errorText = MaskCredentials(*value);
  if (credentials.error == msg::AuthorizationSchemeUnsupported) {
    credentials.errorText.resize(Str::Cut(credentials.errorText, ' ').before.size());
  }
  return credentials;
}
