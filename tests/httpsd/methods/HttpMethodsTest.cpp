#include <gtest/gtest.h>

#include "httpsd/methods/AnonymousFileSystem.h"
#include "httpsd/methods/ContentRange.h"
#include "httpsd/methods/EntityTag.h"
#include "httpsd/methods/ListingFormat.h"
#include "httpsd/methods/NamedProperties.h"

// The methods themselves are tried against the daemon, in tests/end_to_end.

TEST(ContentRange, TellsWhatABodyMayHold) {
  EXPECT_TRUE(ContentRange::Parse("bytes 100-199/1000")->Accepts(100));
  EXPECT_FALSE(ContentRange::Parse("bytes 100-199/*")->Accepts(99));
  EXPECT_TRUE(ContentRange::Parse("bytes */1000")->Accepts(1000));
  EXPECT_FALSE(ContentRange::Parse("bytes */1000")->Accepts(1001));
  for (const char* value : {"", "bytes", "Bytes 0-1/2", "bytes 0-1", "bytes 1/2", "bytes 2-1/9",
                            "bytes 0-9/9", "bytes 0-1/x", "bytes 0-18446744073709551615/*"}) {
    EXPECT_FALSE(ContentRange::Parse(value)) << value;
  }
}

TEST(NamedProperties, KeepTheirNamespacesAndALimit) {
  const auto withProperties = [](const std::string& lists, auto check) {
    XmlDocument document;
    ASSERT_TRUE(document.Load("<x>" + lists + "</x>"));
    std::vector<const XmlNode*> properties;
    for (const XmlNode& list : document.GetRootElement()->children) {
      for (const XmlNode& property : list.children) properties.push_back(&property);
    }
    check(NamedProperties(properties));
  };
  withProperties(
      R"(<p xmlns:n="1"><n:a/></p><p xmlns:n="2"><n:a/></p><p xmlns:n="1"><n:b/><c/></p>)",
      [](const NamedProperties& properties) {
        EXPECT_EQ(properties.GetElements(), R"(<n:a/><n:a xmlns:n="2"/><n:b/><c/>)");
        EXPECT_EQ(properties.GetNamespaces(), (NamedProperties::Namespaces{{"n", "1"}}));
      });

  std::string many;
  for (int i = 0; i < 1000; ++i) many += "<n:a/>";
  withProperties(
      "<p xmlns:n='1'><n:a/></p><p xmlns:n='" + std::string(100'000, '2') + "'>" + many + "</p>",
      [](const NamedProperties& properties) {
        EXPECT_TRUE(properties.AreTooMany());
        EXPECT_LT(properties.GetElements().size(), 1'000'000);
      });
}

TEST(EntityTag, OfAnyDate) {
  SSH2::SftpAttrib attributes(6);
  attributes.SetType(SSH2::SftpFileType::Regular);
  attributes.SetSize(5);
  attributes.SetModifyTime({.seconds = INT64_MIN});
  EXPECT_EQ(MakeEntityTag(attributes), "\"-9223372036854775808.0-5\"");
}

TEST(AnonymousFileSystem, ServesOnlyWhatLiesInItsFolders) {
  AnonymousFileSystem folders;
  EXPECT_FALSE(folders.AddFolder(".Config", "/elsewhere"));
  EXPECT_TRUE(folders.AddFolder("pub", "/srv/pub"));
  EXPECT_EQ(folders.GetLocalPath("/.CONFIG//x"), "/usr/local/etc/HttpsFiles/x");
  EXPECT_TRUE(folders.IsAnonymousPath("/pub/a", false));
  EXPECT_FALSE(folders.IsAnonymousPath("/.config/a", false));
  for (const char* path : {"/.config", "/.config/", "//.config/a", "/public/a"}) {
    EXPECT_FALSE(folders.IsAnonymousPath(path, true)) << path;
  }
  EXPECT_TRUE(AnonymousFileSystem::HasParentReference("/pub/\xFF\\..\\a"));
  EXPECT_FALSE(AnonymousFileSystem::HasParentReference("/pub/..a/b.."));
}

TEST(ListingFormat, Entries) {
  using namespace SSH2::sftp_attr;
  DirectoryEntry entry = {"a&b #?%\x01", SSH2::SftpAttrib(6)};
  entry.attributes.SetType(SSH2::SftpFileType::Regular);
  entry.attributes.SetSize(5);
  entry.attributes.SetModifyTime({.seconds = 47100});
  entry.attributes.flags |= kBits | kLinkCount;
  entry.attributes.validBits = 0x5;
  entry.attributes.bits = 0x4;
  entry.attributes.linkCount = 2;
  EXPECT_EQ(kHtmlListing.entry("/", entry),
            "  01/01/1970 01:05 PM             5  "
            "<a href=\"/a&amp;b %23%3F%25%01\">a&amp;b #?%\uFFFD</a><br>");
  EXPECT_EQ(kXmlListing.entry("/", entry),
            "\t<entry name=\"a&amp;b #?%\uFFFD\" type=\"file\">\r\n"
            "\t\t<size infile='5'/>\r\n"
            "\t\t<fileAttributes\r\n\t\t\treadonly='False'\r\n\t\t\thidden='True'\r\n\t\t/>\r\n"
            "\t\t<linkCount value='2'/>\r\n"
            "\t\t<time modified='47100'/>\r\n"
            "\t</entry>\r\n");
}
