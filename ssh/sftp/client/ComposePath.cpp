#include "ssh/sftp/client/ComposePath.h"

namespace SSH2 {

// The «root:» at the beginning of the path; empty if there is none.
static std::string_view GetRoot(std::string_view path) {
  const size_t colon = path.find(':');
  return colon != 0 && colon < path.find('/') ? path.substr(0, colon + 1) : std::string_view();
}

VString ComposePath(const VString& base, const std::vector<VString>& components, bool hasRoots) {
  std::string path{std::string_view(base)};
  for (size_t i = 0; i < components.size(); ++i) {
    std::string_view component = components[i];
    if (component.empty() || component == ".") continue;
    const size_t rootLength = hasRoots ? GetRoot(path).size() : 0;
    const bool isAbsolute = component.starts_with('/');
    if (i == 0 && isAbsolute) {
      path.resize(rootLength);
    } else if (hasRoots && !GetRoot(component).empty()) {
      path.clear();
    } else if (path.ends_with('/')) {
      if (isAbsolute) component.remove_prefix(1);
    } else if (!isAbsolute && !path.empty() && !(i == 0 && path.size() == rootLength)) {
      path += '/';  // but «root:» and «a» make «root:a»
    }
    path += component;
  }
  return VString(path);
}

}  // namespace SSH2
