#pragma once

#include <cstdint>
#include <span>

// The texts of one room: identifiers, each with its template. A room keeps them in one file
// `<Room>Messages.def` with a line for each,
//
//   MESSAGE(0xE10C0002, NoMoreFiles, "There are no more files.\n")
//
// from which its header makes the names (`msg::NoMoreFiles`) and one source file the list.
//
// Bits 31-30 of an identifier are the severity (0 success, 1 information, 2 warning, 3 error), bit
// 29 is set in all of them, bits 27-16 name the facility, bits 15-0 count within it. With bit 29
// clear a value is an errno.
struct MessageText {
  uint32_t id;
  const wchar_t* text;
};

using MessageList = std::span<const MessageText>;

inline constexpr uint32_t kMessageIdBit = 0x20000000;
