#pragma once

#include "config/profile/VProfile.h"

// Extensions of file names, written with or without a dot: «txt», «.txt». Entries with another dot
// or with a «*» aren't valid: the list keeps them, and they match nothing.
class ExtensionList {
 public:
  ExtensionList() = default;
  explicit ExtensionList(VStringArray entries);

  const VStringArray& GetEntries() const { return entries_; }
  // The entries that aren't valid, with ", " between them. «exe bat» and «exe;bat» are among them,
  // though they match names that end so: they were probably meant as two entries.
  const VUnicodeString& GetInvalidEntries() const { return invalid_; }

  bool IsEmpty() const { return extensions_.IsEmpty(); }  // of valid entries
  bool Contains(std::string_view extension) const;        // without its dot; ignores case
  VString Join() const;                                   // with ", " between them

  bool operator==(const ExtensionList& other) const { return entries_ == other.entries_; }

 private:
  VStringArray entries_;
  VArray<VString> extensions_;  // in UTF-8
  VUnicodeString invalid_;
};

using ProfileExtensionList = VProfile2<ExtensionList, VProfileParsedList<ExtensionList>>;
