#include "tervak/oranet/any_data.h"

#include "tervak/oranet/object_calls.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace {

struct TContentType {
  StringView Name;      // as GETTYPENAME has it, after "SYS."
  StringView Function;  // ACCESS... and CONVERT...
  uint16_t TypeCode;
  bool IsNational = false;
};
constexpr TContentType kTypes[] = {{u"VARCHAR2", u"VARCHAR2", OCI_TYPECODE_VARCHAR2},
                                   {u"NVARCHAR2", u"NVARCHAR2", OCI_TYPECODE_VARCHAR2, true},
                                   {u"CHAR", u"CHAR", OCI_TYPECODE_CHAR},
                                   {u"NCHAR", u"NCHAR", OCI_TYPECODE_CHAR, true},
                                   {u"NUMBER", u"NUMBER", OCI_TYPECODE_NUMBER},
                                   {u"DATE", u"DATE", OCI_TYPECODE_DATE},
                                   {u"RAW", u"RAW", OCI_TYPECODE_RAW},
                                   {u"BINARY_FLOAT", u"BFLOAT", OCI_TYPECODE_BFLOAT},
                                   {u"BINARY_DOUBLE", u"BDOUBLE", OCI_TYPECODE_BDOUBLE},
                                   {u"TIMESTAMP", u"TIMESTAMP", OCI_TYPECODE_TIMESTAMP},
                                   {u"TIMESTAMP_WITH_TIMEZONE", u"TIMESTAMPTZ", OCI_TYPECODE_TIMESTAMP_TZ},
                                   {u"TIMESTAMP_WITH_LTZ", u"TIMESTAMPLTZ", OCI_TYPECODE_TIMESTAMP_LTZ},
                                   {u"INTERVAL_YEAR_MONTH", u"INTERVALYM", OCI_TYPECODE_INTERVAL_YM},
                                   {u"INTERVAL_DAY_SECOND", u"INTERVALDS", OCI_TYPECODE_INTERVAL_DS},
                                   {u"CLOB", u"CLOB", OCI_TYPECODE_CLOB},
                                   {u"NCLOB", u"NCLOB", OCI_TYPECODE_CLOB, true},
                                   {u"BLOB", u"BLOB", OCI_TYPECODE_BLOB},
                                   {u"BFILE", u"BFILE", OCI_TYPECODE_BFILE}};

const TContentType* FindContent(const TNetTypeAttribute& attribute) {
  for (const TContentType& type : kTypes)
    if (type.TypeCode == attribute.TypeCode && type.IsNational == attribute.IsNational()) return &type;
  return nullptr;
}

// The value of a slot as a bind. Texts and bytes come and go through a buffer.
class TSlotBind {
 public:
  TSlotBind(TNetSlot& slot, const TNetTypeAttribute& attribute, bool isOutput)
      : FSlot(slot), FIsRaw(attribute.TypeCode == OCI_TYPECODE_RAW) {
    constexpr size_t kLongest = 32767;
    Bind.Indicator = &FNull;
    FNull = slot.IsNull() || isOutput ? -1 : 0;
    Bind.Form = attribute.IsNational() ? 2 : 1;
    if (auto* text = slot.As<TNetString>()) {
      if (isOutput) {
        FText.resize(kLongest * 2);
      } else if (FIsRaw) {
        const auto* bytes = static_cast<const uint8_t*>(text->GetPtr());
        if (text->GetSize()) FText.assign(bytes, bytes + text->GetSize());
      } else {
        const String wide = text->GetText();
        const auto* bytes = reinterpret_cast<const uint8_t*>(wide.data());
        FText.assign(bytes, bytes + wide.size() * 2);
      }
      FLength = static_cast<uint16_t>(FIsRaw ? FText.size() : FText.size() / 2);
      Bind.Type = FIsRaw ? otRaw : attribute.TypeCode == OCI_TYPECODE_CHAR ? otChar : otVarchar;
      Bind.Charset = FIsRaw ? csSession : csUtf16;
      Bind.Value = FText.data();
      Bind.Size = static_cast<uint32_t>(FText.size());
      Bind.Length = &FLength;
    } else if (slot.As<TNetHandle>()) {
      FHandle = HandleOf(slot.As<TNetHandle>());
      Bind.Value = &FHandle;
      Bind.Size = sizeof FHandle;
      Bind.Type = slot.As<TNetObject>() ? uint16_t{otNamedObject} : attribute.TypeCode;
    } else {
      Bind.Value = slot.ValuePtr();
      switch (attribute.TypeCode) {
        case OCI_TYPECODE_DATE:
          Bind.Type = otDate;
          Bind.Size = 7;
          break;
        case OCI_TYPECODE_BFLOAT:
          Bind.Type = otNativeFloat;
          Bind.Size = sizeof(float);
          break;
        case OCI_TYPECODE_BDOUBLE:
          Bind.Type = otNativeDouble;
          Bind.Size = sizeof(double);
          break;
        default:
          Bind.Type = otVarNum;
          Bind.Size = sizeof(TOCINumberValue);
      }
    }
  }
  void Finish() {  // after the value has come
    *FSlot.IndicatorPtr() = FNull;
    auto* const text = FSlot.As<TNetString>();
    if (!text || FNull) return;
    if (FIsRaw) return text->AssignText(FText.data(), FLength);
    text->SetText({reinterpret_cast<const char16_t*>(FText.data()), FLength});
  }

