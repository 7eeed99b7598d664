#include "tervak/tool/result_columns.h"

#include <cmath>

#include "tervak/oracle/ora_data_types.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_properties.h"
#include "tervak/provider/command.h"
#include "tervak/tool/console.h"

namespace tervak {
namespace {

constexpr StringView kRows = u"[ROWS]";  // stands for the rows of a cursor or nested table

int LeastWidth(TFieldType type) {
  switch (type) {
    case ftDate:
    case ftTime:
    case ftDateTime:
      return 20;
    case ftTimeStamp:
      return 30;
    case ftFloat:
      return 16;
    default:
      return 0;
  }
}

// Of a CHAR column. A blank stays: "" would be a null.
template <class Text>
void DropPadding(Text& text, size_t start) {
  while (text.size() > start + 1 && text.back() == ' ') text.pop_back();
}

}  // namespace

static const TOCIFieldDesc* ColumnOf(TUniQuery& query, const TField& field) {
  return static_cast<const TOCIFieldDesc*>(query.GetFieldDesc(field));
}

TResultColumn::TResultColumn(TUniQuery& query, TField& field)
    : FField(&field),
      FQuery(&query),
      FRecordText(static_cast<TOCIRecordSet&>(*query.RecordSet()), ColumnOf(query, field)),
      FSize(field.Size()),
      FNameLength(field.FieldName().size()) {
  AppendUtf8(FUtf8Name, field.FieldName());
  const TOCIFieldDesc* const desc = ColumnOf(query, field);
  const int dbType = desc ? desc->DBType : 0;
  const TFieldType type = field.DataType();
  const bool isNumber = dbType == odNumber || dbType == odFloat;
  FForm = isNumber                                ? TForm::Number
          : dbType == odBinaryFloat               ? TForm::Single
          : type == ftFloat                       ? TForm::Double
          : field.IsBlob()                        ? TForm::Lob
          : type == ftCursor || type == ftDataSet ? TForm::Rows
                                                  : TForm::AsItIs;
  const bool timeStamp = dbType >= odTimeStamp && dbType <= odTimeStampLTZ;
  FText = field.IsText() && FForm != TForm::Number && dbType != odRaw && !timeStamp;
  FFixed = FText && desc && desc->Fixed;
  if (FForm == TForm::Number) {
    const bool integer = desc->DBScale == 0 && desc->DBLength > 0 && desc->DBLength <= 9;
    FSize = 0;
    FWidth = integer ? 0 : LeastWidth(ftFloat);
  } else {
    FWidth = FForm == TForm::Rows ? static_cast<int>(kRows.size())
                                  : std::max(LeastWidth(timeStamp ? ftTimeStamp : type), FSize);
  }
}

void TResultColumn::EscapeName() {
  TConsole::Get().EscapeControls(FUtf8Name);
  FNameLength = Utf16Length(FUtf8Name);
}

bool TResultColumn::IsClob() const {
  const TFieldType type = FField->DataType();
  return type == ftOraClob || type == ftMemo || type == ftWideMemo;
}

void TResultColumn::ReadText(String& into) {
  if (FForm == TForm::Rows) {
    into = FField->IsNull() ? StringView() : kRows;
    return;
  }
  if (!FField->ReadText(into)) return;
  if (FFixed) DropPadding(into, 0);
  switch (FForm) {
    case TForm::AsItIs:
    case TForm::Rows:
      return;
    case TForm::Lob:
      return ForgetLob(*FField);
    case TForm::Number: {  // the server's form of a fraction has no zero before its point
      const size_t digits = into[0] == u'-';
      if (into.size() > digits && into[digits] == u'.') into.insert(digits, 1, u'0');
      return;
    }
    case TForm::Single:
    case TForm::Double:
      if (const double value = FField->AsFloat(); std::isfinite(value))
        into = FloatToExactStr(value, FForm == TForm::Single);
  }
}

void TResultColumn::AppendText(AnsiString& into) {
  const size_t start = into.size();
  const bool isText = FForm == TForm::AsItIs || FForm == TForm::Number;
  switch (isText ? FRecordText.Append(FQuery->GetActiveRecBuf(), into) : TRecordText::AskField) {
    case TRecordText::Null:
      return;
    case TRecordText::Appended:
      if (FFixed) DropPadding(into, start);
      if (FForm == TForm::Number) {
        const size_t digits = start + (into.size() > start && into[start] == '-');
        if (into.size() > digits && into[digits] == '.') into.insert(digits, 1, '0');
      }
      return;
    case TRecordText::AskField:
      ReadText(FWide);
      AppendUtf8(into, FWide);
  }
}

void TResultColumn::ReadPieces(const std::function<void(StringView)>& take) {
  if (FField->IsNull()) return;
  auto& dataSet = static_cast<TUniQuery&>(*FField->DataSet());
  if (auto* lob = dynamic_cast<TOraLob*>(dataSet.GetBlob(*FField))) {
    dataSet.WithValues([&] { lob->ReadPieces(take); });
    return;
  }
  String text;
  ReadText(text);
  take(text);
}

void ForgetLob(TField& field) {
  auto& dataSet = static_cast<TUniQuery&>(*field.DataSet());
  if (auto* lob = dynamic_cast<TOraLob*>(dataSet.GetBlob(field))) lob->ForgetValue();
}

void FetchExactValues(TUniQuery& query, bool forElsewhere) {
  query.Options.SetTrimFixedChar(false);  // trimming takes CHR(0), too
  query.CheckRecordSet();
  query.Command()->SetProp(prNumberAsString, true);
  query.Command()->SetProp(prTimeStampAsString, true);
  query.Command()->SetProp(prLocalTimeOffset, forElsewhere);
}

std::vector<TResultColumn> GetResultColumns(TUniQuery& query) {
  std::vector<TResultColumn> columns;
  for (TField* field : query.Fields()) columns.emplace_back(query, *field);
  return columns;
}

}  // namespace tervak
