// What the universal components ask about the database behind a connection: one object for each kind of
// database, found by its name.
#pragma once

#include <array>

#include "tervak/components/connection_string.h"
#include "tervak/components/dataset_service.h"
#include "tervak/components/field_type_infos.h"
#include "tervak/components/params.h"
#include "tervak/components/script_processor.h"
#include "tervak/components/server_enumerator.h"
#include "tervak/provider/connection_pool.h"
#include "tervak/universal/connect_dialog_service.h"
#include "tervak/universal/options.h"
#include "tervak/universal/sql_formatter.h"

namespace tervak {

// What an option belongs to: the component that the user sets it on.
enum TOptionsKind : uint8_t { okConnection, okSQL, okDataSet, okTransaction, okLoader };
constexpr size_t kOptionsKinds = okLoader + 1;

class TUniProvider : public TObject {
 public:
  virtual String GetProviderName() const = 0;
  virtual TCRConnectionClass GetConnectionClass() const = 0;
  virtual TConnectionStringBuilderClass GetConnectionStringClass() const = 0;
  virtual TSQLParserClass GetParserClass() const = 0;
  virtual TDataSetServiceClass GetDataSetServiceClass() const = 0;
  virtual TDAScriptProcessorClass GetScriptProcessorClass() const = 0;
  virtual const TFieldTypeMap& GetFieldTypeMap() const = 0;
  virtual std::unique_ptr<TUniSqlFormatter> CreateSqlFormatter() const = 0;
  // The class of a field, by the type of its column; null: the usual one.
  virtual TFieldClass GetFieldClass(TFieldType, TDataTypeCode) const { return {}; }

  // Pools of connections, and what describes a connection to them; null: there are none.
  virtual TCRConnectionPoolManager* GetConnectionPoolManager() const { return nullptr; }
  virtual std::shared_ptr<TCRConnectionParameters> CreateConnectionParameters() const {
    return New<TCRConnectionParameters>();
  }
  virtual Own<TCRServerEnumerator> CreateServerEnumerator() const { return New<TCRServerEnumerator>(); }
  virtual Own<TConnectDialogService> CreateConnectDialogService() const {
    return New<TConnectDialogService>();
  }

  virtual bool IsDatabaseSupported() const { return false; }  // TUniConnection.Database and Port
  virtual bool IsPortSupported() const { return false; }
  virtual bool IsMultipleTransactionsSupported() const { return false; }
  virtual bool NeedFullFieldDefNames() const { return false; }  // elements of arrays are named "LIST[0]"
  virtual bool NeedParamParsing() const { return true; }        // ":name" is a parameter
  virtual bool NeedUnknownParamOutput() const { return true; }  // parameters without a direction may return
  virtual bool NeedRecreateProcCall() const { return false; }   // before every execution

  // The object that holds a large value or cursor of a parameter at the provider.
  virtual Ref<TSharedObject> CreateParamObject(const TDAParam& param, bool isUnicode) const;
  // Whether `object` is one that CreateParamObject would make.
  virtual bool IsParamObject(const TDAParam& param, const TSharedObject& object) const;
  virtual bool NeedBlobUnicode(TDAParam& param) const { return param.DataType() == ftWideMemo; }

  const TOptionsList& GetOptions(TOptionsKind kind) const { return *FOptions[kind]; }
  // Gives an object of the provider all options that it receives.
  virtual void SetObjectProps(TObject& object, const TStrings& options) const;

 protected:
  void AfterConstruction() override;
  virtual void CreateOptions(TOptionsKind kind, TOptionsList& options) = 0;

 private:
  std::array<std::unique_ptr<TOptionsList>, kOptionsKinds> FOptions;
};

// Names compare without case. The known names outnumber the providers that are there.
class TUniProviders {
 public:
  static TUniProviders& Get();  // has the Oracle provider

  void RegisterProvider(Own<TUniProvider> provider);   // in place of one of the same name
  TUniProvider* GetProvider(StringView name) const;    // null when there is none
  TUniProvider& CheckProvider(StringView name) const;  // raises what is wrong with the name

 private:
  TUniProviders();
  mutable TCriticalSection FLock;
  std::vector<Own<TUniProvider>> FProviders;
};

}  // namespace tervak
