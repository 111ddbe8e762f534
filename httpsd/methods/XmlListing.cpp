#include "httpsd/methods/ListingFormat.h"
#include "httpsd/text/XmlWriter.h"

using namespace SSH2::sftp_attr;
using SSH2::SftpAttrib;

// The words for the values of SftpFileType, and for SFTP's attribute bits from the lowest up.
static constexpr const char* kTypes[] = {"Internal error", "file",    "directory", "link",
                                         "special",        "unknown", "socket",    "char",
                                         "block",          "fifo"};
static constexpr const char* kBitNames[] = {
    "readonly",   "system", "hidden",     "caseInsensitive", "archive", "encrypted",
    "compressed", "sparse", "appendOnly", "immutable",       "sync"};

static std::string WriteXmlHeader(std::string_view path, bool isListOfRoots) {
  return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n<directory name='" + EscapeXml(path) +
         (isListOfRoots ? "' roots='True'>\r\n" : "'>\r\n");
}

template <class Number>
static std::string WriteValue(const SftpAttrib& attributes, uint32_t which, const std::string& name,
                              Number value) {
  return attributes.Has(which) ? " " + name + "='" + std::to_string(value) + "'" : "";
}

static std::string WriteElement(const std::string& name, const std::string& values) {
  return values.empty() ? "" : "\t\t<" + name + values + "/>\r\n";
}

static std::string WriteBits(const SftpAttrib& attributes) {
  if (!attributes.Has(kBits)) return "";
  std::string text = "\t\t<fileAttributes\r\n";
  for (size_t bit = 0; bit < std::size(kBitNames); ++bit) {
    if (!(attributes.validBits >> bit & 1)) continue;
    text.append("\t\t\t").append(kBitNames[bit]);
    text += attributes.bits >> bit & 1 ? "='True'\r\n" : "='False'\r\n";
  }
  return text + "\t\t/>\r\n";
}

static std::string WriteXmlEntry(std::string_view, const DirectoryEntry& entry) {
  const SftpAttrib& its = entry.attributes;
  const size_t type = static_cast<size_t>(its.type);
  std::string text = "\t<entry name=\"" + EscapeXml(entry.name) + "\" type=\"" +
                     (type < std::size(kTypes) ? kTypes[type] : "unknown") + "\">\r\n";
  text += WriteElement("size", WriteValue(its, kSize, "infile", its.size) +
                                   WriteValue(its, kAllocationSize, "ondisk", its.allocationSize));
  text += WriteBits(its);
  text += WriteElement("linkCount", WriteValue(its, kLinkCount, "value", its.linkCount));
  text +=
      WriteElement("time", WriteValue(its, kCreateTime, "created", its.createTime.seconds) +
                               WriteValue(its, kModifyTime, "modified", its.modifyTime.seconds) +
                               WriteValue(its, kAccessTime, "accessed", its.accessTime.seconds) +
                               WriteValue(its, kChangeTime, "changed", its.changeTime.seconds));
  return text + "\t</entry>\r\n";
}

const ListingFormat kXmlListing = {kXmlContentType, WriteXmlHeader, WriteXmlEntry,
                                   "</directory>\r\n", /*showsAllTypes=*/true};
