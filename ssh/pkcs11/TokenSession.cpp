/*
 * Finds objects on a token and reads their attributes through the provider's function table.
 * FindKeyObject is a FindObjects that stops at one hit, and ReadAttribute takes the object numbers
 * that such searches give. A search that was started is closed before FindObjects returns, so the
 * calls can follow one another in the same session.
 */
#include "ssh/pkcs11/TokenSession.h"

namespace SSH2 {

using namespace cryptoki;

bool TokenSession::FindObjects(ObjectClass kind, const TokenBytes* id, size_t most,
                               std::vector<Number>& out, VReportMessageParams& error) const {
  TokenBytes wantedId = id ? *id : TokenBytes();
  Attribute pattern[] = {{AttributeType::Class, &kind, sizeof kind},
                         {AttributeType::Id, wantedId.data(), wantedId.size()}};
  // A null id searches by class alone; an empty one still counts as a condition.
  const Result started = functions->findObjectsInit(handle, pattern, id ? 2 : 1);
  if (!CheckCryptoki(steps->findInit, started, error)) return false;

  Result result = kOk;
  // The limit also counts what `out` held before the call.
  while (out.size() < most) {
    Number object = 0, found = 0;
    result = functions->findObjects(handle, &object, 1, &found);
    if (result != kOk || found == 0) break;
    out.push_back(object);
  }
  // Also after a failure: while a search is open, the session refuses other searches and signing.
  const Result ended = functions->findObjectsFinal(handle);
  return CheckCryptoki(steps->find, result, error) && CheckCryptoki(steps->findFinal, ended, error);
}

std::optional<Number> TokenSession::FindKeyObject(ObjectClass kind, const TokenBytes& id,
                                                  VReportMessageParams& error) const {
  std::vector<Number> objects;
  if (!FindObjects(kind, &id, 1, objects, error)) return {};
  if (!objects.empty()) return objects[0];
  // No call has failed here, so the error carries kOk.
  error = CryptokiError(steps->find, kOk);
  return {};
}

bool TokenSession::ReadAttribute(Number object, AttributeType type, TokenBytes& out,
                                 VReportMessageParams& error) const {
  // Without a buffer, the first call only tells the length.
  Attribute attribute{type, nullptr, 0};
  const Result result = functions->getAttributeValue(handle, object, &attribute, 1);
  if (result != kOk || attribute.length == kUnavailableLength) {
    error = CryptokiError(steps->attributeLength, result);
    return false;
  }
  out.resize(attribute.length);
  attribute.value = out.data();
  if (!CheckCryptoki(steps->attributeValue,
                     functions->getAttributeValue(handle, object, &attribute, 1), error)) {
    return false;
  }
  // The second call may tell a smaller length than the first; the bytes after it aren't part of
  // the value.
  if (attribute.length < out.size()) out.resize(attribute.length);
  return true;
}

}  // namespace SSH2
