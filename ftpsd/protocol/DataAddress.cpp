#include "ftpsd/protocol/DataAddress.h"

#include <vector>

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/text/Tokenize.h"
#include "ftpsd/protocol/Words.h"

static std::vector<std::string> Split(std::string_view text, char separator) {
  std::vector<std::string> parts;
  VSplitStdString(std::string(text), parts, separator);
  return parts;
}

AddressPointer DataAddress::Create() const {
  if (!IsNumericAddress(host.c_str())) return {};
  return CreateInternetAddressFromText(host.c_str(), port);
}

std::optional<DataAddress> ParsePortArgument(std::string_view text) {
  const std::vector<std::string> parts = Split(text, ',');
  if (parts.size() != 6) return {};
  const auto high = ParseNumber(parts[4]), low = ParseNumber(parts[5]);
  if (!high || !low || *high > UINT8_MAX || *low > UINT8_MAX) return {};
  return DataAddress{parts[0] + '.' + parts[1] + '.' + parts[2] + '.' + parts[3],
                     static_cast<uint16_t>(*high << 8 | *low)};
}

std::optional<DataAddress> ParseEprtArgument(std::string_view text) {
  if (text.empty()) return {};
  const std::vector<std::string> parts = Split(text, text.front());
  if (parts.size() != 5 || !parts[4].empty()) return {};
  const std::string &family = parts[1], &host = parts[2];
  if (!family.empty() && ((family != "1" && family != "2") || host.empty())) return {};
  const auto port = ParseNumber(parts[3]);
  if (!port || *port > UINT16_MAX) return {};
  return DataAddress{host, static_cast<uint16_t>(*port)};
}
