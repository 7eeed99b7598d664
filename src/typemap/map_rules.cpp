#include "tervak/typemap/map_rules.h"

#include "tervak/runtime/text.h"

namespace tervak {

void TMapRule::CopyTo(TMapRule& target) const {
  target.FieldName = FieldName;
  target.DBType = DBType;
  target.DBLengthMin = DBLengthMin;
  target.DBLengthMax = DBLengthMax;
  target.DBScaleMin = DBScaleMin;
  target.DBScaleMax = DBScaleMax;
  target.FieldLength = FieldLength;
  target.FieldScale = FieldScale;
  target.Format = Format;
  target.IgnoreErrors = IgnoreErrors;
}

void TMapRule::AssignTo(TPersistent& target) const {
  if (auto* rule = dynamic_cast<TMapRule*>(&target)) CopyTo(*rule);
}

void TCRMapRule::AssignTo(TPersistent& target) const {
  TMapRule::AssignTo(target);
  if (auto* rule = dynamic_cast<TCRMapRule*>(&target)) rule->FieldType = FieldType;
}

TCRMapRules::TCRMapRules()
    : TMapRules([](TCollection* rules) -> Own<TCollectionItem> { return New<TCRMapRule>(rules); }) {}

static String DefaultFormat(TDataTypeCode fieldType, const TConverterManager& manager) {
  switch (fieldType) {
    case dtDate:
      return manager.GetDateFormat();
    case dtTime:
      return manager.GetTimeFormat();
    case dtDateTime:
    case dtSQLTimeStamp:
    case dtSQLTimeStampOffset:
      return manager.GetDateTimeFormat();
    default:
      return {};
  }
}

TCRMapRule* TCRMapRules::AddRule(const String& fieldName, uint16_t dbType, int dbLengthMin, int dbLengthMax,
                                 int dbScaleMin, int dbScaleMax, TDataTypeCode fieldType, int fieldLength,
                                 int fieldScale, bool ignoreErrors, const String& format) {
  if (auto error = GetConverterManager().CheckDBType(dbType, dbLengthMin, dbLengthMax, dbScaleMin, dbScaleMax,
                                                     fieldName.empty())) {
    if (IgnoreInvalidRules) return nullptr;
    error->Raise();
  }
  auto* rule = static_cast<TCRMapRule*>(Add());
  rule->FieldName = fieldName;
  rule->DBType = dbType;
  rule->DBLengthMin = dbLengthMin;
  rule->DBLengthMax = dbLengthMax;
  rule->DBScaleMin = dbScaleMin;
  rule->DBScaleMax = dbScaleMax;
  rule->FieldType = fieldType;
  rule->FieldLength = fieldLength;
  rule->FieldScale = fieldScale;
  rule->IgnoreErrors = ignoreErrors;
  rule->Format = format.empty() ? DefaultFormat(fieldType, GetConverterManager()) : format;
  return rule;
}

static bool RuleMatches(const TCRMapRule& rule, uint16_t dbType, int dbLength, int dbScale) {
  return rule.DBType == dbType && Within(dbLength, rule.DBLengthMin, rule.DBLengthMax) &&
         Within(dbScale, rule.DBScaleMin, rule.DBScaleMax);
}

const TCRMapRule* TCRMapRules::FindRuleByFieldName(StringView fieldName, uint16_t dbType, int dbLength,
                                                   int dbScale) const {
  for (size_t i = 0; i < Count(); ++i) {
    const TCRMapRule& rule = GetItem(static_cast<int>(i));
    if (!rule.FieldName.empty() && AnsiSameText(rule.FieldName, fieldName) &&
        (rule.DBType == 0 || RuleMatches(rule, dbType, dbLength, dbScale)))
      return &rule;
  }
  return nullptr;
}

// A rule that also names a field counts here like any other.
const TCRMapRule* TCRMapRules::FindRuleByDBType(uint16_t dbType, int dbLength, int dbScale) const {
  for (size_t i = 0; i < Count(); ++i) {
    const TCRMapRule& rule = GetItem(static_cast<int>(i));
    if (rule.DBType != 0 && RuleMatches(rule, dbType, dbLength, dbScale)) return &rule;
  }
  return nullptr;
}

}  // namespace tervak
