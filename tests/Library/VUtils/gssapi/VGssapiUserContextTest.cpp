// What needs no KDC. Exchanges are tried in end_to_end/KerberosTest.py.

#include <gtest/gtest.h>

#include "Library/VUtils/gssapi/GssapiMessages.h"
#include "Library/VUtils/gssapi/VGssapiUserContext.h"

TEST(VGssapiUserContextTest, KnowsTheProvidersMechanisms) {
  EXPECT_TRUE(IsMechanismSupported("1.2.840.113554.1.2.2"));
  // The identifier above, that of Kerberos 5, without its last number: a mere prefix must not
  // match.
  EXPECT_FALSE(IsMechanismSupported("1.2.840.113554.1.2"));
}

TEST(VGssapiUserContextTest, AFailureHasTheProvidersTextAndCompletesNothing) {
  VGssapiUserContext context;
  const uint8_t garbage[] = {0x60, 0x7F, 0x06};
  VGssapiUserContext::Token answer;
  EXPECT_FALSE(context.AcceptContext(garbage, answer));
  EXPECT_EQ(context.GetLastError().GetMessageId(), msg::GssapiProviderFailed);
  // The first insert carries the provider's own text, searched for a part of it.
  EXPECT_NE(context.GetLastError().GetInserts()[0].find(L"Invalid token"), VUnicodeString::npos);
  EXPECT_FALSE(context.IsComplete());
  // No exchange was completed, so the check must fail; the same bytes serve as both arguments.
  EXPECT_FALSE(context.VerifyMic(garbage, garbage));
  EXPECT_TRUE(context.GetPeerName().IsEmpty());
}
