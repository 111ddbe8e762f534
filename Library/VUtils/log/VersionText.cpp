/*
 * Formats a product version for display. The banner takes its number from FormatVersionText, so a
 * change there shows in both texts.
 */
#include "Library/VUtils/log/VersionText.h"

#include "Library/VUtils/text/FormatText.h"

std::wstring FormatVersionText(const ProductVersion& version) {
  return VFormatText(0, L"%1!u!.%2!u!.%3!u! (build %4!u!)", version.major, version.minor,
                     version.patch, version.build);
}

std::wstring FormatVersionBanner(const ProductVersion& version, const wchar_t* text) {
  return VFormatText(0, L"Version %1   -   %2", FormatVersionText(version), text);
}
