#include "ssh/algorithms/AlgorithmSupport.h"

#include "Library/VUtils/objects/VUnknown.h"

namespace SSH {

namespace {

using enum AlgorithmClass;

int AdjustFilter(AlgorithmClass kind, int filter) {
  if (kind == Kex) return filter | kWithoutNone;
  return kind == Hash ? filter & ~kWithoutNone : filter;
}

class AlgorithmSupport final : public VUnknown<IAlgorithmSupport> {
 public:
  explicit AlgorithmSupport(bool isSsh1) : isSsh1_(isSsh1) {}

  int GetProtocolVersion() const override { return isSsh1_ ? 1 : 2; }

  bool ValidateList(AlgorithmClass kind, const VString& list, VString& names) const override {
    return ValidateAlgorithmList(list, names, GetTable(kind));
  }
  bool DescribeList(AlgorithmClass kind, const VString& list, VString& text) const override {
    if (isSsh1_ && (kind == ServerHostKey || kind == ServerUserKey)) return false;
    return DescribeAlgorithmList(list, text, GetTable(kind));
  }
  VString GetNames(AlgorithmClass kind, int filter) const override {
    return JoinEnabledNames(GetTable(kind), AdjustFilter(kind, filter));
  }
  VString GetDisplayNames(AlgorithmClass kind, int filter) const override {
    const int options = kind == Kex || kind == Cipher || kind == Mac ? kWithWireNames : 0;
    return JoinEnabledDisplayNames(GetTable(kind), AdjustFilter(kind, filter), options);
  }

 private:
  const AlgorithmTable& GetTable(AlgorithmClass kind) const {
    const AlgorithmTables& tables =
        isSsh1_ ? SSH1::GetAlgorithmTables() : SSH2::GetAlgorithmTables();
    switch (kind) {
      case Kex:
        return tables.kex;
      case Cipher:
        return tables.cipher;
      case Mac:
        return tables.mac;
      case Compression:
        return tables.compression;
      case AuthMethod:
        return tables.authMethod;
      case Hash:
        return tables.hash;
      case ServerHostKey:
        return tables.serverHostKey;
      case ServerUserKey:
        return tables.serverUserKey;
      case ClientUserKey:
        return tables.clientUserKey;
      case ClientHostKey:
        break;
    }
    return tables.clientHostKey;
  }

  const bool isSsh1_;
};

}  // namespace

VUnknownPointer<IAlgorithmSupport> CreateAlgorithmSupport(int protocol) {
  return MakeObject<AlgorithmSupport>(protocol == 1);
}

}  // namespace SSH
