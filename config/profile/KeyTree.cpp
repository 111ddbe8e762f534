#include "config/profile/KeyTree.h"

#include <algorithm>
#include <ostream>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/FileOperations.h"

static bool CopyValue(VProfileKey& target, VProfileKey& source, const ProfileValueEntry& entry) {
  const wchar_t* name = entry.name.c_str();
  switch (entry.type) {
    case ProfileValueType::Number: {
      uint32_t number;
      return source.ReadDword(name, number) && target.WriteDword(name, number);
    }
    case ProfileValueType::String: {
      VUnicodeString text;
      return source.ReadString(name, text) && target.WriteString(name, text.c_str());
    }
    case ProfileValueType::Bytes: {
      std::vector<uint8_t> bytes;
      return source.ReadBinary(name, bytes) && target.WriteBinary(name, bytes);
    }
    case ProfileValueType::StringList: {
      VStringArray list;
      return source.ReadMultiString(name, list) && target.WriteMultiString(name, list);
    }
  }
  return false;
}

bool CopyKey(VProfileKey& target, VProfileKey& source) {
  for (const ProfileValueEntry& entry : source.ListValues()) {
    if (!CopyValue(target, source, entry)) return false;
  }
  return target.Save() && std::ranges::all_of(source.GetSubKeys(), [&](const auto& name) {
           return CopyKey(*target.OpenSubKey(name.c_str()), *source.OpenSubKey(name.c_str()));
         });
}

bool ClearKey(VProfileKey& key) {
  if (!key.IsWritable()) return false;
  for (const ProfileValueEntry& entry : key.ListValues()) key.DeleteValue(entry.name.c_str());
  return key.Save() && std::ranges::all_of(key.GetSubKeys(), [&](const auto& name) {
           return key.DeleteSubKey(name.c_str());
         });
}

static void DumpValue(VProfileKey& key, const wchar_t* name, std::wostream& out) {
  uint32_t number;
  VUnicodeString text;
  VStringArray list;
  if (key.ReadDword(name, number)) {
    out << L"D:" << number;
  } else if (key.ReadString(name, text)) {
    out << L"S:" << text << L' ';
  } else if (key.ReadMultiString(name, list)) {
    out << L"Z:";
    for (const VUnicodeString& item : list) out << item << L',';
  } else {
    out << L"Blob";
  }
}

static void Dump(VProfileKey& key, std::wostream& out, const std::wstring& indent) {
  const std::vector<ProfileValueEntry> values = key.ListValues();
  out << (values.empty() ? L"\n" : L" = \n");
  for (const ProfileValueEntry& entry : values) {
    out << indent << entry.name << L' ';
    DumpValue(key, entry.name.c_str(), out);
    out << L'\n';
  }
  if (!values.empty()) return;
  for (const VUnicodeString& name : key.GetSubKeys()) {
    out << indent << name;
    Dump(*key.OpenSubKey(name.c_str()), out, indent + L"  ");
  }
}

void DumpKey(VProfileKey& key, std::wostream& out) {
  Dump(key, out, L"  ");
}

bool CheckNameLength(std::wstring_view name, IReportMessageParams& report) {
  const bool fits = name.size() <= VGetMaxFileNameLength();
  report.Reset(fits ? 0 : msg::FileNameTooLong);
  return fits;
}
