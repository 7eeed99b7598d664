#pragma once

#include "tervak/provider/metadata.h"

namespace tervak {

class TOCIConnection;

// Answers from Oracle's data dictionary: a kind is one query, whose columns are the result's.
//
// Besides the restrictions that a kind lists there is SCOPE=LOCAL: only the current schema. Without a schema
// its objects come first, then PUBLIC's.
class TOCIMetaData : public TCRMetaData {
 public:
  static const TCRMetaDataClass::Record Class;

 protected:
  Own<TCRRecordSet> CreateResultSet() override;
  TMemData& GetMetaData(const String& kind, const TStrings& restrictions) override;
  void GetMetaDataKindsList(TStrings& list) const override;
  void GetRestrictionNames(TStrings& list, const String& kind) const override;

 private:
  struct TKind;
  struct TConditions;
  static const TKind* FindKind(StringView name);

  TOCIConnection& Connection();
  TConditions GetConditions(const TKind& kind, const TStrings& restrictions);
  static String TypesList(const TStrings& restrictions, const char16_t* name,
                          std::initializer_list<StringView> allowed);
  static String ConstraintTypes(const TStrings& restrictions);
  TMemData& GetProcedures(const TStrings& restrictions);
  TMemData& GetIndexColumns(const TStrings& restrictions);  // of indexes with UNIQUE=0 or 1
  TMemData& Open(const String& sql);
};

}  // namespace tervak
