// The values of TIMESTAMP and INTERVAL fields and parameters. OCIHandlePtr() is the cell to bind, and must not
// outlive the object: the network client reads and fills the value itself, a client library has a descriptor of
// its own for each, which BeforeBind and AfterFetch keep in step.
#pragma once

#include <variant>

#include "oracle/oci_descriptor.h"
#include "oracle/ora_value.h"
#include "oranet/net_time.h"
#include "runtime/datetime.h"

namespace tervak {

TSQLTimeStamp ToSQLTimeStamp(const TOCIDateTime& value);  // all zero for null; drops what is below 1 ms

class TOraTimeStamp : public TSharedObject, public TOraValue {
 public:
  // dtSQLTimeStamp, dtTimeStamp, dtTimeStampTZ or dtTimeStampLTZ.
  explicit TOraTimeStamp(TDataTypeCode dataType);

  OCIHandle* OCIHandlePtr() override { return FDescriptor ? FDescriptor.Cell() : &FHandle; }
  void SetOCISvcCtx(Ref<TOCISvcCtx> value) override;
  void BeforeBind() override {
    if (FDescriptor) WriteDescriptor();
  }
  void AfterFetch() override {
    if (FDescriptor) ReadDescriptor();
  }
  void AfterFetchOfNull() override { SetNull(); }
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

  String Format;
  uint8_t Precision = 6;  // digits of the fraction in texts

 private:
  bool HasZone() const { return Value().DescriptorType() == dtypeTimestampTZ; }
  String FormatInUse() const;

  void WriteDescriptor();
  void ReadDescriptor();

  TNetDateTime FDateTime;
  OCIHandle FHandle = HandleOf(&FDateTime);
  TOCIDescriptor FDescriptor;
};

class TOraInterval : public TSharedObject, public TOraValue {
 public:
  explicit TOraInterval(TDataTypeCode dataType);  // dtIntervalYM or dtIntervalDS

  OCIHandle* OCIHandlePtr() override { return FDescriptor ? FDescriptor.Cell() : &FHandle; }
  void SetOCISvcCtx(Ref<TOCISvcCtx> value) override;
  void BeforeBind() override {
    if (FDescriptor) WriteDescriptor();
  }
  void AfterFetch() override {
    if (FDescriptor) ReadDescriptor();
  }
  void AfterFetchOfNull() override { SetNull(); }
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
  void WriteDescriptor();
  void ReadDescriptor();

  std::variant<std::monostate, TNetIntervalOf<TOCIIntervalYM>, TNetIntervalOf<TOCIIntervalDS>> FInterval;
  OCIHandle FHandle;
  TOCIDescriptor FDescriptor;
};

}  // namespace tervak
