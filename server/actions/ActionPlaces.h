#pragma once

#include <sys/types.h>

#include <array>
#include <cstdint>

#include "Library/VUtils/text/VBasicString.h"

// How many trigger actions run for a user, counted over his sessions of all daemons. Those of a
// session whose process was killed don't count.
class ActionPlaces {
 public:
  // For the master, before its first fork. The table lies in a file that the daemons have in
  // common; where there can be none, each daemon has its own. False with an errno: then nothing is
  // limited.
  static bool OpenTable(int* error, const char* path = "/run/tervox-actions.2");

  using Owner = std::array<uint64_t, 2>;
  static Owner Identify(const VUnicodeString& user);
  // All those who haven't logged in. They hold up each other's commands, and not those for the
  // users whom they name.
  static constexpr Owner kStrangers = {1};

  // False when the owner has `limit` places already. This process then waits for one, in the order
  // in which processes began to.
  static bool Take(const Owner& owner, size_t limit);
  // Whether so many processes wait for one that no further should come.
  static bool IsCrowded(const Owner& owner, std::ptrdiff_t mostWaiting = 256);
  // How much memory this process needs for what waits there, and whether it is too much in all
  // processes together: a client could fill the machine's.
  static void SetWaitingSize(const Owner& owner, uint64_t size);
  static bool IsFull(const Owner& owner);
  // Gives back one of this process's places, if it has any. Returns the process that is to be told
  // of it, or 0.
  static pid_t GiveBack(const Owner& owner);
};
