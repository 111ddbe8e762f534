#pragma once

#include "config/items/VirtualRoot.h"

// The rights that the user needs in a root to do something to a file or to a directory. The file
// system asks for them when an operation begins, and HTTPS when a client asks what it may do.
struct NeededRights {
  uint32_t file, directory;

  constexpr uint32_t For(bool isDirectory) const { return isDirectory ? directory : file; }
};

namespace needed_rights {

// Copying needs these for the source.
inline constexpr NeededRights kReading{root_right::kReadFile,
                                       root_right::kReadFile | root_right::kListDirectory};
inline constexpr NeededRights kWriting{root_right::kWriteFile, root_right::kWriteFile};
inline constexpr NeededRights kCreating{root_right::kCreateFile, root_right::kCreateDirectory};
// Renaming needs these for the old name.
inline constexpr NeededRights kDeleting{root_right::kDeleteFile, root_right::kDeleteDirectory};

}  // namespace needed_rights
