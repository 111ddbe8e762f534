#pragma once

// Replaces renameat2(2) in the test's process.
namespace rename_calls {
inline bool isUnsupported = false;  // as on some file systems
}  // namespace rename_calls
