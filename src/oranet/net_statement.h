#pragma once

#include "tervak/common/keyed_list.h"
#include "tervak/oranet/net_session.h"
#include "tervak/oranet/net_value.h"
#include "tervak/oranet/sql_scan.h"

namespace tervak {

// A column of the select list. Owned by its statement, until that is prepared or executed anew.
class TNetValueDescriptor : public TNetHandle {
 public:
  TNetValueDescriptor(TNetHandle* parent, const TColumn& column) : TNetHandle(parent), FColumn(column) {}
  int32_t AttrGet(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;

 private:
  TColumn FColumn;
  AnsiString FName, FTypeName, FTypeSchema;
};

class TNetStatement : public TNetHandle {
 public:
  explicit TNetStatement(TNetHandle* parent);
  ~TNetStatement() override;  // the server's cursor closes with the next call

  int32_t AttrGet(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;
  int32_t AttrSet(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;
  int32_t ParamGet(TNetErrorHandle* error, TNetHandle*& param, uint32_t position) override;  // from 1

  void SetSession(TNetSession* session);
  int32_t Prepare(TNetErrorHandle* error, String sql);

  // A name may come with or without its colon and in any case, and stands for all its places.
  int32_t BindByName(TNetHandle*& bind, TNetErrorHandle* error, const String& name, const TBind& buffer);
  int32_t BindByPos(TNetHandle*& bind, TNetErrorHandle* error, uint32_t position, const TBind& buffer);
  int32_t DefineByPos(TNetHandle*& define, TNetErrorHandle* error, uint32_t position,
                      const TValueBuffer& buffer);

  int32_t Describe(TNetErrorHandle* error);
  // A query: `iterations` rows are fetched at once. Else: rows rowOffset .. iterations - 1 of the binds.
  int32_t Execute(TNetErrorHandle* error, uint32_t iterations, uint32_t rowOffset, uint32_t mode);
  int32_t Fetch(TNetErrorHandle* error, uint32_t rows);
  TNetStatement* NextResult();  // an implicit one, which stays owned here; null after the last

  void Adopt(std::shared_ptr<TTCSession> connection, TCursor&& cursor);  // becomes an opened cursor

 private:
  int32_t BindPlaces(TNetHandle*& bind, TNetErrorHandle* error, const TBind& buffer,
                     const std::vector<size_t>& places);
  TTCSession& Connection();
  void CloseCursor() noexcept;
  void DescribeIfNeeded();
  void DefineTexts();
  int32_t FetchRows(uint32_t rows);

  TNetSession* FSession = nullptr;
  std::shared_ptr<TTCSession> FConnection;  // the one FCursor lives on
  TCursor FCursor;
  String FSql;
  TSqlScan FScan;
  std::vector<std::unique_ptr<TNetBind>> FBinds;
  std::vector<TNetBind*> FPlaces;                // one for each placeholder of FScan
  TNameMap<std::vector<size_t>> FPlacesOfNames;  // with the names that FScan has; empty = to be built
  std::vector<std::unique_ptr<TNetDefine>> FDefines;
  std::vector<TValueBuffer> FDefined;  // what the session fills now
  std::vector<std::unique_ptr<TNetValueDescriptor>> FColumns;
  std::vector<std::unique_ptr<TNetStatement>> FImplicitResults;
  size_t FNextResult = 0;
  uint64_t FRowsFetched = 0;
  uint32_t FPrefetch = 1;   // rows; 0: as many as FReadAhead holds
  uint32_t FReadAhead = 0;  // bytes
  bool FExecuted = false;
  bool FAdopted = false;  // the cursor came from the server, without a text
};

}  // namespace tervak
