#include "server/vfs/MountTable.h"

#include <algorithm>
#include <fstream>
#include <set>
#include <sstream>

#include "server/vfs/PathSyntax.h"
#include "server/vfs/SystemPath.h"

// The table has blanks, line ends and backslashes as octal numbers.
static std::string Unescape(std::string_view field) {
  const auto isOctal = [](char ch) { return ch >= '0' && ch <= '7'; };
  std::string text;
  for (size_t i = 0; i < field.size(); ++i) {
    const std::string_view digits = field.substr(i + 1, 3);
    if (field[i] != '\\' || digits.size() < 3 || !std::ranges::all_of(digits, isOctal)) {
      text += field[i];
      continue;
    }
    text += static_cast<char>((digits[0] - '0') * 64 + (digits[1] - '0') * 8 + digits[2] - '0');
    i += digits.size();
  }
  return text;
}

// Returns a top directory as "" instead of "/", so that a path can be appended.
static std::string ReadDirectory(std::string_view field) {
  return field == "/" ? "" : Unescape(field);
}

MountTable::MountTable() {
  std::ifstream table("/proc/self/mountinfo");
  for (std::string line; std::getline(table, line);) {
    std::istringstream fields(line);
    int id, parent;
    std::string volume, root, point;
    fields >> id >> parent >> volume >> std::ws;
    // Only a blank ends a field: names may hold other white space.
    if (!std::getline(fields, root, ' ') || !std::getline(fields, point, ' ')) continue;
    mounts_.push_back({id, parent, volume + ReadDirectory(root), ReadDirectory(point)});
  }
  // The parent of the topmost mount isn't in the table, or is the mount itself.
  std::set<int> shown;
  for (const Mount& mount : mounts_) shown.insert(mount.id);
  for (Mount& mount : mounts_) {
    if (mount.parent == mount.id || !shown.contains(mount.parent)) mount.parent = kNone;
  }
}

// Goes from mount to mount, as the kernel does. The order of the table doesn't tell which mount
// lies above another: /dev often comes before /.
std::string MountTable::Locate(std::string_view path) const {
  const Mount* holder = nullptr;
  for (const Mount* next = FindNext(kNone, path); next; next = FindNext(next->id, path)) {
    holder = next;
  }
  if (!holder) return std::string(path);
  return holder->source + std::string(path.substr(holder->point.size()));
}

// Of several mounts in one parent on the way to the path, the one with the shortest path counts: it
// was mounted last, and hides the others.
const MountTable::Mount* MountTable::FindNext(int parent, std::string_view path) const {
  const Mount* next = nullptr;
  for (const Mount& mount : mounts_) {
    const bool isOnTheWay = mount.parent == parent && IsPathWithin(path, mount.point);
    if (isOnTheWay && (!next || mount.point.size() < next->point.size())) next = &mount;
  }
  return next;
}

bool MountTable::IsWithin(const VString& path, const VString& directory) const {
  std::string nativePath, nativeDirectory;
  if (!ToSystemPath(path, nativePath) || !ToSystemPath(directory, nativeDirectory)) return false;
  const std::string location = Locate(nativePath);
  return IsPathWithin(location, Locate(nativeDirectory)) ||
         std::ranges::any_of(mounts_, [&](const Mount& mount) {
           return IsPathWithin(mount.point, nativeDirectory) &&
                  IsPathWithin(location, mount.source);
         });
}
