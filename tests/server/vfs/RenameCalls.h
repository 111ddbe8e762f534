#pragma once

#include <functional>

// Replaces the system's call for renames without replacing, in this test's process.
namespace rename_calls {
inline bool isOld = false;                // some file systems don't know it
inline std::function<void()> atNextCall;  // what another process does just before the next one
}  // namespace rename_calls
