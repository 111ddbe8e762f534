#pragma once

#include <string_view>

#include "Library/VUtils/objects/IBuffer.h"

// TYPE A: lines end with LF in files and with CR LF on the network.

// Appends the text with a CR before every LF, also before one that has a CR already: so an upload
// of the download gives the same file.
void ConvertToNetworkText(std::string_view text, IBuffer& out);

// CR LF becomes LF, also when a block ends between them; any other CR stays.
class ConverterToLocalText {
 public:
  void Convert(std::string_view text, IBuffer& out);  // appends; empty text is the end

 private:
  bool holdsCr_ = false;
};

inline std::string_view AsText(const IBuffer& buffer) {
  return {static_cast<const char*>(buffer.GetData()), buffer.GetDataLength()};
}
