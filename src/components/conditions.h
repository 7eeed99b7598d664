#pragma once

#include "tervak/components/da_types.h"

namespace tervak {

// Named conditions that a dataset adds to the WHERE clause of its text.
class TDACondition : public TCollectionItem {
 public:
  using TCollectionItem::TCollectionItem;

  String Name;
  const String& Value() const { return FValue; }
  void SetValue(const String& value);
  bool Enabled() const { return FEnabled; }
  void SetEnabled(bool value);

 protected:
  void AssignTo(TPersistent& target) const override;

 private:
  void Reapply();
  String FValue;
  bool FEnabled = true;
};

class TDAConditions : public TCollection {
 public:
  explicit TDAConditions(TCustomDADataSet& dataSet);

  TDACondition& GetItem(int index) const { return static_cast<TDACondition&>(*Item(index)); }
  TDACondition& AddCondition(const String& name, const String& value, bool enabled = true);
  // Puts the enabled conditions into the dataset's text and opens it again when it was open. From then on a
  // change of a condition does the same.
  void Apply();
  bool Applied() const { return FApplied; }
  void ForgetBaseSQL();                             // the application gave the dataset another text
  void Assign(const TPersistent& source) override;  // of a dataset whose text this one has taken

 private:
  TCustomDADataSet& FDataSet;
  String FBaseSQL;    // the text without them; empty until they are applied
  String FWhereText;  // applied last
  bool FApplied = false;
  bool FApplying = false;
};

}  // namespace tervak
