#include "tervak/oracle/record_text.h"

#include "tervak/common/memory.h"
#include "tervak/oratypes/datetime_bytes.h"
#include "tervak/recordstore/unpadded_text.h"
#include "tervak/runtime/format_settings.h"

namespace tervak {

static bool DatesAreIso() {
  const TFormatSettings& settings = FormatSettings;
  return settings.ShortDateFormat == u"yyyy-mm-dd" && settings.LongTimeFormat == u"hh:nn:ss" &&
         settings.TimeSeparator == u':';
}

TRecordText::TRecordText(TOCIRecordSet& records, const TOCIFieldDesc* field)
    : FRecords(&records), FField(field) {
  if (!field || field->FieldDescKind != fdkData || field->HasParent() || field->MapRule ||
      SystemCodePage() != 65001 || records.NeedConvertEOL())
    return;
  FTrim = field->Fixed ? records.TrimFixedChar() : records.TrimVarChar();
  FAscii = field->DBType == odNumber || field->DBType == odRaw;
  switch (field->DataType()) {
    case dtString:
      FForm = TForm::Text;
      break;
    case dtExtString:
      FForm = TForm::HeapText;
      break;
    case dtWideString:
      FForm = TForm::WideText;
      break;
    case dtExtWideString:
      FForm = TForm::HeapWideText;
      break;
    case dtDateTime:
      if (DatesAreIso()) FForm = TForm::Date;
      break;
  }
}

// Seven bytes: century and year of the century, both 100 too large, month, day, and hour, minute and second,
// each 1 too large. False for a day before Christ and for what is no date.
static bool AppendDate(const uint8_t* date, AnsiString& into) {
  const int century = date[0] - 100, year = date[1] - 100, month = date[2], day = date[3];
  const int hour = date[4] - 1, minute = date[5] - 1, second = date[6] - 1;
  const auto within = [](int value, int low, int high) { return value >= low && value <= high; };
  if (!within(century, 0, 99) || !within(year, 0, 99) || century + year == 0 ||
      !within(day, 1, DaysInServerMonth(century * 100 + year, month)) || !within(hour, 0, 23) ||
      !within(minute, 0, 59) || !within(second, 0, 59))
    return false;
  char text[19];
  const auto put = [&](int at, int value, char behind) {
    text[at] = static_cast<char>('0' + value / 10);
    text[at + 1] = static_cast<char>('0' + value % 10);
    if (behind) text[at + 2] = behind;
  };
  put(0, century, 0);
  put(2, year, '-');
  put(5, month, '-');
  put(8, day, ' ');
  put(11, hour, ':');
  put(14, minute, ':');
  put(17, second, 0);
  into.append(text, hour | minute | second ? 19 : 10);  // midnight is not shown
  return true;
}

TRecordText::TResult TRecordText::Append(uint8_t* record, AnsiString& into) const {
  if (FForm == TForm::Other || !record) return AskField;
  if (FRecords->GetNull(FField, record)) return Null;
  const uint8_t* data = record + FField->DataOffset;
  if (FForm == TForm::Date) return AppendDate(data, into) ? Appended : AskField;

  size_t length = Marshal::Read<uint16_t>(record, FField->Offset);
  if (FForm == TForm::HeapText || FForm == TForm::HeapWideText) {
    data = Marshal::ReadPtr<const uint8_t>(data);
    if (!data) length = 0;
  }
  if (FForm == TForm::Text || FForm == TForm::HeapText) {
    const auto* text = reinterpret_cast<const char*>(data);
    if (FTrim) length = UnpaddedLength<char>(text, length, FRecords->EmptyStrIsNull);
    if (FAscii)
      into.append(text, length);
    else
      AppendCleanUtf8(into, {text, length});
    return Appended;
  }
  thread_local String text;  // records are not aligned
  if (FTrim) length = UnpaddedLength<char16_t>(data, length, FRecords->EmptyStrIsNull);
  text.resize(length);
  CopyBuffer(data, text.data(), static_cast<ptrdiff_t>(2 * length));
  AppendUtf8(into, text);
  return Appended;
}

}  // namespace tervak
