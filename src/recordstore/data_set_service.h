// What a dataset over the record store leaves to others: how changes reach the database (the updater), which
// classes its fields have, and how a column looks in an XML export. Layers above derive their own.
#pragma once

#include "tervak/recordstore/field_desc.h"
#include "tervak/runtime/fields.h"
#include "tervak/runtime/update_status.h"

namespace tervak {

class TDataSetService;
class TMemDataSet;
class XmlTextWriter;

// Writes one record to the database. The base writes nothing.
class TDataSetUpdater : public TObject {
 public:
  explicit TDataSetUpdater(TDataSetService& service);

  virtual bool PerformAppend() { return true; }
  virtual bool PerformDelete() { return true; }
  virtual bool PerformUpdate() { return true; }
  virtual bool PerformLock() { return true; }
  virtual bool PerformUnLock() { return true; }
  // A batch collects changes and sends them together.
  virtual bool IsBatchUpdate() { return false; }
  virtual bool NeedFlushBatch() { return false; }
  virtual void FlushBatch() {}

 protected:
  TDataSetService& FService;
  TMemDataSet& FDataSet;
};

class TDataSetService : public TObject {
 public:
  explicit TDataSetService(TMemDataSet& dataSet) : FDataSet(dataSet) {}

  TMemDataSet& DataSet() const { return FDataSet; }
  TDataSetUpdater* Updater() const { return FUpdater.get(); }
  virtual void CreateDataSetUpdater();
  virtual void SetUpdater(Own<TDataSetUpdater> updater);

  virtual void InitFieldDef(const TFieldDef& def);  // gives a numeric field the range of its column
  virtual TFieldClass GetFieldClass(TFieldType type) { return DefaultFieldClass(type); }
  virtual void LinkFieldDescs();  // marks the columns for which the user made a field
  virtual bool SetProp(int propId, const Variant& value);  // these two know no property here
  virtual bool GetProp(int propId, Variant& value);

  // The parts of an XML export that describe a column, and the text of a value.
  virtual void WriteFieldXMLType(TField& field, const TFieldDesc& desc, const String& name,
                                 XmlTextWriter& writer);
  virtual void WriteFieldXMLAttributes(TField& field, const TFieldDesc& desc, const String& name,
                                       XmlTextWriter& writer);
  virtual String GetFieldXMLValue(TField& field, const TFieldDesc& desc);  // not escaped

 protected:
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;

  TMemDataSet& FDataSet;
  Own<TDataSetUpdater> FUpdater;
};

using TDataSetServiceClass = ClassRef<TDataSetService, TMemDataSet&>;

}  // namespace tervak
