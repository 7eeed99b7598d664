#include "tervak/oracle/oci_sql_info.h"
#include "tervak/oracle/ora_error.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/oranet/object_calls.h"
#include "tervak/runtime/hex.h"

namespace tervak {

String TOraRef::GetAsHex() const { return BinToHex(FRef.Value); }

void TOraRef::TakeHandle(TNetHandle& source) {
  Clear();
  FRef.Assign(dynamic_cast<TNetRef&>(source));
}

void TOraRef::Clear() {
  SetObjectType(nullptr);  // and with it the row
  FRef.Clear();
  FInvalid = false;
}

void TOraRef::SetIsNull(bool value) {
  if (value) Clear();
}

void TOraRef::Assign(TOraObject& source) {
  if (auto* ref = dynamic_cast<TOraRef*>(&source))
    TakeHandle(ref->FRef);
  else
    TOraObject::Assign(source);
}

void TOraRef::Pin() {
  if (GetIsNull()) throw Exception(u"OCIRef is not assigned");
  if (!Owner()) throw Exception(u"A REF can only be followed in the object that holds it");
  SetObjectType(nullptr);
  try {
    FInvalid = !FollowRef(*Owner());
  } catch (...) {
    SetObjectType(nullptr);
    throw;
  }
}

// The call interface cannot carry a REF, but the object with it.
bool TOraRef::FollowRef(TOraObject& holder) {
  const Ref<TOCISvcCtx> svcCtx(holder.OCISvcCtx());
  if (!svcCtx) throw Exception(u"OCISvcCtx is not defined");
  const TSQLInfo& names = OracleSQLInfo();
  const TNetTypeDescriptor& holderType = holder.ObjectType()->Descriptor();
  const TNetTypeAttribute& attribute = holderType.IsCollection()
                                           ? holderType.Element()
                                           : *holderType.Attributes.at(static_cast<size_t>(OwnerIndex()));
  const auto quoted = [&](const String& schema, const String& name) {
    return names.QuoteIfNeed(schema) + u"." + names.QuoteIfNeed(name);
  };
  const String place = holderType.IsCollection() ? u"(" + IntToStr(OwnerIndex() + 1) + u")"
                                                 : u"." + names.QuoteIfNeed(attribute.Name);
  const String block = u"declare h " + quoted(holderType.Schema, holderType.Name) +
                       u" := :h; begin select deref(h" + place + u") into :v from sys.dual; end;";

  SetObjectType(ObjectTypes().FindType(*svcCtx, quoted(attribute.TypeSchema, attribute.TypeName)).Get());
  holder.BeforeBind();
  const TObjectBind held(dynamic_cast<TNetObject&>(*ObjectOf(*holder.OCIHandlePtr()))), row(CheckAlloc());
  CallDirect(*svcCtx, [&](TNetSession& session) { RunBlock(session, block, {&held, &row}); }).Check();
  TOraObject::AfterFetch();
  return !TOraObject::GetIsNull();
}

}  // namespace tervak
