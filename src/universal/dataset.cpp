#include "tervak/universal/dataset.h"

#include "tervak/universal/connection.h"

namespace tervak {

TCustomUniDataSet::TCustomUniDataSet(TComponent* owner)
    : TCustomDADataSet(owner),
      SpecificOptions(okDataSet, [this]() -> const TUniProvider& { return GetProvider(); }) {
  SpecificOptions.OnChanging = [this] { CheckInactive(); };
  SpecificOptions.OnChange = [this] { FOptionsChanged = true; };
}

void TCustomUniDataSet::Assign(const TPersistent& source) {
  TCustomDADataSet::Assign(source);
  if (auto* dataSet = dynamic_cast<const TCustomUniDataSet*>(&source))
    SpecificOptions.Assign(dataSet->SpecificOptions);
}

TDATransaction* TCustomUniDataSet::GetTransaction() const {
  if (TDATransaction* assigned = TCustomDADataSet::GetTransaction()) return assigned;
  return Connection() ? &Connection()->DefaultTransaction() : nullptr;
}

// --- The provider's objects

void TCustomUniDataSet::SetData(Own<TData> data) {
  TCustomDADataSet::SetData(std::move(data));
  if (!RecordSet()) return;
  RecordSet()->RaiseAsKnown = [](const EDAError& error) { WrapErrors([&] { error.Raise(); }); };
  GetProvider().SetObjectProps(*RecordSet(), SpecificOptions);
}

void TCustomUniDataSet::SetDataSetService(Own<TDataSetService> service) {
  TCustomDADataSet::SetDataSetService(std::move(service));
  if (Service()) GetProvider().SetObjectProps(*Service(), SpecificOptions);
}

void TCustomUniDataSet::ConnectionBegun() {
  if (!FOptionsChanged) return;
  if (RecordSet()) {
    PushSettings();  // a line that is gone may have hidden one
    GetProvider().SetObjectProps(*RecordSet(), SpecificOptions);
    DescribeAgain();
  }
  if (Service()) GetProvider().SetObjectProps(*Service(), SpecificOptions);
  FOptionsChanged = false;
}

TFieldClass TCustomUniDataSet::GetFieldClassByDataType(TFieldType type, TDataTypeCode dataType) {
  const TUniConnection* connection = UniConnection();
  const TUniProvider* provider = connection ? connection->FindProvider() : nullptr;
  const TFieldClass fieldClass = provider ? provider->GetFieldClass(type, dataType) : TFieldClass();
  return fieldClass ? fieldClass : TCustomDADataSet::GetFieldClassByDataType(type, dataType);
}

TCRCursor* TCustomUniDataSet::GetCursor() const {
  return FCursor ? FCursor.Get() : TCustomDADataSet::GetCursor();
}

void TCustomUniDataSet::SetCursor(TCRCursor* cursor) {
  FCursor = Ref(dynamic_cast<TUniCursor*>(cursor));
  TCustomDADataSet::SetCursor(FCursor ? FCursor->Native.Get() : cursor);
}

// --- Preparing, opening, running

void TCustomUniDataSet::Prepare() {
  UniStatement().CheckMacrosVersion();
  WrapErrors([&] { TCustomDADataSet::Prepare(); });
}

void TCustomUniDataSet::UnPrepare() {
  WrapErrors([&] { TCustomDADataSet::UnPrepare(); });
}

void TCustomUniDataSet::OpenCursor(bool infoOnly) {
  UniStatement().CheckMacrosVersion();
  WrapErrors([&] { TCustomDADataSet::OpenCursor(infoOnly); });
}

void TCustomUniDataSet::CloseCursor() {
  WrapErrors([&] { TCustomDADataSet::CloseCursor(); });
}

void TCustomUniDataSet::ExecuteIters(int iters, int offset) {
  UniStatement().CheckMacrosVersion();
  WrapErrors([&] { TCustomDADataSet::ExecuteIters(iters, offset); });
}

void TCustomUniDataSet::InternalRefresh() {
  WrapErrors([&] { TCustomDADataSet::InternalRefresh(); });
}

void TCustomUniDataSet::InternalEdit() {
  WrapErrors([&] { TCustomDADataSet::InternalEdit(); });
}

void TCustomUniDataSet::InternalPost() {
  WrapErrors([&] { TCustomDADataSet::InternalPost(); });
}

void TCustomUniDataSet::InternalDelete() {
  WrapErrors([&] { TCustomDADataSet::InternalDelete(); });
}

// --- SQL text

String TCustomUniDataSet::ExpandMacros(String sql) const {
  if (TUniConnection* connection = UniConnection()) connection->ExpandMacros(sql);
  return sql;
}

String TCustomUniDataSet::AddWhereCondition(const String& sql, const String& condition) const {
  return TCustomDADataSet::AddWhereCondition(sql, ExpandMacros(condition));
}

String TCustomUniDataSet::SetOrderBy(const String& sql, const String& fields) const {
  return TCustomDADataSet::SetOrderBy(sql, ExpandMacros(fields));
}

}  // namespace tervak
