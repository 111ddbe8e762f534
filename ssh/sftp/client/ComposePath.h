#pragma once

#include <vector>

#include "Library/VUtils/text/VBasicString.h"

namespace SSH2 {

// Where the components lead from `base`, as text: ".." is left to the server. With `hasRoots` a
// path may begin with «root:».
VString ComposePath(const VString& base, const std::vector<VString>& components, bool hasRoots);

}  // namespace SSH2
