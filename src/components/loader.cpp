#include "tervak/components/loader.h"

#include "tervak/recordstore/application_hooks.h"
#include "tervak/runtime/dataset.h"

namespace tervak {

void TDAColumn::AssignTo(TPersistent& target) const {
  auto* other = dynamic_cast<TDAColumn*>(&target);
  if (!other) return TCollectionItem::AssignTo(target);
  other->Name = Name;
  other->FieldType = FieldType;
}

TColumnKind TDAColumn::GetKind() const {
  switch (FieldType) {
    case ftSmallint:
    case ftInteger:
    case ftWord:
    case ftAutoInc:
      return ckInteger;
    case ftLargeint:
      return ckLargeint;
    case ftFloat:
    case ftCurrency:
    case ftBCD:
    case ftFMTBcd:
      return ckNumber;
    case ftDate:
    case ftTime:
    case ftDateTime:
      return ckDate;
    default:
      return ckText;
  }
}

void TDAColumn::SetKind(TColumnKind value) {
  static constexpr TFieldType types[] = {ftString, ftDateTime, ftInteger, ftLargeint, ftFloat};
  FieldType = types[value];
}

// --- Settings

void TDALoader::SetConnection(TCustomDAConnection* connection) { Refer(FConnection, connection); }

void TDALoader::SetTransaction(TDATransaction* transaction) { Refer(FTransaction, transaction); }

void TDALoader::Notification(TComponent* component, TOperation operation) {
  if (operation == TOperation::Remove) {
    if (component == FConnection) FConnection = nullptr;
    if (component == FTransaction) FTransaction = nullptr;
  }
  TComponent::Notification(component, operation);
}

void TDALoader::AssignTo(TPersistent& target) const {
  auto* other = dynamic_cast<TDALoader*>(&target);
  if (!other) return TComponent::AssignTo(target);
  other->SetConnection(FConnection);
  other->SetTransaction(FTransaction);
  other->TableName = TableName;
  other->FColumns.Assign(FColumns);
  other->AutoCommit = AutoCommit;
  other->QuoteNames = QuoteNames;
  other->ResetValues = ResetValues;
}

// --- The provider's loader

TCRLoader& TDALoader::InternalLoader() {
  if (!FConnection) DatabaseError(u"Connection is not defined");
  FConnection->CreateInternalConnection();
  const TCRLoaderClass loaderClass = FConnection->InternalConnection()->GetLoaderClass();
  if (!FLoader || loaderClass != FLoaderClass) {
    FLoader = loaderClass.Make();
    FLoaderClass = loaderClass;
  }
  return *FLoader;
}

TImplicitUse TDALoader::BeginLoad() {
  TImplicitUse use(FConnection, FTransaction);
  TCRLoader& loader = InternalLoader();
  loader.SetConnection(FConnection->InternalConnection());
  loader.SetTransaction(use.ProviderTransaction());
  loader.TableName = TableName;
  loader.SetProp(prAutoCommit, AutoCommit);
  loader.SetProp(prQuoteNames, QuoteNames);
  loader.SetProp(prResetValues, ResetValues);
  SetLoaderOptions(loader);
  return use;
}

void TDALoader::CreateColumns() {
  const TImplicitUse use = BeginLoad();
  ReadColumns();
}

void TDALoader::ReadColumns() {
  FLoader->CreateColumns();
  FColumns.BeginUpdate();
  FColumns.Clear();
  for (const TCRLoaderColumn& column : FLoader->Columns) {
    auto& added = static_cast<TDAColumn&>(*FColumns.Add());
    added.Name = column.Name;
    added.FieldType = FConnection->GetFieldTypeMap().GetFieldType(column.DataType);
  }
  FColumns.EndUpdate();
}

// The provider's columns in the order of these. What the table says of them stays, unless the type is
// another.
void TDALoader::WriteColumns() {
  FLoader->CreateColumns();
  const TFieldTypeMap& types = FConnection->GetFieldTypeMap();
  std::vector<TCRLoaderColumn> columns;
  for (int i = 0; i < static_cast<int>(FColumns.Count()); ++i) {
    const TDAColumn& column = Column(i);
    const int found = FLoader->FindColumn(column.Name);
    TCRLoaderColumn& made = columns.emplace_back(found < 0 ? TCRLoaderColumn{.Name = column.Name}
                                                           : FLoader->Columns[static_cast<size_t>(found)]);
    if (found < 0 || types.GetFieldType(made.DataType) != column.FieldType)
      FLoader->ChangeDataType(made, types.GetDataType(column.FieldType));
  }
  FLoader->Columns = std::move(columns);
}

// --- Loading

void TDALoader::PutColumnData(int column, int row, const Variant& value) {
  (FLoader ? *FLoader : InternalLoader()).PutColumnData(column, row, value);
}

void TDALoader::PutData(TCRLoader& loader) {
  if (FColumns.Count() == 0) return;  // nobody would be asked for the end
  Variant value;
  for (int row = 1;; ++row)
    for (int column = 0; column < static_cast<int>(FColumns.Count()); ++column) {
      if (ResetValues) value.Clear();
      bool eof = false;
      OnGetColumnData(*this, Column(column), row, value, eof);
      if (Freed() || loader.Freed()) Abort();
      if (eof) {
        if (column > 0) loader.DiscardRow();
        return;
      }
      loader.PutColumnData(column, row, value);
    }
}

void TDALoader::Load() {
  const InUse inUse(*this);
  TImplicitUse use = BeginLoad();
  // The handlers may end both, and the connection's as well.
  TCRLoader& loader = *FLoader;
  const InUse held(loader), session(FConnection->InternalConnection());
  if (FColumns.Count() == 0)
    ReadColumns();
  else
    WriteColumns();
  const TWait wait;
  WithEnd(
      [&] {
        loader.Prepare();
        if (OnPutData)
          OnPutData(*this);
        else if (OnGetColumnData)
          PutData(loader);
        if (Freed() || loader.Freed()) Abort();
        loader.DoLoad();
        use.Commit(AutoCommit);
      },
      [&] { loader.Finish(); });
  use.End();
}

}  // namespace tervak
