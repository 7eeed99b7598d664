// Loads rows past the SQL engine: a client library turns arrays of values into blocks of the table.
#pragma once

#include "tervak/oracle/oci_connection.h"
#include "tervak/provider/loader.h"

namespace tervak {

enum TDirectPathAction : uint8_t { _dpAbort, _dpFail, _dpIgnore };

// Values travel as text, which keeps every digit of a number, and DATEs in the server's form.
class TDirectPathLoad {
 public:
  // `row` counts from 0, among the rows of this load; `column` from 0.
  using TErrorProc =
      std::function<void(const EOraError& error, int column, int row, TDirectPathAction& action)>;

  TDirectPathLoad(TOCIConnection& connection, const String& table,
                  const std::vector<TCRLoaderColumn>& columns, bool quoteNames);
  ~TDirectPathLoad();  // what was sent and not finished is given up
  TDirectPathLoad(const TDirectPathLoad&) = delete;
  TDirectPathLoad& operator=(const TDirectPathLoad&) = delete;

  int MaxRows() const { return FMaxRows; }
  void Put(int column, int row, const Variant& value);  // a row from 0 to MaxRows() - 1
  // Sends the first `rows`, and forgets them. A row that is refused is reported; without a handler it fails.
  // EAbort after _dpAbort.
  void Send(int rows, const TErrorProc& onError);
  void Finish();  // the rows are there for others

 private:
  enum TForm : uint8_t { Text, Number, Date, Time, TimeTZ, Raw, Lob, BinaryLob };
  struct TColumn {
    String Name;
    TForm Form;
  };
  struct TCell {
    AnsiString Value;
    bool IsNull = true;
  };
  static TForm FormOf(const TCRLoaderColumn& column);

  void Prepare(const String& table, const std::vector<TCRLoaderColumn>& columns, bool quoteNames);
  void DescribeColumn(OCIHandle list, uint32_t position, const TCRLoaderColumn& column, bool quoteNames);
  OCIHandle Alloc(OCIHandle parent, uint32_t type);
  void Set(OCIHandle handle, uint32_t type, uint32_t attribute, const void* value, uint32_t size = 0);
  void SetText(OCIHandle handle, uint32_t type, uint32_t attribute, const String& text);
  uint32_t GetNumber(uint32_t attribute);  // of the array
  template <class F>
  TOCIResult Call(F&& call);
  void Report(const TOCIResult& result, int row, const TErrorProc& onError);
  void SendStream(int firstRow, const TErrorProc& onError);
  AnsiString ToText(const TColumn& column, const Variant& value) const;

  TOCIConnection& FConnection;
  const Ref<TOCISvcCtx> FSvcCtx;
  OCIHandle FContext = nullptr, FArray = nullptr, FStream = nullptr;
  bool FUnfinished = false;
  char16_t FDecimalSeparator = u'.';
  int FMaxRows = 0;
  int FSentRows = 0;
  std::vector<TColumn> FColumns;
  std::vector<TCell> FCells;  // row by row
};

}  // namespace tervak
