/*
 * Declares the types, numbers and function table through which a PKCS #11 provider is called. The
 * provider is a separately built binary, so the order, width and layout of everything here must
 * agree with its own. A caller gets the table from GetFunctionList, initializes the library, opens
 * a session on a slot, and passes that session's handle to the calls for log-in, searches and
 * signatures. Searches and signatures are begun by an init call and then carried out by others.
 */
#pragma once

#include <cstdint>

// As much of the binary interface of PKCS #11 version 2 as Tervox calls.
namespace cryptoki {

using Number = unsigned long;  // results, handles, flags, types and lengths alike

// Both have all bits set, but one is compared with session handles and the other with attribute
// lengths.
inline constexpr Number kNoSession = ~Number{0}, kUnavailableLength = ~Number{0};
inline constexpr Number kLoginRequired = 0x4;  // a token's flag
inline constexpr Number kSerialSession = 0x4;
inline constexpr Number kNormalUser = 1;

// The fixed underlying type lets a Result hold any other number a provider returns, so a switch
// over these names needs a default.
enum Result : Number {
  kOk = 0,
  kGeneralError = 0x5,
  kMechanismInvalid = 0x70,
  kTokenNotRecognized = 0xE1,
  kUserAlreadyLoggedIn = 0x100,
  kAlreadyInitialized = 0x191,
};

enum class ObjectClass : Number { Certificate = 1, PublicKey = 2, PrivateKey = 3 };
enum class KeyType : Number { Rsa = 0, Dsa = 1, EllipticCurve = 3 };

enum class AttributeType : Number {
  Class = 0x0,
  Value = 0x11,
  Issuer = 0x81,
  SerialNumber = 0x82,
  KeyType = 0x100,
  Subject = 0x101,
  Id = 0x102,
  Sign = 0x108,
  Modulus = 0x120,
  PublicExponent = 0x122,
  Prime = 0x130,
  Subprime = 0x131,
  Base = 0x132,
  CurveParameters = 0x180,
  CurvePoint = 0x181,
};

// The two mechanisms with a SHA-2 name and Sha1Rsa hash the data in the token. For Rsa, Dsa and
// Ecdsa the caller does the hashing, and for Rsa it also puts the DigestInfo around the hash.
enum class MechanismType : Number {
  Rsa = 0x1,
  Sha1Rsa = 0x6,
  Dsa = 0x11,
  Sha256Rsa = 0x40,
  Sha512Rsa = 0x42,
  Ecdsa = 0x1041,
};

// With a null `value`, getAttributeValue only fills in `length`, so a caller can ask for the size,
// allocate and ask again.
struct Attribute {
  AttributeType type;
  void* value;
  Number length;
};

struct Mechanism {
  MechanismType type;
  void* parameter = nullptr;
  Number parameterLength = 0;
};

struct Version {
  uint8_t major, minor;
};

struct LibraryInfo {
  Version interfaceVersion;
  // The texts here and in TokenInfo are padded with blanks and have no terminating zero, so they
  // must be read by their array size.
  char manufacturer[32];
  Number flags;
  char description[32];
  Version libraryVersion;
};

struct TokenInfo {
  char label[32], manufacturer[32], model[16], serialNumber[16];
  Number flags;
  Number countsAndLimits[10];  // of sessions, PINs and memory
  Version hardwareVersion, firmwareVersion;
  char time[16];
};

using Notify = Result (*)(Number session, Number event, void* application);
using Uncalled = void (*)();

// The provider owns the list, which goes on behind the last entry named here.
struct Functions {
  // Functions are found by position alone. The entries of type Uncalled keep the places of
  // functions that aren't used, and an array stands for several in a row; dropping one would shift
  // all that follow.
  Version version;
  Result (*initialize)(void* arguments);
  Result (*finalize)(void* reserved);
  Result (*getInfo)(LibraryInfo* out);
  Uncalled getFunctionList;
  Result (*getSlotList)(uint8_t withTokenOnly, Number* slots, Number* count);
  Uncalled getSlotInfo;
  Result (*getTokenInfo)(Number slot, TokenInfo* out);
  Uncalled getMechanismList, getMechanismInfo, initToken, initPin, setPin;
  Result (*openSession)(Number slot, Number flags, void* application, Notify notify, Number* out);
  Result (*closeSession)(Number session);
  Uncalled closeAllSessions, getSessionInfo, getOperationState, setOperationState;
  // `pin` goes with its length and needs no terminating zero.
  Result (*login)(Number session, Number user, const char* pin, Number length);
  Result (*logout)(Number session);
  Uncalled createObject, copyObject, destroyObject, getObjectSize;
  Result (*getAttributeValue)(Number session, Number object, Attribute* attributes, Number count);
  Uncalled setAttributeValue;
  Result (*findObjectsInit)(Number session, Attribute* pattern, Number count);
  // Called between findObjectsInit and findObjectsFinal until `found` is 0, as one call returns
  // `room` handles at most.
  Result (*findObjects)(Number session, Number* objects, Number room, Number* found);
  Result (*findObjectsFinal)(Number session);
  Uncalled encrypting[4], decrypting[4], digesting[5];
  Result (*signInit)(Number session, Mechanism* mechanism, Number key);
  Result (*sign)(Number session, const uint8_t* data, Number length, uint8_t* out,
                 Number* outLength);
};

using GetFunctionList = Result(Functions** out);

}  // namespace cryptoki
