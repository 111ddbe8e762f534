#pragma once

#include <functional>

// The system's calls that give a file a name, as this test's process makes them.
namespace rename_calls {
inline bool isOld = false;  // some file systems can't rename without replacing
// What another process does just before the next one, and after it.
inline std::function<void()> atNextCall, afterNextCall;
}  // namespace rename_calls
