#pragma once

#include <functional>

// A client may ask for a thousand hosts whose names take long to look up, and each look-up has
// threads of its own. So only some of a session's forwards look up at once, and the others wait.
namespace lookup_turns {

inline constexpr size_t kMost = 32;

void Await(std::function<void()> begin);  // calls it at once if it can
void End();                               // of one that has begun

}  // namespace lookup_turns
