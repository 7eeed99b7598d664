// The text of a column straight from the records of a TOCIRecordSet, as its field would read it, for those who
// write many rows: UTF-8, without a text in between.
#pragma once

#include "tervak/oracle/oci_record_set.h"

namespace tervak {

class TRecordText {
 public:
  // Looks once at how the values lie in the records. Settings of the record set that change later are not seen.
  TRecordText(TOCIRecordSet& records, const TOCIFieldDesc* field);

  enum TResult : uint8_t { Null, Appended, AskField };  // AskField: nothing is appended
  TResult Append(uint8_t* record, AnsiString& into) const;

 private:
  enum class TForm : uint8_t { Other, Text, HeapText, WideText, HeapWideText, Date };

  TOCIRecordSet* FRecords;
  const TOCIFieldDesc* FField;
  TForm FForm = TForm::Other;
  bool FTrim = false, FAscii = false;
};

}  // namespace tervak
