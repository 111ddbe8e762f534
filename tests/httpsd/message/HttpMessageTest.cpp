#include <gtest/gtest.h>

#include "httpsd/message/HttpMessages.h"
#include "tests/support/RequestReader.h"

namespace {

const bool kHasTexts = (CarryMessages({kHttpMessages}), true);

// A block of headers that has read these lines.
struct Fields {
  explicit Fields(const std::string& lines) { headers.Read(lines + "\r\n\r\n"); }
  RequestReader owner;
  HttpHeaders headers{owner, HttpHeaders::Kind::Part};
};

TEST(HttpData, RequestsEndInTheSamePlaceHoweverTheyAreCut) {
  const std::string chunked = "Transfer-Encoding: CHUNKED\r\n\r\n", huge(kLargestHead + 1, '1');
  const struct {
    std::string rest, story;  // RequestReader tells the story
  } cases[] = {
      {"\r\n", "A[]B[]"},
      {"content-length: 3\r\n\r\nx\r\n", "A[x\r\n]B[]"},
      {chunked + "1;a=b\r\nx\r\n A \r\n0123456789\r\n0\r\nT: 1\r\n\r\n", "A[x0123456789]B[]"},
      {chunked + "1\r\nxy\r\n0\r\n\r\n", "<400 close>"},
      {chunked + "-1\r\n", "<400 close>"},
      {chunked + "+1\r\n", "<400 close>"},
      {chunked + "0x1\r\n", "<400 close>"},
      {chunked + "\r\n", "<400 close>"},
      {chunked + "10000000000000000\r\n\r\n", "<400 close>"},
      {chunked + "0\r\nno colon\r\n\r\n", "<400 close>"},
      {chunked + huge, "<400 close>"},
      {chunked + "0\r\nT: " + huge, "<400 close>"},
      {"X: " + huge, "<400 close>"},
      {"\r\n" + huge, "A[]<400 close>"},
      {"Content-Length: 1\r\nContent-Length: 1\r\n\r\nx", "<400 close>"},
      {"Content-Length: 0\r\n" + chunked + "0\r\n\r\n", "<400 close>"},
      {"Content-Length : 14\r\n\r\n", "<400 close>"},
      {"X: y\nContent-Length: 14\r\n\r\n", "<400 close>"},
      {"Transfer-Encoding: \vchunked\r\n\r\n0\r\n\r\n", "<400 close>"},
      {chunked + "1;a\nb\r\nx\r\n0\r\n\r\n", "<400 close>"},
      {chunked + "0\r\nT: 1\n\r\n\r\n", "<400 close>"},
      {"Content-Length: -1\r\n\r\n", "<400 close>"},
      {"Content-Length: +1\r\n\r\nx", "<400 close>"},
      {"HOST: h\r\n\r\n", "<400 close>"},
      {"Transfer-Encoding: gzip, chunked\r\n\r\n", "<501 close>"},
      {"Content-Encoding: gzip\r\n" + chunked + "1\r\nx\r\n0\r\n\r\n", "<415>A[x]B[]"},
      {"Accept-Encoding: *;q=0\r\n\r\n", "<406>A[]B[]"},
      {"Accept-Encoding: identity;q=0.0001, *\r\n\r\n", "<406>A[]B[]"},
      {"Accept-Encoding: *;q=0, identity;q=0.001\r\n\r\n", "A[]B[]"},
      {"\r\nC\r\nHost : h\r\n\r\n", "A[]<400 close>"},
  };
  for (const auto& [rest, story] : cases) {
    const std::string input = "A\r\nHost: h\r\n" + rest + "B\r\nhost: h\r\n\r\n";
    for (const size_t piece : {1, 2, 7, 1'000'000}) {
      EXPECT_EQ(RequestReader().Read(input, piece), story) << rest.substr(0, 80) << piece;
    }
  }
}

TEST(HttpHeaders, LinesOfOneNameAreJoined) {
  EXPECT_EQ(*Fields("X-A: 1\r\nx-a:2 \r\n\t3").headers.Find("X-a"), "1, 2 3");
  EXPECT_EQ(Fields("Cookie: a=1; junk\r\ncookie: b = 2\r\nCookie: a=3").headers.GetCookies(),
            (std::map<std::string, std::string>{{"a", "3"}, {"b ", " 2"}}));
  EXPECT_EQ(Fields("T: a/b; Boundary=\"x;y\"").headers.GetHeaderParameter("T", "boundary"), "x;y");
}

TEST(HttpHeaders, FileNames) {
  const struct {
    const char* parameters;
    std::optional<std::string> name;
  } cases[] = {
      {R"(name="f"; FileName = "a\b\";.txt")", "a\\b\";.txt"},
      {"filename=a; filename*=ISO-8859-1'de'%E4.txt", "ä.txt"},
      {"filename=a; filename*=UTF-8''%ZZ", "a"},
      {"filename*=none''x; filename=a", "a"},
      {"filename*1=b; filename*0=a; filename*02=x; filename*3=c", "ab"},
      {"filename=a; FILENAME=b", std::nullopt},
      {"filename=a;", std::nullopt},
      {"filename=\"a", std::nullopt},
  };
  for (const auto& [parameters, name] : cases) {
    const Fields fields(std::string("Content-Disposition: form-data; ") + parameters);
    EXPECT_EQ(fields.headers.GetContentDispositionParameter("filename"), name) << parameters;
  }
}

