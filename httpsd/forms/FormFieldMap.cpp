#include "httpsd/forms/FormFieldMap.h"

#include <algorithm>
#include <cstring>

#include "httpsd/text/UrlText.h"

static void Wipe(std::string& text) {
  explicit_bzero(text.data(), text.size());
}

FormFieldMap::FormFieldMap(std::string body) {
  std::ranges::replace(body, '+', ' ');
  // Limited, because clients without a log-in may send forms, too. The browser client's forms have
  // a handful of fields.
  constexpr size_t kMostFields = 100;
  for (std::optional<std::string_view> rest = body; rest && fields_.size() < kMostFields;) {
    const auto [piece, next] = Str::Cut(*rest, '&');
    const auto [name, value] = Str::Cut(piece, '=');
    fields_[std::string(name)] = PercentDecode(value.value_or(""));
    rest = next;
  }
  Wipe(body);
}

FormFieldMap::~FormFieldMap() {
  for (auto& [name, value] : fields_) Wipe(value);
}

const std::string* FormFieldMap::Find(std::string_view name) const {
  const auto found = fields_.find(name);
  return found == fields_.end() ? nullptr : &found->second;
}
