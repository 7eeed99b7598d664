#pragma once

#include "tervak/oracle/ora_data_types.h"
#include "tervak/oracle/ora_error.h"
#include "tervak/oranet/net_session.h"
#include "tervak/recordstore/object_type.h"

namespace tervak {

// Object types work on the network client's own values, past the call table, so they need its session.
// "Object types need Direct mode"
TNetSession& DirectSession(const TOCISvcCtx& svcCtx);
// Does `call(session)`; the result has what it threw.
template <class F>
TOCIResult CallDirect(TOCISvcCtx& svcCtx, F&& call) {
  TNetSession& session = DirectSession(svcCtx);
  return CallServer(svcCtx, [&] {
    return Guarded(dynamic_cast<TNetErrorHandle*>(ObjectOf(svcCtx.hOCIError())), [&] {
      call(session);
      return OCI_SUCCESS;
    });
  });
}

// A type of the server: its attributes with the types that values have in records and fields. It stays usable
// when its connection is gone.
class TOraType : public TObjectType {
 public:
  TNetTypeDescriptor& Descriptor() const { return *FDescriptor; }
  uint16_t TypeCode() const { return FDescriptor->TypeCode; }

 protected:
  TOraType(Ref<TOCIEnvironment> environment, std::shared_ptr<TNetTypeDescriptor> descriptor)
      : FEnvironment(std::move(environment)), FDescriptor(std::move(descriptor)) {}

 private:
  friend class TObjectTypes;
  void Describe(TOCISvcCtx& svcCtx);
  void MapAttributeType(TOCISvcCtx& svcCtx, TAttribute& attribute, const TNetTypeAttribute& described);

  Ref<TOCIEnvironment> FEnvironment;  // must outlive the descriptor and all values
  std::shared_ptr<TNetTypeDescriptor> FDescriptor;
};

// Every described type, once a connection. Any thread may ask.
class TObjectTypes {
 public:
  // Asks the server when the type is new, or has changed since. Raises its error for an unknown name.
  Ref<TOraType> FindType(TOCISvcCtx& svcCtx, const String& name);
  Ref<TOraType> FindType(TOCISvcCtx& svcCtx, std::shared_ptr<TNetTypeDescriptor> descriptor);
  void ClearTypes(const TOCISvcCtx& svcCtx);  // values and fields may still hold them

 private:
  struct TItem {
    const TOCISvcCtx* SvcCtx;
    Ref<TOraType> Type;
  };
  TCriticalSection FLock;
  std::vector<TItem> FItems;
};
TObjectTypes& ObjectTypes();

}  // namespace tervak