TEST(HttpHeaders, NoCredentialsReachTheLog) {
  Fields fields(
      "authorization: Basic secret\r\nCookie: t=secret; secret\r\nX: shown\r\n"
      "Authorization Basic secret");
  fields.headers.TraceReceived();
  fields.headers.GetCookies();
  HttpPacket packet(http_status::kOk, true);
  packet.AddHeader(HttpPacket::Group::Response, "Set-Cookie", "t=secret");
  packet.Trace(fields.owner);

  const std::wstring& log = fields.owner.log;
  EXPECT_EQ(log.find(L"secret"), log.npos) << log;
  EXPECT_NE(log.find(L"00007: [LOCAL DEBUG] [RECV HEADER] authorization: Basic XXXXXXXX"),
            log.npos);
  EXPECT_NE(log.find(L"X: shown"), log.npos);
}

TEST(HttpPacket, FieldsGoOutByGroupAndName) {
  HttpPacket packet(http_status::kOk, true);
  packet.SetContent("body");
  packet.SetHeader(HttpPacket::Group::Entity, "Allow", "GET");
  packet.SetHeader(HttpPacket::Group::General, "Date", "today");
  packet.AddHeader(HttpPacket::Group::Response, "Set-Cookie",
                   BuildSetCookieValue("b", "\r\n1", true));
  packet.AddHeader(HttpPacket::Group::Response, "Set-Cookie", "a=2");
  const auto bytes = packet.ToBuffer();
  EXPECT_EQ(std::string(static_cast<const char*>(bytes->GetData()), bytes->GetDataLength()),
            "HTTP/1.1 200 OK\r\n"
            "Date: today\r\n"
            "Cache-Control: private, no-cache\r\n"
            "Content-Security-Policy: default-src 'self'; script-src 'self' 'unsafe-inline'; "
            "img-src 'self'; connect-src 'self'; frame-ancestors 'none'; "
            "upgrade-insecure-requests\r\n"
            "Cross-Origin-Resource-Policy: same-origin\r\n"
            "Permissions-Policy: bluetooth=(), camera=(), display-capture=(), microphone=()\r\n"
            "Referrer-Policy: no-referrer\r\n"
            "Set-Cookie: b=1; Path=/; SameSite=strict; HttpOnly; Secure\r\n"
            "Set-Cookie: a=2\r\n"
            "X-Content-Type-Options: nosniff\r\n"
            "strict-transport-security: max-age=31536000; includeSubDomains\r\n"
            "Allow: GET\r\n"
            "Content-Length: 4\r\n\r\nbody");
}

}  // namespace
