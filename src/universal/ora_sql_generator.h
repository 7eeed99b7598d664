#pragma once

#include "tervak/components/sql_generator.h"

namespace tervak {

// Oracle's statements. A LOB is written empty, and the statement returns its locator, through which the value
// follows. In a batch the value goes ahead, in a temporary LOB. The key of a new record may come from a
// sequence.
class TOraSQLGenerator : public TDASQLGenerator {
 public:
  using TDASQLGenerator::TDASQLGenerator;

  bool KeyFromSequence = true;  // in the INSERT, when the key field is null

  String GenerateRecCountSQL(bool useBaseSQL) override;
  String GenerateTableSQL(const String& tableName, const String& orderFields) override;
  String GenerateSelectValues(const String& values) override {
    return u"SELECT " + values + u" FROM SYS.Dual";
  }

 protected:
  String IdentityCondition(const String& identity) const override {
    return u"ROWID = " + QuotedStr(identity);
  }
  String FieldAlias(int number) const override { return u"\"_" + IntToStr(number) + u"\""; }
  int MaxParamNameLength() const override { return 30; }
  bool IsFieldNull(const TFieldDesc& field, bool oldValue) override;
  void AddFieldToInsertSQL(TFieldDesc& field) override;
  void AddFieldToUpdateSQL(TFieldDesc& field) override;
  void GenerateInsertSQL(const TKeyAndDataFields& fields) override;
  void GenerateUpdateSQL(const TKeyAndDataFields& fields) override;
  void GenerateLockSQL(const TKeyAndDataFields& fields) override;

 private:
  bool IsReturnedLob(const TFieldDesc& field) const;
  void AddReturning(const TFieldDescArray& fields);

  const TFieldDesc* FSequenceField = nullptr;  // is filled by the statement
  TFieldDescArray FWrittenLobs;
};

}  // namespace tervak
