#include "tervak/components/conditions.h"

#include "tervak/components/dataset.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

void TDACondition::AssignTo(TPersistent& target) const {
  auto* condition = dynamic_cast<TDACondition*>(&target);
  if (!condition) return TCollectionItem::AssignTo(target);
  condition->Name = Name;
  condition->FValue = FValue;
  condition->FEnabled = FEnabled;
}

void TDACondition::SetValue(const String& value) {
  if (value == FValue) return;
  FValue = value;
  Reapply();
}

void TDACondition::SetEnabled(bool value) {
  if (value == FEnabled) return;
  FEnabled = value;
  Reapply();
}

void TDACondition::Reapply() {
  auto& conditions = static_cast<TDAConditions&>(*Collection());
  if (conditions.Applied()) conditions.Apply();
}

TDAConditions::TDAConditions(TCustomDADataSet& dataSet)
    : TCollection([](TCollection* list) -> Own<TCollectionItem> { return New<TDACondition>(list); }),
      FDataSet(dataSet) {}

TDACondition& TDAConditions::AddCondition(const String& name, const String& value, bool enabled) {
  auto& condition = static_cast<TDACondition&>(*Add());
  condition.Name = name;
  condition.SetEnabled(enabled);
  condition.SetValue(value);
  return condition;
}

void TDAConditions::Assign(const TPersistent& source) {
  TCollection::Assign(source);
  if (auto* other = dynamic_cast<const TDAConditions*>(&source)) {
    FBaseSQL = other->FBaseSQL;
    FWhereText = other->FWhereText;
    FApplied = other->FApplied;
  }
}

void TDAConditions::ForgetBaseSQL() {
  if (FApplying) return;
  FBaseSQL.clear();
  FWhereText.clear();
  FApplied = false;
}

void TDAConditions::Apply() {
  String text;
  for (int i = 0; i < static_cast<int>(Count()); ++i) {
    const TDACondition& condition = GetItem(i);
    if (!condition.Enabled() || condition.Value().empty()) continue;
    if (!text.empty()) text += u"\r\nAND\r\n";
    text += u"(" + condition.Value() + u")";
  }
  if (FApplied && text == FWhereText) return;

  FDataSet.CheckNothingWaits();
  const ScopedValue applying(FApplying, true);
  const bool wasActive = FDataSet.Active();
  const Own<TDAParams> values = FDataSet.Statement().CreateParams();
  values->Assign(FDataSet.Params());
  if (FBaseSQL.empty())
    FBaseSQL = FDataSet.SQL().Text();
  else
    FDataSet.SetSQL(FBaseSQL);
  if (!text.empty()) FDataSet.AppendWhere(text);
  FDataSet.Params().AssignValues(*values);
  FWhereText = text;
  FApplied = true;
  if (wasActive) FDataSet.Open();
}

}  // namespace tervak
