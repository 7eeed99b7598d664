// The columns of an open query as the tool prints and writes them: no digit of a value is lost.
#pragma once

#include <functional>

#include "tervak/oracle/record_text.h"
#include "tervak/universal/dataset.h"

namespace tervak {

class TResultColumn {
 public:
  TResultColumn(TUniQuery& query, TField& field);

  const String& Name() const { return FField->FieldName(); }
  const AnsiString& Utf8Name() const { return FUtf8Name; }
  size_t NameLength() const { return FNameLength; }  // of Utf8Name, in UTF-16 units
  void EscapeName();                                 // in Utf8Name, for the console
  bool IsBlob() const { return FField->IsBlob(); }
  bool IsClob() const;
  bool IsText() const { return FText; }  // a column of characters
  int Size() const { return FSize; }     // characters of a text, else 0
  int Width() const { return FWidth; }   // least width of a value; 0 = that of the name
  void ReadText(String& into);           // "" for a null
  void AppendText(AnsiString& into);     // the same in UTF-8, made for many rows
  // The text of a large value in pieces that end between characters; it is not kept.
  void ReadPieces(const std::function<void(StringView)>& take);

 private:
  enum class TForm : uint8_t { AsItIs, Lob, Rows, Number, Single, Double };

  TField* FField;
  TUniQuery* FQuery;
  TRecordText FRecordText;
  TForm FForm;
  bool FText, FFixed;
  int FSize, FWidth;
  AnsiString FUtf8Name;
  size_t FNameLength;
  String FWide;  // of a value that only its field can read
};

// Gives up a large value that is dealt with: its row stays until the next ones are fetched.
void ForgetLob(TField& field);

// Makes a query that is not prepared yet deliver columns of numbers and time stamps as text, which keeps every
// digit and the zone: 2024-01-02 03:04:05.123456 +02:00. Times WITH LOCAL TIME ZONE are those of the session; only
// a reader elsewhere needs its offset.
void FetchExactValues(TUniQuery& query, bool forElsewhere = false);
std::vector<TResultColumn> GetResultColumns(TUniQuery& query);

}  // namespace tervak
