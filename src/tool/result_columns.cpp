#include "tool/result_columns.h"

#include <charconv>

#include "oracle/ora_data_types.h"
#include "oracle/ora_properties.h"
#include "provider/command.h"

namespace tervak {

TResultColumn::TResultColumn(TField& field, const TCRFieldDesc* desc) : FField(&field) {
  const TFieldType type = field.DataType();
  FText = field.IsText();
  if (FText && desc && desc->DBType == odNumber) {
    FText = false, FNumber = true;
    const bool integer = desc->DBScale == 0 && desc->DBLength > 0 && desc->DBLength <= 9;
    FWidth = integer ? 0 : 16;
    return;
  }
  FReal = type == ftFloat || type == ftSingle || type == ftExtended;
  switch (type) {
    case ftDate:
    case ftTime:
    case ftDateTime:
      FWidth = 20;
      break;
    case ftTimeStamp:
      FWidth = 30;
      break;
    case ftFloat:
      FWidth = 16;
      break;
    default:
      break;
  }
  FWidth = std::max(FWidth, field.Size());
}

bool TResultColumn::IsClob() const {
  const TFieldType type = FField->DataType();
  return type == ftOraClob || type == ftMemo || type == ftWideMemo;
}

void TResultColumn::ReadText(String& into) {
  FField->ReadText(into);
  if (FNumber) {
    // The server's form of a fraction has no zero before its point.
    const size_t digits = !into.empty() && into[0] == u'-';
    if (into.size() > digits && into[digits] == u'.') into.insert(digits, 1, u'0');
  } else if (FReal && !into.empty()) {
    // Fifteen digits tell most values; the others take as many as bring them back.
    const double value = FField->AsFloat();
    if (std::optional<double> shown = TryStrToFloat(into); shown && *shown != value)
      into = FloatToStr(value, 17);
  }
}

void FetchExactNumbers(TUniQuery& query) {
  query.CheckRecordSet();
  query.Command()->SetProp(prNumberAsString, true);
}

std::vector<TResultColumn> GetResultColumns(TUniQuery& query) {
  std::vector<TResultColumn> columns;
  for (TField* field : query.Fields()) {
    const TCRFieldDesc* desc =
        static_cast<const TCRFieldDesc*>(query.RecordSet()->FindField(field->FieldName()));
    columns.emplace_back(*field, desc);
  }
  return columns;
}

}  // namespace tervak
