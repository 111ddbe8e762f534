#pragma once

#include <functional>

// The system's call for renames that replace nothing, as this test's process makes it.
namespace rename_calls {
inline bool isOld = false;                // some file systems don't know it
inline std::function<void()> atNextCall;  // what another process does just before the next one
}  // namespace rename_calls
