// How an application wants to see database columns.
#pragma once

#include "tervak/runtime/component.h"
#include "tervak/typemap/converter_manager.h"

namespace tervak {

// One rule: columns of a name, of a database type with bounds, or both. -1 is an open bound or "not set".
class TMapRule : public TCollectionItem {
 public:
  using TCollectionItem::TCollectionItem;

  String FieldName;     // empty: any
  uint16_t DBType = 0;  // 0: any
  int DBLengthMin = -1, DBLengthMax = -1, DBScaleMin = -1, DBScaleMax = -1;
  int FieldLength = -1, FieldScale = -1;
  String Format;
  bool IgnoreErrors = false;

 protected:
  void CopyTo(TMapRule& target) const;
  void AssignTo(TPersistent& target) const override;  // anything but a rule stays as it is
};

class TMapRules : public TCollection {
 public:
  using TCollection::TCollection;
};

class TCRMapRule : public TMapRule {
 public:
  using TMapRule::TMapRule;
  TDataTypeCode FieldType = dtUnknown;

 protected:
  void AssignTo(TPersistent& target) const override;
};

// The rules that a provider reads: a connection and every record set have a collection.
class TCRMapRules : public TMapRules {
 public:
  TCRMapRules();

  virtual const TConverterManager& GetConverterManager() const = 0;

  TCRMapRule& GetItem(int index) const { return static_cast<TCRMapRule&>(*Item(index)); }
  // Null when the rule is invalid and IgnoreInvalidRules is on; otherwise an invalid one raises.
  TCRMapRule* AddRule(const String& fieldName, uint16_t dbType, int dbLengthMin, int dbLengthMax,
                      int dbScaleMin, int dbScaleMax, TDataTypeCode fieldType, int fieldLength,
                      int fieldScale, bool ignoreErrors, const String& format);

  // The first rule that matches, or null. A length or scale of -1 is unknown and matches.
  const TCRMapRule* FindRuleByFieldName(StringView fieldName, uint16_t dbType, int dbLength,
                                        int dbScale) const;
  const TCRMapRule* FindRuleByDBType(uint16_t dbType, int dbLength, int dbScale) const;

  bool Enabled = true;  // a record set applies rules, also the connection's, only while its own say so
  bool IgnoreInvalidRules = false;
};

}  // namespace tervak
