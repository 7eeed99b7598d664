// The values of TIMESTAMP and INTERVAL fields and parameters.
#pragma once

#include <variant>

#include "tervak/oracle/oci_descriptor.h"
#include "tervak/oracle/ora_value.h"
#include "tervak/oranet/net_time.h"
#include "tervak/runtime/datetime.h"
#include "tervak/runtime/variant.h"

namespace tervak {

TSQLTimeStamp ToSQLTimeStamp(const TOCIDateTime& value);  // all zero for null; drops what is below 1 ms

// The network client reads and fills such a value itself. A client library has a descriptor of its own for each,
// which BeforeBind and AfterFetch keep in step.
class TOraDescriptorValue : public TSharedObject, public TOraValue {
 public:
  OCIHandle* OCIHandlePtr() override { return FDescriptor ? FDescriptor.Cell() : &FHandle; }
  void SetOCISvcCtx(Ref<TOCISvcCtx> value) override;
  void BeforeBind() override {
    if (FDescriptor && !GetIsNull()) WriteDescriptor();
  }
  void AfterFetch() override {
    if (FDescriptor) ReadDescriptor();
  }
  void AfterFetchOfNull() override { SetNull(); }

 protected:
  explicit TOraDescriptorValue(uint32_t descriptorType) : FDescriptor(descriptorType) {}
  virtual void WriteDescriptor() = 0;  // of a value that is not null
  virtual void ReadDescriptor() = 0;

  OCIHandle FHandle = nullptr;  // of the value, for the network client
  TOCIDescriptor FDescriptor;
};

class TOraTimeStamp : public TOraDescriptorValue {
 public:
  // dtSQLTimeStamp, dtTimeStamp, dtTimeStampTZ or dtTimeStampLTZ.
  explicit TOraTimeStamp(TDataTypeCode dataType);

  TOCIDateTime& Value() { return FDateTime.Value; }
  const TOCIDateTime& Value() const { return FDateTime.Value; }

  bool GetIsNull() override { return Value().IsNull(); }
  void SetNull() override { Value().Clear(); }
  void CopyFrom(TSharedObject& source) override { Assign(SameKind<TOraTimeStamp>(source)); }
  void TakeHandle(TNetHandle& source) override;
  void Assign(const TOraTimeStamp& source);
  int Compare(const TOraTimeStamp& other) const;  // ORA-01870 for null or different kinds

  // By Format, an Oracle format model; empty is the one that the process's format settings give.
  String GetAsString() const;
  void SetAsString(StringView text);  // "" is null; a text that does not fit leaves the value as it was
  TDateTime GetAsDateTime() const;    // 0 for null
  void SetAsDateTime(TDateTime value);
  String GetTimeZone() const { return Value().GetTimeZoneName(); }  // "+05:30"
  // The next two count the fraction in nanoseconds, the others in milliseconds.
  TSQLTimeStamp GetAsTimeStamp() const;
  void SetAsTimeStamp(const TSQLTimeStamp& value);
  TSQLTimeStamp GetAsSQLTimeStamp() const { return ToSQLTimeStamp(Value()); }
  void SetAsSQLTimeStamp(const TSQLTimeStamp& value);
  TSQLTimeStampOffset GetAsSQLTimeStampOffset() const;
  void SetAsSQLTimeStampOffset(const TSQLTimeStampOffset& value);

  // A date, a time stamp or a text of one in the program's form; without an offset the local one holds.
  void SetAsVariant(const Variant& value);

  String Format;
  uint8_t Precision = 6;  // digits of the fraction in texts

 private:
  bool HasZone() const { return Value().DescriptorType() == dtypeTimestampTZ; }
  String FormatInUse(bool signedYear) const;

  void WriteDescriptor() override;
  void ReadDescriptor() override;

  TNetDateTime FDateTime;
};

class TOraInterval : public TOraDescriptorValue {
 public:
  explicit TOraInterval(TDataTypeCode dataType);  // dtIntervalYM or dtIntervalDS

  TOCIInterval& Value() { return static_cast<TNetInterval*>(ObjectOf(FHandle))->Value(); }
  const TOCIInterval& Value() const { return static_cast<TNetInterval*>(ObjectOf(FHandle))->Value(); }

  bool GetIsNull() override { return Value().IsNull(); }
  void SetNull() override { Value().Clear(); }
  void CopyFrom(TSharedObject& source) override { Assign(SameKind<TOraInterval>(source)); }
  void TakeHandle(TNetHandle& source) override;
  void Assign(const TOraInterval& source);       // ORA-01870 when the kinds differ
  int Compare(const TOraInterval& other) const;  // ORA-01870 also for null

  // With the digits that Value().LeadPrecision and FracPrecision say.
  String GetAsString() const;
  void SetAsString(StringView text);  // "" is null; a text that does not fit leaves the value as it was
  // EInvalidCast when the interval is of the other kind.
  void GetYearMonth(int& year, int& month) const;
  void SetYearMonth(int year, int month);
  void GetDaySecond(int& day, int& hour, int& minute, int& second, int& nanoseconds) const;
  void SetDaySecond(int day, int hour, int minute, int second, int nanoseconds);

 private:
  void WriteDescriptor() override;
  void ReadDescriptor() override;

  std::variant<std::monostate, TNetIntervalOf<TOCIIntervalYM>, TNetIntervalOf<TOCIIntervalDS>> FInterval;
};

}  // namespace tervak
