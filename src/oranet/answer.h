// One answer of the server: a row of messages that ends with 04 or 09. Most messages mean the same whatever
// was asked; parameters (08) do not, so the answer is told what its call was. message_reader.h explains the
// fields.
//
//   04  end       call status int, sequence int, end of call, the error's text bytes when there is an error
//   06  rows      row header
//   07  row       the values (value_decoder.h), of a query or of output binds
//   08  parameters
//         logon   count int, pairs: key text, value text, flag int
//         execute count int, numbers; length int, as many bytes; count int, settings; an int; where the
//                 request wanted the rows of each iteration also a count int and as many ints
//         LOB     the locator as it was sent, bare; of a new LOB an int and a byte; amount int; flag byte
//   09  end       call status int, sequence int; of log-off, commit, rollback and ping
//   0B  binds     row header (columns = binds), a byte a bind: 10 out, 20 in, 30 both
//   0E  LOB data  bytes
//   0F  warning   number int, length int, flags int, text bytes when both are not 0
//   10  columns   identity bytes, then longest row int, count int, a byte if there are any, columns, date
//                 text, 4 ints, (5) a text
//   13  flush     the client sends a 13 back
//   15  sent columns   count int, a bit a column, lowest first: the others are as in the row before
//   17  session   a code byte. 02: a text. 05: int, byte, count int, a byte if there are any, settings, int.
//                 04: as 05, then session id int, serial number int. 07: the transaction's id, a text.
//                 08: int, byte, 2 ints, byte, text. 09: int, byte. 0A: int, byte, 3 ints
//   1B  results   count int; each: a byte n and n bytes, columns without their identity, cursor int
//   setting       text, value text, key int
//
// Unproven: 0B but for its native form, 0F, 13, 1B, 17 but for 02 and 05, and the length of the bytes in 08.
#pragma once

#include <optional>

#include "tervak/oranet/row_set.h"

namespace tervak {

enum class TCallKind : uint8_t { Plain, Logon, Execute, Lob };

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

  std::optional<uint8_t> Sequence;  // the call's: an answer with another one has been misread
  bool HasRowCounts = false;        // the request wanted the rows of each iteration
  bool MayDescribe = true;          // columns, ahead of the rows

  TEndOfCall End;
  std::vector<TLogonPair> Pairs;  // of a logon
  TBatchError Warning{};          // code 0: none. The call has succeeded

  struct {  // of a LOB call: what was asked for, then what came
    Bytes* Locator = nullptr;
    Bytes* Data = nullptr;
    bool IsNew = false, WithAmount = false, WithFlag = false;
    int64_t Amount = 0;
    bool Flag = false;
  } Lob;

 private:
  bool ReadMessage();  // False: that was the last one
  void ReadEnd();
  bool EndFits() const;
  void ReadSetting();
  void ReadParameters();
  void ReadQueryParameters();
  void ReadOutputDirections();
  void ReadImplicitResults();
  bool ReadUnprovenSessionMessage(uint8_t code);
  bool ReadSessionMessage();  // False: the answer has ended

  TMessageReader& FReader;
  TCallKind FKind;
  TCursor* FCursor;
  TOutputBinds* FBinds;
};

// The columns of a query. A description that is a message of its own begins with the statement's identity.
void ReadDescription(TMessageReader& reader, std::vector<TColumn>& columns, bool withIdentity);

}  // namespace tervak
