// How an application wants to see database columns, and the database types that it can name.
#pragma once

#include "runtime/component.h"
#include "typemap/converter_manager.h"

namespace tervak {

struct TDBTypeInfo {
  uint16_t DBType;  // the provider's code; never 0
  String TypeName;
  bool HasLength, HasScale;  // a rule may bound them
};

// Every provider adds its types when it starts.
class TDBTypeInfos {
 public:
  void Add(uint16_t dbType, String typeName, bool hasLength, bool hasScale);  // the first one of a code stays
  const TDBTypeInfo* FindTypeInfo(uint16_t dbType) const;                     // null when unknown
  int GetCount() const { return static_cast<int>(FItems.size()); }
  const TDBTypeInfo& GetTypeInfo(int index) const { return *FItems.at(index); }

  // What is wrong with the database side of a rule, or null. `required`: the rule names no field, so it must
  // name a database type.
  std::unique_ptr<Exception> CheckDBType(uint16_t dbType, int lengthMin, int lengthMax, int scaleMin,
                                         int scaleMax, bool required) const;

 private:
  std::vector<std::unique_ptr<TDBTypeInfo>> FItems;
};
TDBTypeInfos& DBTypeInfos();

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
