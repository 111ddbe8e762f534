#include "httpsd/text/MimeTypes.h"

#include "Library/VUtils/system/Paths.h"
#include "httpsd/text/AsciiText.h"

std::string_view GetMimeTypeForPath(std::string_view path) {
  static constexpr struct {
    std::string_view extension, type;
  } kTypes[] = {
      {".html", "text/html"},   {".txt", "text/plain"}, {".js", "text/javascript"},
      {".css", "text/css"},     {".png", "image/png"},  {".gif", "image/gif"},
      {".ico", "image/x-icon"},
  };
  const std::string_view extension = VGetExtension(path, /*withDot=*/true);
  for (const auto& known : kTypes) {
    if (Str::EqualsNoCase(extension, known.extension)) return known.type;
  }
  return kUnknownMimeType;
}
