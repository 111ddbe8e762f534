#include "Library/VUtils/text/Encoding.h"
#include "httpsd/methods/ListingFormat.h"
#include "httpsd/text/HttpDate.h"
#include "httpsd/text/UrlText.h"
#include "httpsd/text/XmlWriter.h"
#include "server/vfs/FileCalls.h"

// Encodes only characters that would make the link lead elsewhere or can't stand in a page, so that
// names stay readable. Like browsers, many clients take a backslash for "/", and drop a blank at
// the end.
static std::string MakeLinkTarget(std::string_view path) {
  std::string target;
  const VUnicodeString name = VFileNameFromPeer(path);
  const std::wstring_view text = name;
  for (const wchar_t& ch : text) {
    const bool isEncoded = ch < ' ' || !IsAllowedInXml(ch) || (ch == ' ' && &ch == &text.back()) ||
                           std::wstring_view(L"%?#\\").find(ch) != std::wstring_view::npos;
    std::string bytes;
    VFileNameToPeer({&ch, 1}, bytes);
    target += isEncoded ? PercentEncode(bytes) : bytes;
  }
  return EscapeHtml(target);
}

static std::string WriteHtmlHeader(std::string_view path, bool) {
  const std::string title = EscapeHtml(path);
  return "<html><head><title>" + title + "</title></head>\r\n<body><h2>" + title + "</h2><pre><br>";
}

static std::string WriteHtmlEntry(std::string_view path, const DirectoryEntry& entry) {
  const bool isDirectory = IsDirectory(entry.attributes);
  char size[24] = "       &lt;DIR&gt;";
  if (!isDirectory) snprintf(size, sizeof size, "%12ju", uintmax_t{entry.attributes.size});
  const std::string link = JoinPath(path, entry.name) + (isDirectory ? "/" : "");
  return "  " + FormatUtcTime(entry.attributes.modifyTime.seconds, "%m/%d/%Y %I:%M %p") + "  " +
         size + "  <a href=\"" + MakeLinkTarget(link) + "\">" + EscapeHtml(entry.name) + "</a><br>";
}

const ListingFormat kHtmlListing = {"text/html; charset=utf-8", WriteHtmlHeader, WriteHtmlEntry,
                                    "</pre></body></html>", /*showsAllTypes=*/false};
