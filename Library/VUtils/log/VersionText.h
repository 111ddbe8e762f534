#pragma once

#include <cstdint>
#include <string>

// Qualifies the protocol names that only this suite knows: "scp@" VENDOR_DOMAIN.
#define VENDOR_DOMAIN "marvoss.com"

struct ProductVersion {
  uint16_t major;
  uint16_t minor;
  uint32_t patch;
  uint32_t build;
};

inline constexpr ProductVersion kProductVersion = {2, 1, 0, 17};

std::wstring FormatVersionText(const ProductVersion& version);  // «2.1.0 (build 17)»
// «Version 2.1.0 (build 17)   -   Tervox». No program calls this yet.
std::wstring FormatVersionBanner(const ProductVersion& version, const wchar_t* text);
