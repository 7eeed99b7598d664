// One answer of the server: a row of messages that ends with the end of call. Most messages mean the same
// whatever was asked; parameters (8) do not, so the answer is told what its call was.
#pragma once

#include "oranet/row_set.h"

namespace tervak {

enum class TCallKind : uint8_t { Plain, Logon, Version, Execute, Lob };

struct TLogonPair {
  AnsiString Key, Value;
  uint32_t Flag;
};

// Receives the values that a call gives back into its binds.
class TOutputBinds {
 public:
  virtual ~TOutputBinds() = default;
  virtual void SetDirections(std::vector<uint8_t> directions) = 0;  // 10 out, 20 in, 30 both
  virtual void ReadRow(TMessageReader& reader) = 0;
  virtual void Restart() = 0;
};

class TAnswer {
 public:
  TAnswer(TMessageReader& reader, TCallKind kind, TCursor* cursor = nullptr, TOutputBinds* binds = nullptr)
      : FReader(reader), FKind(kind), FCursor(cursor), FBinds(binds) {}

  void Read();     // an error of the server lies in End afterwards
  void Restart();  // forgets what has come

  TEndOfCall End;
  uint32_t CallStatus = 0;
  std::vector<TLogonPair> Pairs;  // of a logon
  AnsiString Banner;              // of a version call
  uint32_t Version = 0;

  struct {  // of a LOB call: what was asked for, then what came
    Bytes* Locator = nullptr;
    Bytes* Data = nullptr;
    bool IsNew = false, WithAmount = false, WithFlag = false;
    int64_t Amount = 0;
    bool Flag = false;
  } Lob;

 private:
  bool ReadMessage();  // False: that was the last one
  void ReadParameters();
  void ReadQueryParameters();
  void ReadOutputDirections();
  void ReadImplicitResults();
  void ReadServerPiggyback();

  TMessageReader& FReader;
  TCallKind FKind;
  TCursor* FCursor;
  TOutputBinds* FBinds;
  int FWarning = 0;
  AnsiString FWarningText;
};

// The columns of a query. A description that is a message of its own begins with the statement's identity.
void ReadDescription(TMessageReader& reader, std::vector<TColumn>& columns, bool withIdentity);

}  // namespace tervak
