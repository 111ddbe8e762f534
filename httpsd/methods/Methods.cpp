/*
 * Keeps one table of the HTTP methods, from which the functions below find whether a method is
 * switched on, which processor serves it, and what the header "Allow" lists. Names are compared
 * exactly, so "get" counts as unknown. The list for a path combines three tests: the option, the
 * kind of place, and the user's rights there.
 */
#include "httpsd/methods/Methods.h"

#include <algorithm>

#include "httpsd/methods/CopyProcessor.h"
#include "httpsd/methods/DeleteProcessor.h"
#include "httpsd/methods/GetProcessor.h"
#include "httpsd/methods/MkcolProcessor.h"
#include "httpsd/methods/MoveProcessor.h"
#include "httpsd/methods/OptionsProcessor.h"
#include "httpsd/methods/PropFindProcessor.h"
#include "httpsd/methods/PropPatchProcessor.h"
#include "httpsd/methods/PutProcessor.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/NeededRights.h"

namespace {

using namespace needed_rights;

// The paths that a method applies to. kRoot is "/" or the top of a virtual root.
enum : uint32_t { kMissing = 0x1, kExisting = 0x2, kRoot = 0x4, kEverywhere = 0x8 };

struct Method {
  std::string_view name;
  // Null if no processor serves the method, which is still listed in "Allow".
  ProcessorPointer (*create)(IRequestProcessorSink&);
  // The member of the configuration that switches the method on or off. Null if it is always on.
  decltype(&KovelConfig::HTTPSEnablePUT) option;
  // Bits of the enum above. kEverywhere must stand alone, as ListAllowedMethods compares the whole
  // value with it, and then skips the test of the rights too.
  uint32_t places;
  NeededRights rights = {};
};

template <class Processor>
ProcessorPointer Create(IRequestProcessorSink& sink) {
  return MakeObject<Processor>(sink);
}

// MKCOL needs the right to create directories, although the path isn't a directory yet.
constexpr NeededRights kCreatingDirectory{kCreating.directory, kCreating.directory};

// clang-format off
constexpr Method kMethods[] = {
  {"OPTIONS",   Create<OptionsProcessor>,   &KovelConfig::HTTPSEnableOPTIONS, kEverywhere},
  {"GET",       Create<GetProcessor>,       nullptr,                          kExisting | kRoot,    kReading},
  {"HEAD",      Create<GetProcessor>,       &KovelConfig::HTTPSEnableHEAD,    kExisting | kRoot,    kReading},
  {"PUT",       Create<PutProcessor>,       &KovelConfig::HTTPSEnablePUT,     kExisting | kMissing, kWriting},
  {"POST",      nullptr,                    nullptr,                          kEverywhere},
  {"DELETE",    Create<DeleteProcessor>,    &KovelConfig::HTTPSEnableDELETE,  kExisting,            kDeleting},
  {"PROPFIND",  Create<PropFindProcessor>,  nullptr,                          kExisting | kRoot,    kReading},
  {"PROPPATCH", Create<PropPatchProcessor>, nullptr,                          kExisting | kRoot},
  {"MKCOL",     Create<MkcolProcessor>,     nullptr,                          kMissing,             kCreatingDirectory},
  {"COPY",      Create<CopyProcessor>,      nullptr,                          kExisting | kRoot,    kReading},
  {"MOVE",      Create<MoveProcessor>,      nullptr,                          kExisting,            kDeleting},
};
// clang-format on

const Method* FindMethod(std::string_view name) {
  const auto method = std::ranges::find(kMethods, name, &Method::name);
  return method == std::end(kMethods) ? nullptr : method;
}

bool IsEnabled(const Method& method, const KovelConfig& config) {
  return !method.option || config.*method.option;
}

template <class Filter>
std::string ListMethods(const KovelConfig& config, Filter isListed) {
  std::string list;
  for (const Method& method : kMethods) {
    // The order of the table is the order in the header.
    if (!IsEnabled(method, config) || !isListed(method)) continue;
    list.append(list.empty() ? "" : ", ").append(method.name);
  }
  return list;
}

}  // namespace

bool IsMethodEnabled(std::string_view name, const KovelConfig& config) {
  const Method* const method = FindMethod(name);
  // An unknown method passes here. It shows only later, by the null pointer from
  // CreateRequestProcessor.
  return !method || IsEnabled(*method, config);
}

ProcessorPointer CreateRequestProcessor(std::string_view name, IRequestProcessorSink& sink) {
  const Method* const method = FindMethod(name);
  return method && method->create ? method->create(sink) : ProcessorPointer();
}

std::string ListEnabledMethods(const KovelConfig& config) {
  return ListMethods(config, [](const Method&) { return true; });
}

std::string ListAllowedMethods(const KovelConfig& config, VirtualFileSystem& files,
                               std::string_view path) {
  SSH2::SftpAttrib attributes;
  // For a missing path there is no type to choose the rights by. That is why kCreatingDirectory
  // holds the same right twice.
  const bool exists = file_calls::Stat(files, path, attributes).Succeeded();
  // The root is tested first, because it usually exists too: as kExisting it would get DELETE and
  // MOVE in its list. With kRoot, 0x4, GET has the places 0x6 and matches, while DELETE has 0x2
  // and doesn't. A missing path, 0x1, matches only PUT and MKCOL, besides the methods that apply
  // everywhere.
  const uint32_t place = file_calls::IsVirtualRootPath(files, path) ? kRoot
                         : exists                                   ? kExisting
                                                                    : kMissing;
  return ListMethods(config, [&](const Method& method) {
    // Filled by the call but not used: only whether the path can be resolved with these rights
    // counts.
    VirtualFileSystem::RealPath at;
    return method.places == kEverywhere ||
           ((method.places & place) &&
            files.VirtualToRealPath(VString(path), at, method.rights.For(IsDirectory(attributes))));
  });
}
