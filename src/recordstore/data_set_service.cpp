#include "tervak/recordstore/data_set_service.h"

#include "tervak/common/decimals.h"
#include "tervak/recordstore/mem_data_set.h"
#include "tervak/recordstore/xml_writer.h"
#include "tervak/runtime/hex.h"

namespace tervak {

TDataSetUpdater::TDataSetUpdater(TDataSetService& service) : FService(service), FDataSet(service.DataSet()) {}

void TDataSetService::AfterConstruction() {
  TObject::AfterConstruction();
  CreateDataSetUpdater();
}

void TDataSetService::BeforeDestruction() noexcept {
  FUpdater.reset();
  TObject::BeforeDestruction();
}

void TDataSetService::CreateDataSetUpdater() { SetUpdater(New<TDataSetUpdater>(*this)); }
void TDataSetService::SetUpdater(Own<TDataSetUpdater> updater) { FUpdater = std::move(updater); }

bool TDataSetService::SetProp(int, const Variant&) { AssertionFailed("Unknown property"); }
bool TDataSetService::GetProp(int, Variant&) { AssertionFailed("Unknown property"); }

void TDataSetService::LinkFieldDescs() {
  if (FDataSet.DefaultFields()) return;
  for (TFieldDesc* desc : FDataSet.Data()->Fields())
    desc->HasDataSetField =
        FDataSet.FindField(desc->HasParent() ? desc->ActualName() : desc->Name()) != nullptr;
}

void TDataSetService::InitFieldDef(const TFieldDef& def) {
  TField* field = FDataSet.FindField(def.Name);
  const TFieldDesc* desc = field ? FDataSet.Data()->FindField(def.Name) : nullptr;
  if (!desc) return;
  const int digits = desc->Length;
  if (def.DataType == ftSmallint || def.DataType == ftInteger || def.DataType == ftLargeint) {
    auto* number = dynamic_cast<TIntegralField*>(field);
    Assert(number != nullptr, "The field is no integer field");
    // A column with more digits than the type holds has no range of its own.
    if (digits < 1 || digits > (def.DataType == ftLargeint ? 18 : 9)) return;
    number->MaxValue = 1;
    for (int i = 0; i < digits; ++i) number->MaxValue *= 10;
    number->MaxValue -= 1;
    number->MinValue = -number->MaxValue;
  } else if (def.DataType == ftFloat && digits >= 1 && digits <= 15) {
    auto* number = dynamic_cast<TRealField*>(field);
    Assert(number != nullptr, "The field is no float field");
    const double unit = 1 / Power10(desc->Scale);
    number->Precision = digits;
    number->MaxValue = Power10(static_cast<unsigned>(digits)) * unit - unit;
    number->MinValue = -number->MaxValue;
  }
}

// --- XML

void TDataSetService::WriteFieldXMLType(TField& field, const TFieldDesc& desc, const String&,
                                        XmlTextWriter& writer) {
  enum : unsigned {
    MaxSize = 1,
    MaxLength = 2,
    MaxLong = 4,
    MaxGuid = 8,
    Scale = 16,
    Precision = 32,
    Long = 64
  };
  struct Row {
    TDataTypeCode Type;
    const char16_t *XmlType, *DbType;
    unsigned Parts;
    int FixedPrecision = 0;
  };
  static constexpr Row rows[] = {
      {dtUnknown, u"string", nullptr, 0},
      {dtVariant, u"string", nullptr, 0},
      {dtString, u"string", u"str", MaxLength | Long},
      {dtExtString, u"string", u"str", MaxLength | Long},
      {dtWideString, u"string", nullptr, MaxLength | Long},
      {dtExtWideString, u"string", nullptr, MaxLength | Long},
      {dtMemo, u"string", u"str", MaxLong | Long},
      {dtWideMemo, u"string", nullptr, MaxLong | Long},
      {dtInt8, u"i1", nullptr, MaxSize | Precision},
      {dtInt16, u"i2", nullptr, MaxSize | Precision, 5},
      {dtInt32, u"int", nullptr, MaxSize | Precision, 10},
      {dtInt64, u"i8", nullptr, MaxSize | Precision, 19},
      {dtUInt8, u"ui1", nullptr, MaxSize | Precision},
      {dtUInt16, u"ui2", nullptr, MaxSize | Precision},
      {dtUInt32, u"ui4", nullptr, MaxSize | Precision},
      {dtUInt64, u"ui8", nullptr, MaxSize | Precision, 19},
      {dtSingle, u"float", nullptr, MaxSize | Precision},
      {dtFloat, u"float", nullptr, MaxSize | Precision},
      {dtExtended, u"float", nullptr, MaxSize | Precision},
      {dtCurrency, u"number", u"currency", MaxSize | Precision},
      {dtBCD, u"number", u"currency", MaxSize | Precision},
      {dtFMTBCD, u"number", u"numeric", MaxSize | Scale | Precision},
      {dtDate, u"date", nullptr, MaxSize | Scale | Precision},
      {dtTime, u"time", nullptr, MaxSize | Scale | Precision},
      {dtDateTime, u"datetime", u"variantdate", MaxSize | Scale | Precision},
      {dtSQLTimeStamp, u"datetime", u"timestamp", MaxSize | Scale | Precision},
      {dtBoolean, u"boolean", nullptr, MaxSize},
      {dtBytes, u"bin.hex", nullptr, MaxLength | Long},
      {dtVarBytes, u"bin.hex", nullptr, MaxLength | Long},
      {dtExtVarBytes, u"bin.hex", nullptr, MaxLength | Long},
      {dtBlob, u"bin.hex", nullptr, MaxLong | Long},
      {dtGuid, u"uuid", nullptr, MaxGuid},
  };
  const TDataTypeCode type = desc.DataType();
  const Row* row =
      std::find_if(std::begin(rows), std::end(rows), [&](const Row& r) { return r.Type == type; });
  if (row == std::end(rows)) DatabaseError(u"Data type is not supported", &FDataSet);

  // Text columns name their database type behind the length, the others in front of it.
  const bool text = row->Parts & (MaxLength | MaxLong);
  const bool real = type == dtSingle || type == dtFloat || type == dtExtended;
  const bool r4 = real && desc.Length <= 7 && desc.Size <= 4;
  writer.WriteAttributeString(u"dt:type", r4 ? u"r4" : row->XmlType);
  if (row->DbType && !text) writer.WriteAttributeString(u"rs:dbtype", row->DbType);
  if (row->Parts & MaxSize) writer.WriteAttributeString(u"dt:maxLength", IntToStr(r4 ? 4 : desc.Size));
  if (row->Parts & MaxLength) {
    // Of text the characters count, not the bytes of its slot.
    const int length = field.IsText() && field.Size() > 0 ? field.Size() : desc.Length;
    writer.WriteAttributeString(u"dt:maxLength", IntToStr(length));
  }
  if (row->Parts & MaxLong) writer.WriteAttributeString(u"dt:maxLength", u"2147483647");
  if (row->Parts & MaxGuid) writer.WriteAttributeString(u"dt:maxLength", u"38");
  if (row->DbType && text) writer.WriteAttributeString(u"rs:dbtype", row->DbType);
  if (row->Parts & Long && field.IsBlob() && !desc.Fixed) writer.WriteAttributeString(u"rs:long", u"true");
  if (row->Parts & Scale) writer.WriteAttributeString(u"rs:scale", IntToStr(desc.Scale));
  if (row->Parts & Precision)
    writer.WriteAttributeString(u"rs:precision",
                                IntToStr(row->FixedPrecision ? row->FixedPrecision : desc.Length));

  if (desc.Fixed && type != dtUnknown && type != dtVariant)
    writer.WriteAttributeString(u"rs:fixedlength", u"true");
  if (field.Required && !field.ReadOnly) writer.WriteAttributeString(u"rs:maybenull", u"false");
}

void TDataSetService::WriteFieldXMLAttributes(TField& field, const TFieldDesc& desc, const String& name,
                                              XmlTextWriter& writer) {
  writer.WriteAttributeString(u"name", name.empty() ? desc.Name() : name);
  if (!name.empty()) writer.WriteAttributeString(u"rs:name", desc.Name());
  writer.WriteAttributeString(u"rs:number", IntToStr(desc.FieldNo));
  if (!field.Required && !field.ReadOnly) writer.WriteAttributeString(u"rs:nullable", u"true");
  if (!field.ReadOnly) writer.WriteAttributeString(u"rs:writeunknown", u"true");
  if (!desc.ActualName().empty()) writer.WriteAttributeString(u"rs:basecolumn", desc.ActualName());
  if (desc.IsKey) writer.WriteAttributeString(u"rs:keycolumn", u"true");
  const TFieldDesc* column = FDataSet.GetFieldDesc(field);
  if (column && column->IsAutoIncrement) writer.WriteAttributeString(u"rs:autoincrement", u"true");
}

String TDataSetService::GetFieldXMLValue(TField& field, const TFieldDesc& desc) {
  TFormatSettings settings = FormatSettings;
  settings.DecimalSeparator = u'.';
  const auto date = [&] { return FormatDateTime(u"yyyy\"-\"mm\"-\"dd", field.AsDateTime()); };
  const auto time = [&] { return FormatDateTime(u"hh\":\"nn\":\"ss", field.AsDateTime()); };
  if (field.IsNull()) return {};
  switch (desc.DataType()) {
    case dtSingle:
    case dtExtended:
      return FloatToStr(field.AsFloat(), desc.Length ? std::min<int>(desc.Length, 15) : 15, settings);
    case dtFloat:
      if (const Variant value = field.Value(); !value.IsFloat())  // it has more digits than a double
        return StringReplace(value.ToString(), String(1, FormatSettings.DecimalSeparator), u".");
      return desc.Scale && desc.Scale <= 15 ? FloatToFixed(field.AsFloat(), desc.Scale, settings)
                                            : FloatToStr(field.AsFloat(), 15, settings);
    case dtCurrency:
    case dtBCD:
      return CurrToStr(field.AsCurrency(), settings);
    case dtFMTBCD:
      return BcdToStr(field.AsBCD(), settings);
    case dtDate:
      return date();
    case dtTime:
      return time();
    case dtDateTime:
    case dtSQLTimeStamp:
      return date() + u"T" + time();
    case dtBoolean:
      return BoolToStr(field.AsBoolean());
    case dtBytes:
    case dtVarBytes:
    case dtExtVarBytes:
    case dtBlob:
      return BinToHex(field.AsBytes());
    default:
      return field.AsString();
  }
}

}  // namespace tervak
