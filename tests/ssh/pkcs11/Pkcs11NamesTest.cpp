/*
 * Checks how store names beginning with pkcs11 are told from file names, and how a DER-encoded
 * X.500 name becomes text when a part of it can't be read.
 */
#include <gtest/gtest.h>

#include "ssh/keys/KeyBytes.h"
#include "ssh/pkcs11/Pkcs11StoreName.h"
#include "ssh/pkcs11/X500Name.h"

using namespace SSH2;
using namespace std::string_view_literals;

TEST(Pkcs11NamesTest, TellsNamesOfTokensFromThoseOfFiles) {
  const struct {
    const wchar_t *text, *fields;
  } cases[] = {
      {L"pkcs11::prov=/x.so::cert", L"/x.so|||"},
      {L"pkcs11key::prov=/a::prov=\"/x::y.so\"::SN=01 A2", L"/x::y.so|01 A2||raw"},
      {L"pkcs11::standard::rawkey::OpenSSHCert=/SN=/c.pub", L"||/SN=/c.pub|raw"},
      {L"pkcs11::", L"file"},
      {L"PKCS11::prov=/x.so", L"file"},
      {L"pkcs11::prov=/x.so::", L"file"},
      {L"pkcs11::prov=/x.so::foo", L"file"},
      {L"pkcs11key::prov=/x.so::cert", L"file"},
      {L"pkcs11::prov=/x.so::rawkey::cert", L"file"},
  };
  for (const auto& test : cases) {
    // Stays "file" when parsing yields nothing. Of two prov fields the later one wins, and quotes
    // keep a :: inside the path from ending it.
    VUnicodeString fields = L"file";
    if (const auto name = ParsePkcs11StoreName(test.text, {})) {
      fields.FormatMessage(L"%1|%2|%3|%4", name->providerPath, name->serialFilter,
                           name->certificateFile, name->options.rawKeys ? L"raw" : L"");
    }
    EXPECT_EQ(fields, test.fields) << test.text;
  }
}

TEST(Pkcs11NamesTest, ASubjectEndsBeforeAPartThatCannotBeRead) {
  // The sv suffix keeps the zero byte inside the BMPString. The outer length 0x19 is 12 bytes for
  // OU plus 13 for CN, so a cut at 20 bytes leaves the sequence short and nothing is parsed.
  constexpr auto kUnitThenBmpString =
      "\x30\x19\x31\x0a\x30\x08\x06\x03\x55\x04\x0b\x0c\x01u"
      "\x31\x0b\x30\x09\x06\x03\x55\x04\x03\x1e\x02\x00x"sv;
  const auto name = X500Name::Parse(AsBytes(kUnitThenBmpString));
  ASSERT_TRUE(name);
  EXPECT_EQ(name->text, L"OU=u, ");
  EXPECT_EQ(name->GetDisplayName(), L"u");
  EXPECT_FALSE(name->isWhole);
  EXPECT_FALSE(X500Name::Parse(AsBytes(kUnitThenBmpString.substr(0, 20))));
}
