#include "tervak/components/map_rules.h"

namespace tervak {

void TDAMapRule::AssignTo(TPersistent& target) const {
  TMapRule::AssignTo(target);
  auto* const rule = dynamic_cast<TDAMapRule*>(&target);
  if (!rule) return;
  rule->FieldType = FieldType;
  rule->Changed();
}

TDAMapRules::TDAMapRules(std::function<const TFieldTypeMap&()> fieldTypeMap,
                         std::function<void()> rulesChanged)
    : TMapRules([](TCollection* rules) -> Own<TCollectionItem> { return New<TDAMapRule>(rules); }),
      FFieldTypeMap(std::move(fieldTypeMap)),
      FRulesChanged(std::move(rulesChanged)) {}

void TDAMapRules::Update(TCollectionItem*) { FRulesChanged(); }

TDAMapRule& TDAMapRules::AddRule(const String& fieldName, TFieldType fieldType, int fieldLength,
                                 int fieldScale, bool ignoreErrors, const String& format) {
  auto& rule = static_cast<TDAMapRule&>(*Add());
  rule.FieldName = fieldName;
  rule.FieldType = fieldType;
  rule.FieldLength = fieldLength;
  rule.FieldScale = fieldScale;
  rule.IgnoreErrors = ignoreErrors;
  rule.Format = format;
  return rule;
}

TDAMapRule& TDAMapRules::AddDBTypeRule(uint16_t dbType, int dbLengthMin, int dbLengthMax, int dbScaleMin,
                                       int dbScaleMax, TFieldType fieldType, int fieldLength, int fieldScale,
                                       bool ignoreErrors, const String& format) {
  TDAMapRule& rule = AddRule({}, fieldType, fieldLength, fieldScale, ignoreErrors, format);
  rule.DBType = dbType;
  rule.DBLengthMin = dbLengthMin;
  rule.DBLengthMax = dbLengthMax;
  rule.DBScaleMin = dbScaleMin;
  rule.DBScaleMax = dbScaleMax;
  return rule;
}

void TDAMapRules::Assign(const TPersistent& source) {
  if (auto* rules = dynamic_cast<const TDAMapRules*>(&source)) IgnoreInvalidRules = rules->IgnoreInvalidRules;
  TMapRules::Assign(source);
}

void TDAMapRules::WriteTo(TCRMapRules& rules) const {
  rules.Clear();
  rules.IgnoreInvalidRules = IgnoreInvalidRules;
  for (int i = 0; i < static_cast<int>(Count()); ++i) {
    const TDAMapRule& r = GetItem(i);
    if (auto error = FieldTypeInfos().CheckFieldType(r.FieldType, r.FieldLength, r.FieldScale)) {
      if (IgnoreInvalidRules) continue;
      error->Raise();
    }
    rules.AddRule(r.FieldName, r.DBType, r.DBLengthMin, r.DBLengthMax, r.DBScaleMin, r.DBScaleMax,
                  FFieldTypeMap().GetDataType(r.FieldType), r.FieldLength, r.FieldScale, r.IgnoreErrors,
                  r.Format);
  }
}

}  // namespace tervak
