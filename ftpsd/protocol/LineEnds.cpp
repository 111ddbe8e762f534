#include "ftpsd/protocol/LineEnds.h"

#include <algorithm>
#include <utility>

void ConvertToNetworkText(std::string_view text, IBuffer& out) {
  auto* next =
      static_cast<char*>(out.Append(nullptr, text.size() + std::ranges::count(text, '\n')));
  for (const char ch : text) {
    if (ch == '\n') *next++ = '\r';
    *next++ = ch;
  }
}

void ConverterToLocalText::Convert(std::string_view text, IBuffer& out) {
  const size_t start = out.GetDataLength();
  auto* const room = static_cast<char*>(out.Append(nullptr, text.size() + 1));
  size_t length = 0;
  if (text.empty() && std::exchange(holdsCr_, false)) room[length++] = '\r';
  for (const char ch : text) {
    if (std::exchange(holdsCr_, ch == '\r') && ch != '\n') room[length++] = '\r';
    if (!holdsCr_) room[length++] = ch;
  }
  out.SetDataLength(start + length);
}
