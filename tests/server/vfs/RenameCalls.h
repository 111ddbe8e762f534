#pragma once

// Replaces the system's call for renames without replacing, in this test's process.
namespace rename_calls {
inline bool isOld = false;  // some file systems don't know it
}  // namespace rename_calls
