#pragma once

#include <map>

#include "httpsd/text/AsciiText.h"

// The fields of a url-encoded body. Names match in any case; if one is repeated, its last value
// counts. Values are decoded and may hold NUL. The destructor wipes them: one may be a password.
class FormFieldMap {
 public:
  explicit FormFieldMap(std::string body);
  ~FormFieldMap();
  FormFieldMap(const FormFieldMap&) = delete;
  FormFieldMap& operator=(const FormFieldMap&) = delete;

  const std::string* Find(std::string_view name) const;  // null when it is absent

 private:
  std::map<std::string, std::string, Str::less_NoCase> fields_;
};
