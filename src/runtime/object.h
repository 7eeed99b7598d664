// Objects whose construction and destruction call overridden operations.
//
// The constructor of a TObject only sets fields. What else making it takes stands in AfterConstruction()
// (an override calls its base's first), and what ending it takes in BeforeDestruction() (its base's last).
// Made<T> calls both; nothing else can be instantiated. When AfterConstruction() throws,
// BeforeDestruction() runs on the half-built object and must cope.
#pragma once

#include <type_traits>
#include <typeinfo>
#include <utility>

#include "tervak/runtime/exceptions.h"

namespace tervak {

class TObject {
 public:
  TObject(const TObject&) = delete;
  TObject& operator=(const TObject&) = delete;
  virtual ~TObject() = default;

 protected:
  TObject() = default;
  virtual void AfterConstruction() {}
  virtual void BeforeDestruction() noexcept {}

 private:
  template <class T>
  friend class Made;
  virtual void MakeWithNew() = 0;
};

template <class T>
class Made final : public T {
 public:
  template <class... A>
  explicit Made(A&&... args) : T(std::forward<A>(args)...) {
    try {
      this->AfterConstruction();
    } catch (...) {
      this->BeforeDestruction();
      throw;
    }
  }
  ~Made() override { this->BeforeDestruction(); }

 private:
  void MakeWithNew() override {}
};

String ClassName(const TObject& object);  // "TField": for messages, never to compare

template <class T>
using Own = std::unique_ptr<T>;

template <class T, class... A>
Own<T> New(A&&... args) {
  return Own<T>(new Made<T>(std::forward<A>(args)...));
}

// A class as a value: one constant record a class, compared by address.
//   const ClassRecord<TShape, int> TCircle::Class{"TCircle", &TShape::Class, MakerOf<TCircle, TShape, int>};
// A family that is asked questions without an object derives its record from ClassRecord and adds them.
template <class Base, class... Args>
struct ClassRecord {
  const char* Name;
  const ClassRecord* Parent;
  Own<Base> (*Make)(Args...);  // null for an abstract class
};

template <class T, class Base, class... Args>
Own<Base> MakerOf(Args... args) {
  return New<T>(std::forward<Args>(args)...);
}

template <class Base, class... Args>
class ClassRef {
 public:
  using Record = ClassRecord<Base, Args...>;
  ClassRef() = default;
  ClassRef(const Record* record) : FRecord(record) {}

  explicit operator bool() const { return FRecord != nullptr; }
  bool operator==(const ClassRef&) const = default;
  const char* Name() const { return FRecord->Name; }
  bool InheritsFrom(ClassRef ancestor) const {
    for (const Record* r = FRecord; r; r = r->Parent)
      if (r == ancestor.FRecord) return true;
    return false;
  }
  Own<Base> Make(Args... args) const { return FRecord->Make(std::forward<Args>(args)...); }
  const Record* Get() const { return FRecord; }

 private:
  const Record* FRecord = nullptr;
};

// An object with several holders. It is made by NewShared<T>, which returns the Ref that holds the first
// count, and ends with the last one.
class TSharedObject : public TObject {
 public:
  void AddRef() noexcept { __atomic_add_fetch(&FRefCount, 1, __ATOMIC_RELAXED); }
  void Release() noexcept {
    if (__atomic_sub_fetch(&FRefCount, 1, __ATOMIC_ACQ_REL) == 0) delete this;
  }
  int RefCount() const noexcept { return __atomic_load_n(&FRefCount, __ATOMIC_ACQUIRE); }
  virtual void Disconnect() {}  // gives up what the object holds on a server

 private:
  int FRefCount = 1;
};

template <class T>
class Ref {
 public:
  Ref() = default;
  Ref(std::nullptr_t) {}
  explicit Ref(T* object) : FObject(object) {  // adds a count
    if (FObject) FObject->AddRef();
  }
  Ref(const Ref& other) : Ref(other.FObject) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> Ref(const Ref<U>& other) : Ref(other.Get()) {}
  Ref(Ref&& other) noexcept : FObject(std::exchange(other.FObject, nullptr)) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> Ref(Ref<U>&& other)
  noexcept : FObject(other.Detach()) {}
  Ref& operator=(Ref other) noexcept {
    std::swap(FObject, other.FObject);
    return *this;
  }
  ~Ref() {
    if (FObject) FObject->Release();
  }

  T* Get() const { return FObject; }
  T* operator->() const { return FObject; }
  T& operator*() const { return *FObject; }
  explicit operator bool() const { return FObject != nullptr; }
  friend bool operator==(const Ref& a, const Ref& b) { return a.FObject == b.FObject; }

  // Move a count into and out of a record buffer, the only place for bare counted pointers.
  [[nodiscard]] T* Detach() { return std::exchange(FObject, nullptr); }
  static Ref Adopt(T* object) {
    Ref ref;
    ref.FObject = object;
    return ref;
  }

 private:
  T* FObject = nullptr;
};

template <class T, class... A>
Ref<T> NewShared(A&&... args) {
  return Ref<T>::Adopt(new Made<T>(std::forward<A>(args)...));
}

}  // namespace tervak