  TBind Bind;

 private:
  TNetSlot& FSlot;
  const bool FIsRaw;
  OCIHandle FHandle = nullptr;
  Bytes FText;
  uint16_t FLength = 0;
  int16_t FNull = -1;
};

}  // namespace

std::shared_ptr<TNetTypeDescriptor> AnyDataContent(TNetSession& session, uint16_t typecode, bool isNational,
                                                   const std::shared_ptr<TNetTypeDescriptor>& type) {
  auto content = std::make_shared<TNetTypeDescriptor>(session.Environment());
  auto attribute = std::make_unique<TNetTypeAttribute>(session.Environment());
  attribute->Name = u"VALUE";
  attribute->TypeCode = typecode;
  attribute->Form = isNational ? SQLCS_NCHAR : SQLCS_IMPLICIT;
  attribute->Size = typecode == OCI_TYPECODE_RAW ? 2000 : 4000;
  attribute->Scale = -127;
  attribute->Type = type;
  if (!type && !FindContent(*attribute)) return nullptr;
  content->TypeCode = OCI_TYPECODE_OBJECT;
  content->Schema = u"SYS.ANYDATA";  // no name of a schema
  content->Name = type ? type->Schema + u"." + type->Name : String(FindContent(*attribute)->Name);
  content->Attributes.push_back(std::move(attribute));
  return session.KeepType(std::move(content));
}

std::unique_ptr<TNetObject> ReadAnyData(TNetSession& session, TNetObject& data) {
  if (data.IsNull()) return nullptr;
  char16_t name[262];
  uint16_t length = 0;
  int16_t isNull = -1;
  TBind nameBind;
  nameBind.Type = otVarchar;
  nameBind.Value = name;
  nameBind.Size = sizeof name;
  nameBind.Length = &length;
  nameBind.Indicator = &isNull;
  nameBind.Charset = csUtf16;
  const TObjectBind dataBind(data);
  RunBlock(session, u"declare v sys.anydata := :data; begin :name := v.gettypename(); end;",
           {&dataBind, &nameBind});

  const StringView typeName(name, isNull ? 0 : length);
  const size_t dot = typeName.find(u'.');
  if (dot == StringView::npos) throw TNetError(22625, u"ORA-22625: OCIAnyData is not well-formed");
  const String schema(typeName.substr(0, dot)), own(typeName.substr(dot + 1));
  const TContentType* found = nullptr;
  for (const TContentType& type : kTypes)
    if (schema == u"SYS" && type.Name == own) found = &type;
  std::shared_ptr<TNetTypeDescriptor> named;
  if (!found && !(named = session.GetTypeDescriptor(schema, own)))
    throw TNetError(22303, Format(u"ORA-22303: type \"%s\".\"%s\" not found", schema, own));
  const auto content = found ? AnyDataContent(session, found->TypeCode, found->IsNational, nullptr)
                             : AnyDataContent(session, named->TypeCode, false, named);

  auto value = content->CreateInstance();
  TNetSlot& slot = *value->SlotAt(0);
  TSlotBind valueBind(slot, *content->Attributes[0], true);
  const String call =
      found ? u":value := v.access" + String(found->Function) + u"();"
            : String(u"r := v.get") + (named->IsCollection() ? u"collection" : u"object") + u"(:value);";
  RunBlock(session, u"declare v sys.anydata := :data; r pls_integer; begin " + call + u" end;",
           {&dataBind, &valueBind.Bind});
  valueBind.Finish();
  value->Indicator = 0;
  return value;
}

void WriteAnyData(TNetSession& session, TNetObject& content, TNetObject& data) {
  const TNetTypeAttribute& attribute = *content.Type()->Attributes[0];
  const TContentType* const type = attribute.Type ? nullptr : FindContent(attribute);
  const String function = type                             ? String(type->Function)
                          : attribute.Type->IsCollection() ? String(u"collection")
                                                           : String(u"object");
  TSlotBind valueBind(*content.SlotAt(0), attribute, false);
  const TObjectBind dataBind(data);
  RunBlock(session, u"begin :data := sys.anydata.convert" + function + u"(:value); end;",
           {&dataBind, &valueBind.Bind});
}

}  // namespace tervak
