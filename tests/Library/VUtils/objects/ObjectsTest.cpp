/*
 * Checks reference counting across the interfaces of one object, and a byte buffer whose lengths
 * must not overflow. The object under test counts its destructions in a variable of the test, so a
 * step can tell whether the last reference is gone. Pointers to different interfaces feed one
 * count, whichever of them is released last.
 */
#include <gtest/gtest.h>

#include <new>
#include <stdexcept>
#include <string>

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/objects/VUnknownPointer.h"

class IFirst : public IUnknown {
 public:
  virtual int First() const = 0;
};
class ISecond : public IUnknown {
 public:
  static constexpr InterfaceId kInterfaceId = {1, 2, 3, {4}};
  virtual int Second() const = 0;
};
namespace Interface {
class Both : public IFirst, public ISecond {};
}  // namespace Interface

class Both : public VUnknown<Interface::Both> {
 public:
  explicit Both(int* destroyed, VUnknownPointer<IFirst>* holder = nullptr)
      : destroyed_(destroyed), holder_(holder) {}
  ~Both() override {
    ++*destroyed_;
    if (holder_) holder_->Release();
  }
  uint32_t QueryInterface(const InterfaceId& id, void** out) override {
    if (!VIsEqualGuid(id, ISecond::kInterfaceId)) return kNoSuchInterface;
    // The pointer handed out carries a reference of its own, which the receiver has to release.
    AddRef();
    *out = static_cast<ISecond*>(this);
    return 0;
  }
  int First() const override { return 1; }
  int Second() const override { return 2; }

 private:
  int* const destroyed_;
  VUnknownPointer<IFirst>* const holder_;
};

TEST(Objects, InterfacesOfOneObjectShareItsCount) {
  int destroyed = 0;
  VUnknownPointer<IFirst> first = MakeObject<Both>(&destroyed);
  VUnknownPointer<ISecond> second = QueryFor<ISecond>(first.Get());
  ASSERT_TRUE(second);
  EXPECT_EQ(second->Second(), 2);
  first.Release();
  EXPECT_EQ(destroyed, 0);
  second.Release();
  EXPECT_EQ(destroyed, 1);
  // The buffer doesn't offer this interface, so the query yields an empty pointer.
  EXPECT_FALSE(QueryFor<ISecond>(MakeObject<VBasicBuffer>(0).Get()));
}

TEST(Objects, HolderKeepsWhatItIsGivenAgain) {
  int destroyed = 0;
  VUnknownPointer<IFirst> holder;
  // Its destructor reaches back into the holder, which must be empty by then.
  holder = MakeObject<Both>(&destroyed, &holder);
  IFirst* const object = holder.Get();
  holder = object;
  const auto second = VUnknownPointer<IFirst>::Retain(object);
  // `holder` and `second` own one reference each, so another makes 3. `second` still keeps the
  // object alive after `holder` lets go.
  EXPECT_EQ(object->AddRef(), 3);
  EXPECT_EQ(object->Release(), 2);
  holder.Release();
  EXPECT_EQ(destroyed, 0);
}

TEST(BasicBuffer, AppendsItsOwnBytes) {
  VBasicBuffer buffer("abc", 3);
  buffer.Append(buffer.GetData(), 3);
  buffer.Append(nullptr, 0, 10);
  // 3 + 3 bytes in use plus 10 spare make 16, which leaves room for the next 6.
  EXPECT_EQ(buffer.GetCapacity(), 16u);
  buffer.Append(buffer.GetData(), 6);
  EXPECT_EQ(std::string(static_cast<char*>(buffer.GetData()), buffer.GetDataLength()),
            "abcabcabcabc");
  EXPECT_THROW(buffer.SetDataLength(17), std::overflow_error);
}

TEST(BasicBuffer, LengthsDoNotWrap) {
  VBasicBuffer buffer("abc", 3);
  EXPECT_THROW(buffer.Append(nullptr, SIZE_MAX), std::bad_alloc);
  // Added up carelessly, 4 + (SIZE_MAX - 3) wraps to 0, and the request would seem to fit the 3
  // bytes at hand.
  EXPECT_THROW(buffer.Append(nullptr, 4, SIZE_MAX - 3), std::bad_alloc);
  EXPECT_EQ(buffer.GetCapacity(), 3u);
  EXPECT_EQ(buffer.GetDataLength(), 3u);
}
