#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "ssh/pkcs11/Cryptoki.h"

namespace SSH2 {

// Names a call of the provider in error messages. Users quote these numbers, so they are fixed.
struct CryptokiStep {
  const char* file;
  int number;
};

namespace token_step {
inline constexpr const char* kFile = "Pkcs11Private";
inline constexpr CryptokiStep kCountSlots{kFile, 155}, kNoSlots{kFile, 160}, kListSlots{kFile, 166},
    kTokenInfo{kFile, 194}, kOpenSession{kFile, 202}, kFunctionList{kFile, 347}, kLogin{kFile, 486},
    kInitialize{kFile, 565}, kLibraryInfo{kFile, 568};
}  // namespace token_step

namespace key_step {
inline constexpr const char* kFile = "Pkcs11Certificate";
inline constexpr CryptokiStep kSignInit{kFile, 845}, kSignatureLength{kFile, 868},
    kSign{kFile, 888};
}  // namespace key_step

// Searches and reads of attributes are made both for the walk over the tokens and for a key.
struct ObjectSteps {
  CryptokiStep findInit, find, findFinal, attributeLength, attributeValue;
};
inline constexpr ObjectSteps kTokenObjectSteps = {{token_step::kFile, 599},
                                                  {token_step::kFile, 605},
                                                  {token_step::kFile, 627},
                                                  {token_step::kFile, 832},
                                                  {token_step::kFile, 838}};
inline constexpr ObjectSteps kKeyObjectSteps = {{key_step::kFile, 1102},
                                                {key_step::kFile, 1113},
                                                {key_step::kFile, 1131},
                                                {key_step::kFile, 1158},
                                                {key_step::kFile, 1177}};

const char* CkrErrorName(cryptoki::Number result);  // «CKR_PIN_INCORRECT»
VReportMessageParams CryptokiError(CryptokiStep step, cryptoki::Result result);

// True for success; any other result is put in `error`.
bool CheckCryptoki(CryptokiStep step, cryptoki::Result result, VReportMessageParams& error);

}  // namespace SSH2
