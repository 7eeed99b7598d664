// The columns of an open query as the tool prints and writes them.
//
// NUMBERs are fetched as text, so that all their digits appear; they keep the look of the kind of number that
// the column holds.
#pragma once

#include "universal/dataset.h"

namespace tervak {

class TResultColumn {
 public:
  explicit TResultColumn(TField& field, const TCRFieldDesc* desc);

  const String& Name() const { return FField->FieldName(); }
  bool IsBlob() const { return FField->IsBlob(); }
  bool IsClob() const;
  bool IsText() const { return FText; }
  bool IsNull() { return FField->IsNull(); }
  int Size() const { return FNumber ? 0 : FField->Size(); }  // characters of a text
  int Width() const { return FWidth; }                       // least width of a value; 0 = that of the name
  void ReadText(String& into);                               // "" for a null

 private:
  TField* FField;
  int FWidth = 0;
  bool FNumber = false, FText = false, FReal = false;
};

// Makes a query that is not prepared yet deliver NUMBERs as text.
void FetchExactNumbers(TUniQuery& query);
std::vector<TResultColumn> GetResultColumns(TUniQuery& query);

}  // namespace tervak
