// The rules by which an application wants to see columns, as connections and datasets have them. The provider
// reads them in its own form, which WriteTo makes at every connect or open.
#pragma once

#include <functional>

#include "tervak/components/field_type_infos.h"
#include "tervak/typemap/map_rules.h"

namespace tervak {

class TDAMapRule : public TMapRule {
 public:
  using TMapRule::TMapRule;
  TFieldType FieldType = ftUnknown;

 protected:
  void AssignTo(TPersistent& target) const override;
};

class TDAMapRules : public TMapRules {
 public:
  // `fieldTypeMap` answers for the owner; `rulesChanged` makes it let go of what was opened by the old rules.
  TDAMapRules(std::function<const TFieldTypeMap&()> fieldTypeMap, std::function<void()> rulesChanged);

  TDAMapRule& GetItem(int index) const { return static_cast<TDAMapRule&>(*Item(index)); }
  // In one step, so that the owner hears of it once. -1 is an open bound or "not set".
  TDAMapRule& AddRule(const String& fieldName, TFieldType fieldType, int fieldLength = -1,
                      int fieldScale = -1, bool ignoreErrors = false, const String& format = {});
  TDAMapRule& AddDBTypeRule(uint16_t dbType, int dbLengthMin, int dbLengthMax, int dbScaleMin, int dbScaleMax,
                            TFieldType fieldType, int fieldLength = -1, int fieldScale = -1,
                            bool ignoreErrors = false, const String& format = {});
  void Assign(const TPersistent& source) override;

  void WriteTo(TCRMapRules& rules) const;  // raises for a rule that cannot be

  bool IgnoreInvalidRules = false;  // leave them out instead of raising

 protected:
  void Update(TCollectionItem* item) override;

 private:
  std::function<const TFieldTypeMap&()> FFieldTypeMap;
  std::function<void()> FRulesChanged;
};

}  // namespace tervak
