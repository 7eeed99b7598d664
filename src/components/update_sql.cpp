#include "tervak/components/update_sql.h"

#include "tervak/components/updater.h"

namespace tervak {

using T = TStatementType;
static constexpr T Kinds[] = {T::stInsert, T::stUpdate, T::stDelete, T::stLock, T::stRefresh};

TStatementType StatementTypeOf(TUpdateKind kind) {
  return kind == ukModify ? T::stUpdate : kind == ukInsert ? T::stInsert : T::stDelete;
}

void TCustomDAUpdateSQL::AfterConstruction() {
  TComponent::AfterConstruction();
  for (const T type : Kinds) FSQL[static_cast<size_t>(type)] = std::make_unique<TStrings>();
}

void TCustomDAUpdateSQL::BeforeDestruction() noexcept {
  if (FDataSet && FDataSet->UpdateObject() == this) Quietly([&] { FDataSet->SetUpdateObject(nullptr); });
  TComponent::BeforeDestruction();
}

void TCustomDAUpdateSQL::Notification(TComponent* component, TOperation operation) {
  TComponent::Notification(component, operation);
  if (operation != TOperation::Remove) return;
  for (TComponent*& object : FObjects)
    if (object == component) object = nullptr;
  if (FDataSet == component) FDataSet = nullptr;
}

void TCustomDAUpdateSQL::AssignTo(TPersistent& target) const {
  auto* other = dynamic_cast<TCustomDAUpdateSQL*>(&target);
  if (!other) return TComponent::AssignTo(target);
  other->SetDataSet(FDataSet);
  for (const T type : Kinds) {
    other->SQL(type).Assign(*FSQL[static_cast<size_t>(type)]);
    other->SetStatementObject(type, StatementObject(type));
  }
}

void TCustomDAUpdateSQL::SetDataSet(TCustomDADataSet* dataSet) {
  if (dataSet == FDataSet) return;
  FDataSet = dataSet;
  if (dataSet) FreeNotification(dataSet);
}

void TCustomDAUpdateSQL::CheckObject(const TComponent* object, const TCustomDADataSet* dataSet) {
  if (!object) return;
  if (!dynamic_cast<const TCustomDADataSet*>(object) && !dynamic_cast<const TCustomDASQL*>(object))
    throw Exception(Format(u"Only %s and %s objects are allowed in update properties", u"TCustomDADataSet",
                           u"TCustomDASQL"));
  if (object == dataSet)
    throw Exception(
        u"Circular references are not allowed between TCustomDADataset and TCustomDAUpdateSQL objects");
}

void TCustomDAUpdateSQL::CheckObjects(const TCustomDADataSet& dataSet) const {
  for (const TComponent* object : FObjects) CheckObject(object, &dataSet);
}

void TCustomDAUpdateSQL::SetStatementObject(T type, TComponent* object) {
  CheckObject(object, FDataSet);
  FObjects.at(static_cast<size_t>(type)) = object;
  if (object) FreeNotification(object);
}

void TCustomDAUpdateSQL::ExecSQL(TUpdateKind kind) {
  if (!FDataSet) throw Exception(u"DataSet must be defined");
  const T type = StatementTypeOf(kind);
  auto& service = static_cast<TDADataSetService&>(FDataSet->CheckDataSetService());
  static_cast<TDADataSetUpdater*>(service.Updater())->PerformSQL(SQL(type).Text(), type);
}

}  // namespace tervak
