/*
 * Checks the user database in memory: which names, descriptions and passwords its entities take,
 * how names and identifiers lead to each other, and how users belong to groups. MakeUser and
 * MakeGroup supply entities with legal names, and their identifiers are then asked of the database
 * that took them in. A refused change must leave the entity or the database as it was, so many
 * tests look at the old value after a refusal. The reason is judged by the message's number or its
 * text.
 */
#include "config/accounts/UserDatabase.h"

#include <gtest/gtest.h>

#include "config/accounts/AccountLookup.h"
#include "config/accounts/AccountMessages.h"

namespace {

// Takes the errors of calls whose message no test looks at.
VReportMessageParams ignored;

UserDatabaseUser MakeUser(const wchar_t* name) {
  UserDatabaseUser user;
  EXPECT_TRUE(user.SetName(name, ignored));
  user.SetPasswordHash(L"hash");
  return user;
}

UserDatabaseGroup MakeGroup(const wchar_t* name) {
  UserDatabaseGroup group;
  EXPECT_TRUE(group.SetName(name, ignored));
  return group;
}

TEST(UserDatabaseEntity, RefusesWhatTheFileCannotKeep) {
  CarryMessages({kAccountMessages});
  // A name becomes one field of a line in the file, so a colon would end the field and a line feed
  // would begin another entry. The length 5 keeps the null character and the x behind it in the
  // string, which would otherwise end at "ann". 0xD800 is half of a surrogate pair and has no
  // encoding.
  const std::pair<VUnicodeString, uint32_t> names[] = {
      {L"Ann Lee", 0},
      {L"", msg::EntityNameEmpty},
      {L"   ", msg::EntityNameBlank},
      {L"ann:x", msg::EntityNameIllegal},
      {L"ann@home", msg::EntityNameIllegal},
      {L"\"ann\"", msg::EntityNameIllegal},
      {L"ann\nroot", msg::EntityNameIllegal},
      {L" ann", msg::EntityNameIllegal},
      {L"..", msg::EntityNameIllegal},
      {VUnicodeString(L"ann\0x", 5), msg::EntityNameIllegal},
      {L"ann" + VUnicodeString(wchar_t{0xD800}), msg::EntityNameIllegal},
  };
  for (const auto& [name, refusal] : names) {
    // The user starts with another legal name, so that a refusal can be seen to keep it.
    UserDatabaseUser user = MakeUser(L"before");
    VReportMessageParams error;
    EXPECT_EQ(user.SetName(name, error), refusal == 0) << name;
    EXPECT_EQ(error.GetMessageId(), refusal) << name;
    EXPECT_EQ(user.GetName(), refusal ? VUnicodeString(L"before") : name);
  }

  UserDatabaseGroup group;
  VReportMessageParams error;
  EXPECT_FALSE(group.SetName(L"a,b", error));
  EXPECT_STREQ(
      error.GetText(),
      L"The group name cannot contain illegal characters @ * , < > ? / \\ + | = [ ] : ;\n");
  // Commas, quotes and semicolons may stand in a description, though a name can't have them all;
  // only what would break the line apart is refused.
  EXPECT_TRUE(group.SetDescription(L"Any, \"text\"; at all", error));
  for (const wchar_t* text : {L"a:b", L"a\nb"}) {
    EXPECT_FALSE(group.SetDescription(text, error));
    EXPECT_STREQ(error.GetText(), L"The description contains an illegal character.\n");
  }
}

TEST(UserDatabaseEntity, VerifiesPasswordsInBothForms) {
  const VUnicodeString salted =
      L"000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f"
      L"202122232425262728292a2b2c2d2e2f303132333435363738393a3b3c3d3e3f"
      L"79dbb4a1d82cfb7113db153c26e80e22e9b2984e420dd57f8e5290a7f30e6b90"
      L"31045b2fa5dd1cd92637b0ba9b3d7d577bd598101c15385bd140190291e7c5a6";
  const VUnicodeString unsalted =
      L"3478267b5612791b40988906b3a7897eb6ab501e04b95ed32f99d0afdf669d9c";
  // Each copy differs from a right hash in one respect. The cases below also cut the salted hash
  // from 256 digits to 255, and then it matches nothing. The unsalted hash with capital digits is
  // refused too, so such hashes are compared as they are written.
  VUnicodeString otherSalt = salted, upperCase = unsalted, noDigit = salted;
  otherSalt.SetAt(0, L'1');
  upperCase.MakeUpper();
  noDigit.SetAt(5, L'x');

  const struct {
    VUnicodeString hash;
    const wchar_t* password;
    bool isRight;
  } cases[] = {
      {salted, L"pässword", true},
      {salted, L"password", false},
      {unsalted, L"pässword", true},
      {unsalted, L"password", false},
      {otherSalt, L"pässword", false},
      {upperCase, L"pässword", false},
      {noDigit, L"pässword", false},
      {salted.Left(255), L"pässword", false},
      {L"", L"", false},
  };
  for (const auto& c : cases) {
    UserDatabaseUser user;
    user.SetPasswordHash(c.hash);
    EXPECT_EQ(user.VerifyPassword(c.password), c.isRight) << c.hash << " " << c.password;
  }
}

TEST(UserDatabaseEntity, SaltsNewPasswords) {
  UserDatabaseUser user;
  VReportMessageParams error;
  ASSERT_TRUE(user.SetPassword(L" secret", error));
  const VUnicodeString first = user.GetPasswordHash();
  EXPECT_TRUE(user.VerifyPassword(L" secret"));
  // The blank in front is part of the password and isn't trimmed.
  EXPECT_FALSE(user.VerifyPassword(L"secret"));
  // The same password gives another hash the second time, as each call takes a new salt. Equal
  // passwords can't be told from equal hashes.
  ASSERT_TRUE(user.SetPassword(L" secret", error));
  EXPECT_NE(user.GetPasswordHash(), first);
  EXPECT_TRUE(user.VerifyPassword(L" secret"));

  // Half a surrogate pair has no encoding, so all such passwords would be equal.
  const VUnicodeString half(wchar_t{0xD800});
  for (const VUnicodeString& refused : {VUnicodeString(), VUnicodeString(L"  "), half}) {
    EXPECT_FALSE(user.SetPassword(refused, error));
    EXPECT_FALSE(user.VerifyPassword(refused));
  }
  // The refused attempts left the earlier hash in place.
  EXPECT_TRUE(user.VerifyPassword(L" secret"));
}

TEST(UserDatabase, NamesAreSharedAndWithoutCase) {
  CarryMessages({kAccountMessages});
  UserDatabase database;
  VReportMessageParams error;
  ASSERT_TRUE(database.AddUser(MakeUser(L"Bob"), error));
  ASSERT_TRUE(database.AddUser(MakeUser(L"carol"), error));
  EXPECT_TRUE(database.UserExists(L"bOB"));
  EXPECT_FALSE(database.GroupExists(L"bob"));

  // Users and groups share one set of names, so the user Bob stands in the way of a group BOB.
  EXPECT_FALSE(database.AddGroup(MakeGroup(L"BOB"), error));
  EXPECT_STREQ(error.GetText(), L"'BOB' already exists in the internal database.\n");
  EXPECT_FALSE(database.AddGroup(MakeGroup(L"all_internal_users"), error));
  // Neither a name in use nor a missing one may replace carol, who is still found afterwards.
  EXPECT_FALSE(database.UpdateUser(L"carol", MakeUser(L"BOB"), error));
  EXPECT_EQ(error.GetMessageId(), msg::EntityExists);
  EXPECT_FALSE(database.UpdateUser(L"carol", UserDatabaseUser(), error));
  EXPECT_EQ(error.GetMessageId(), msg::EntityNameEmpty);
  EXPECT_TRUE(database.UserExists(L"carol"));

  // Copied before the renaming, to show that an entity keeps its identifier whatever it is called.
  const VSecurityIdentifier bob = database.GetUser(L"bob")->GetSecurityIdentifier();
  // The new name differs from the old one in case alone. It finds Bob himself, which must not
  // count as a name in use.
  EXPECT_TRUE(database.UpdateUser(L"Bob", MakeUser(L"BOB"), error));
  EXPECT_TRUE(database.UpdateUser(L"bob", MakeUser(L"Robert"), error));
  EXPECT_FALSE(database.EntityExists(L"bob"));
  EXPECT_EQ(database.NameFromSecurityIdentifier(bob, true), L"<internal>\\Robert");
  for (const wchar_t* name : {L"robert", L"<INTERNAL>\\robert", L"robert@<internal>"}) {
    EXPECT_EQ(database.SecurityIdentifierFromName(name), bob) << name;
  }
  // The same name in another domain is no internal account, so the identifier is absent and not
  // robert's.
  EXPECT_TRUE(database.SecurityIdentifierFromName(L"robert@example.org").IsAbsent());

  EXPECT_FALSE(database.GetUser(L"bob", &error));
  EXPECT_STREQ(error.GetText(), L"User does not exist.\n");
}

TEST(UserDatabase, TellsWhatAnIdentifierStandsFor) {
  using enum AccountRecord::Kind;
  UserDatabase database;
  ASSERT_TRUE(database.AddUser(MakeUser(L"ann"), ignored));
  ASSERT_TRUE(database.AddGroup(MakeGroup(L"staff"), ignored));
  // The two entities are told with their prefix and kind. The literal identifier belongs to
  // neither of them, yet it is known as a group, though without a name; one that was just made up
  // is unknown.
  const std::pair<VSecurityIdentifier, AccountRecord> cases[] = {
      {database.SecurityIdentifierFromName(L"ann"), {L"<internal>\\ann", User}},
      {database.SecurityIdentifierFromName(L"staff"), {L"<internal>\\staff", Group}},
      {VSecurityIdentifier(L"S-1-3506335685-2803322175-1294428496-957218199-2025374704"),
       {L"", Group}},
      {VSecurityIdentifier::NewUnique(), {L"", Unknown}}};
  for (const auto& [identifier, expected] : cases) {
    const AccountRecord found = LookupSecurityIdentifier(database, identifier);
    EXPECT_EQ(found.name, expected.name);
    EXPECT_EQ(found.kind, expected.kind) << identifier.GetText().c_str();
  }
}

TEST(UserDatabase, MembershipsEndWithTheGroup) {
  UserDatabase database;
  VReportMessageParams error;
  ASSERT_TRUE(database.AddUser(MakeUser(L"ann"), error));
  ASSERT_TRUE(database.AddGroup(MakeGroup(L"staff"), error));
  ASSERT_TRUE(database.AddGroup(MakeGroup(L"guests"), error));
  // staff comes twice: joining again succeeds but adds no second membership, as the count of 1
  // below shows.
  for (const wchar_t* group : {L"staff", L"guests", L"staff"}) {
    EXPECT_TRUE(database.AddGroupMember(group, L"ann", error));
  }
  // A user can't have members, even though the name exists.
  EXPECT_FALSE(database.AddGroupMember(L"ann", L"ann", error));
  EXPECT_EQ(database.GetMembers(*database.GetGroup(L"staff")).size(), 1u);
  const VSecurityIdentifier everybody = database.GetAllUsersGroup().GetSecurityIdentifier();
  // The second argument names a group to leave out, here the built-in one. The others come in the
  // order in which ann joined them.
  EXPECT_EQ(database.FormatGroupNames(*database.GetUser(L"ann"), everybody), L"staff,guests");

  EXPECT_TRUE(database.DeleteGroup(L"Staff"));
  EXPECT_FALSE(database.DeleteGroup(L"all_internal_users"));
  EXPECT_FALSE(database.UpdateGroup(L"all_internal_users", MakeGroup(L"some"), error));
  // With an absent identifier no group is left out, so the built-in one shows as well, and first.
  // Deleting staff has taken it from ann's groups, and the built-in group has withstood being
  // deleted and renamed.
  EXPECT_EQ(database.FormatGroupNames(*database.GetUser(L"ann"), {}), L"ALL_INTERNAL_USERS,guests");
}

}  // namespace
