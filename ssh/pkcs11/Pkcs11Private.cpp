#include "ssh/pkcs11/Pkcs11Private.h"

#include <map>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/VSharedLibrary.h"
#include "Library/VUtils/text/Encoding.h"
#include "ssh/pkcs11/Pkcs11Messages.h"

namespace SSH2 {

using namespace cryptoki;

// How many connections use each provider. It is known by its function list, as two paths may lead
// to one library.
static std::map<const Functions*, int>& GetProviderUseCounts() {
  static std::map<const Functions*, int> counts;
  return counts;
}

Pkcs11Private::~Pkcs11Private() {
  CloseSession();
  if (!isCounted_ || --GetProviderUseCounts()[session_.functions] > 0) return;
  GetProviderUseCounts().erase(session_.functions);
  session_.functions->finalize(nullptr);
}

bool Pkcs11Private::Check(CryptokiStep step, Result result) {
  return CheckCryptoki(step, result, lastError_);
}

// ---- The provider. ----

bool Pkcs11Private::Load(const wchar_t* providerPath) {
  GetFunctionList* getFunctionList = nullptr;
  const VLibrarySymbol symbols[] = {{&getFunctionList, "C_GetFunctionList"}};
  lastError_ = VLoadSharedLibrary(providerPath, symbols);
  Functions* functions = nullptr;
  if (lastError_ != 0 || !Check(token_step::kFunctionList, getFunctionList(&functions)))
    return false;

  session_.functions = functions;
  const bool isFirstUse = !GetProviderUseCounts().contains(functions);
  if (Initialize()) return true;
  // If other connections use the provider, it works, and the exact error tells more.
  if (isFirstUse) lastError_.Reset(msg::TokenStoreInaccessible);
  return false;
}

bool Pkcs11Private::Initialize() {
  const Result result = session_.functions->initialize(nullptr);
  if (result != kAlreadyInitialized && !Check(token_step::kInitialize, result)) return false;
  ++GetProviderUseCounts()[session_.functions];
  isCounted_ = true;
  LibraryInfo info;
  return Check(token_step::kLibraryInfo, session_.functions->getInfo(&info)) && ReadSlots() &&
         OpenNextToken();
}

bool Pkcs11Private::ReadSlots() {
  const auto list = session_.functions->getSlotList;
  Number count = 0;
  if (!Check(token_step::kCountSlots, list(/*withTokenOnly=*/true, nullptr, &count))) return false;
  if (count == 0) return Check(token_step::kNoSlots, kGeneralError);
  slots_.resize(count);
  if (!Check(token_step::kListSlots, list(true, slots_.data(), &count))) return false;
  slots_.resize(count);
  return true;
}

// ---- The tokens. ----

void Pkcs11Private::CloseSession() {
  certificates_.clear();
  certificatesTaken_ = 0;
  const Number handle = std::exchange(session_.handle, kNoSession);
  if (handle == kNoSession) return;
  session_.functions->logout(handle);
  session_.functions->closeSession(handle);
}

bool Pkcs11Private::OpenNextToken() {
  constexpr Notify kIgnore = [](Number, Number, void*) { return kOk; };
  while (nextSlot_ < slots_.size()) {
    CloseSession();
    const Number slot = slots_[nextSlot_++];
    TokenInfo info{};
    if (!Check(token_step::kTokenInfo, session_.functions->getTokenInfo(slot, &info))) return false;
    tokenFlags_ = info.flags;
    Number handle = kNoSession;
    const Result result =
        session_.functions->openSession(slot, kSerialSession, nullptr, kIgnore, &handle);
    if (result == kTokenNotRecognized) continue;  // a blank one
    if (!Check(token_step::kOpenSession, result)) return false;
    session_.handle = handle;
    return FindCertificates();
  }
  lastError_.Reset(msg::ObjectNotFound);
  return false;
}

bool Pkcs11Private::Login(const wchar_t* pin) {
  VString utf8("", StringMode::Secure);
  VTryUnicodeToUTF8(pin ? pin : L"", utf8);
  const Result result =
      session_.functions->login(session_.handle, kNormalUser, utf8.c_str(), utf8.length());
  return result == kUserAlreadyLoggedIn || Check(token_step::kLogin, result);
}

// ---- The certificates of a token. ----

bool Pkcs11Private::FindCertificates() {
  std::vector<Number> objects;
  if (!session_.FindObjects(ObjectClass::Certificate, nullptr, SIZE_MAX, objects, lastError_)) {
    return false;
  }
  for (const Number object : objects) {
    CertificateObject found{object, {}, {}};
    if (!session_.ReadAttribute(object, AttributeType::Id, found.id, lastError_) ||
        !session_.ReadAttribute(object, AttributeType::Value, found.der, lastError_)) {
      return false;
    }
    certificates_.push_back(std::move(found));
  }
  return true;
}

bool Pkcs11Private::NextCertificate() {
  while (certificatesTaken_ == certificates_.size()) {
    if (!OpenNextToken()) return false;
  }
  ++certificatesTaken_;
  return true;
}

const CertificateObject* Pkcs11Private::GetCurrentCertificate() const {
  return certificatesTaken_ > 0 ? &certificates_[certificatesTaken_ - 1] : nullptr;
}

}  // namespace SSH2
