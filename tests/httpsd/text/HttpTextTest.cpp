#include <gtest/gtest.h>

#include "httpsd/text/HttpDate.h"
#include "httpsd/text/UrlText.h"
#include "httpsd/text/VTextCodec.h"
#include "httpsd/text/XmlDocument.h"
#include "httpsd/text/XmlWriter.h"

TEST(UrlText, TargetsAreSplitBeforeTheyAreDecoded) {
  const struct {
    const char *target, *path, *query;
  } cases[] = {
      {"/a%20b+c?x=%26#y?z", "/a b+c", "x=&"},
      {"/a%3Fb%23c", "/a?b#c", ""},
      {"/a?%%41%4", "/a", "%41%4"},
      {"HTTP://host:1/a%2F?x", "/a/", "x"},
      {"https://host?x/y", "/", "x/y"},
      {"/http://host/a", "/http://host/a", ""},
  };
  for (const auto& [target, path, query] : cases) {
    const auto parts = SplitRequestTarget(target);
    ASSERT_TRUE(parts) << target;
    EXPECT_EQ(parts->path, path);
    EXPECT_EQ(parts->query, query);
  }
  for (const char* target :
       {"/10%-new", "/100%", "/%4", "/%%41", "/%1z", "/%-1", "https://host/%+1"}) {
    EXPECT_FALSE(SplitRequestTarget(target)) << target;
  }
  EXPECT_EQ(PercentEncode("/a b*'~%\xC3\xA9"), "/a%20b%2A'~%25%C3%A9");
}

TEST(HttpDate, OldFormsAreReadAsWell) {
  constexpr int64_t kTime = 784111777;
  EXPECT_EQ(FormatHttpDate(kTime), "Sun, 06 Nov 1994 08:49:37 GMT");
  EXPECT_EQ(FormatHttpDate(INT64_MAX), "Fri, 31 Dec 9999 23:59:59 GMT");
  for (const char* date :
       {"Sun, 06 Nov 1994 08:49:37 GMT", "6 november 1994 8:49:37 gmt", "37 Oct 1994 08:49:37 GMT",
        "Sunday, 06-Nov-94 08:49:37 GMT", "Sun Nov  6 08:49:37 1994"}) {
    EXPECT_EQ(ParseHttpDate(date), kTime) << date;
  }
  for (const std::string& date : std::vector<std::string>{
           "", "Sun 6 Nov 08:49:37 1994", "Sun, 06 Nov 1994 08:49:37 -0000",
           "06 Nov 1994 08:49:37 UTC", "06 " + std::string(1000, 'x') + " 1994 08:49:37 GMT"}) {
    EXPECT_FALSE(ParseHttpDate(date)) << date;
  }
}

TEST(VTextCodec, ConvertsAllOrNothing) {
  EXPECT_FALSE(VTextCodec::Create(""));
  EXPECT_FALSE(VTextCodec::Create("no-such-set"));
  EXPECT_EQ(VTextCodec::Create("KS_C_5601-1987")->Decode("\xC7\xD1"), "한");
  EXPECT_FALSE(VTextCodec::Create("UTF-8")->Decode("a\xFF"));
  const auto latin = VTextCodec::Create("ISO-8859-1");
  EXPECT_EQ(latin->Encode("é"), "\xE9");
  EXPECT_FALSE(latin->Encode("한"));
  EXPECT_EQ(latin->Decode(std::string(4'000'000, '\xE9'))->size(), 8'000'000u);
}

TEST(XmlDocument, NamespacesHoldWithinTheirElement) {
  XmlDocument document;
  ASSERT_TRUE(
      document.Load("\xEF\xBB\xBF<?xml version='1.0'?><find xmlns='DAV:' xmlns:a='one:'>"
                    "<a:x xmlns:a='two:'>&lt;</a:x><a:y/><z xmlns=''/></find>"));
  const XmlNode& root = *document.GetRootElement();
  EXPECT_TRUE(root.Is("DAV:find"));
  ASSERT_EQ(root.children.size(), 3u);
  EXPECT_TRUE(root.children[0].Is("two:x"));
  EXPECT_EQ(root.children[0].text, "<");
  EXPECT_TRUE(root.children[1].Is("one:y"));
  EXPECT_TRUE(root.children[2].Is("z"));
  for (const char* text : {"<a:x/>", "<x><a:y xmlns:a=''/></x>", "<x><y xmlns:a='1'/><a:z/></x>"}) {
    EXPECT_FALSE(document.Load(text)) << text;
  }
}

TEST(XmlWriter, AnyBytesGiveXml) {
  EXPECT_EQ(MakeXmlResponseBody({{"a", "<&>\"'é\x01\xFF"}, {"b", ""}}),
            "<Marvoss-Tervox><a>&lt;&amp;&gt;&quot;&apos;é\uFFFD\uFFFD</a><b/></Marvoss-Tervox>");
}
