// Files as values of one large-object column: a row each.
#include "tervak/common/encoding.h"
#include "tervak/runtime/streams.h"
#include "tervak/tool/commands.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/file_text.h"
#include "tervak/tool/line_splitter.h"
#include "tervak/tool/task.h"

namespace tervak {
namespace {

constexpr StringView kParams[] = {u"schema", u"table",   u"lobfield",   u"namefield",
                                  u"folder", u"fileext", u"importtype", u"recursive"};

// Bytes that are no UTF-8 count as Latin-1.
String TextOfFileName(String name) {
  for (size_t i = 0; i < name.size(); ++i) {
    const bool isPair = i > 0 && name[i - 1] >= 0xD800 && name[i - 1] <= 0xDBFF;
    if (name[i] >= 0xDC80 && name[i] <= 0xDCFF && !isPair) name[i] -= 0xDC00;
  }
  return name;
}

class TLobImporter {
 public:
  TLobImporter(TCommand& command, const TTaskParams& params, TDataOperator& data)
      : FCommand(command), FData(data), FRecursive(TryStrToBool(params.Value(u"recursive")).value_or(false)) {
    const String extension = params.Value(u"fileext");
    FMask = extension.empty() ? u"*.*" : u"*." + extension;
    const String table = data.TableName(params.Value(u"table"), params.Value(u"schema")).Sql();
    const String lob = SqlNameOf(params.Value(u"lobfield")), name = SqlNameOf(params.Value(u"namefield"));
    FQuery.SetConnection(&data.Connection);
    FQuery.SetSQL(u"select " + lob + u" from " + table + u" where rownum<1");
    FQuery.Open();
    FLobType = FQuery.Fields()[0]->DataType();
    FQuery.Close();
    FQuery.SetSQL(
        params.Lower(u"importtype") == u"update"
            ? u"update " + table + u" set " + lob + u" = :lob_value where " + name + u" = :name_value"
            : u"insert into " + table + u" (" + name + u"," + lob + u") values (:name_value,:lob_value)");
    FQuery.Prepare();
  }

  void Run(const String& folder) {
    FTotal = GetFileCount(folder, FMask, FRecursive);
    {
      TDots dots(FTotal);
      ImportFolder(folder, dots);
    }
    FQuery.UnPrepare();
    FCommand.Log(Format(u"Import completed. Total %d records. Error %d records.", FDone, FErrors));
  }

 private:
  void ImportFolder(const String& folder, TDots& dots) {
    ForEachFile(folder, FMask, [&](const String& name) {
      const String path = folder + u"/" + name;
      try {
        const size_t dot = name.find(u'.');
        FQuery.ParamByName(u"name_value").SetAsString(TextOfFileName(name.substr(0, dot)));
        TDAParam& lob = FQuery.ParamByName(u"lob_value");
        lob.ParamType = ptInput;
        LoadValue(lob, path);
        FQuery.Execute();
      } catch (const Exception& e) {
        dots.EndLine();
        FCommand.Log(path + u" can not import: " + e.Message());
        if (!FData.Connected())
          throw Exception(Format(u"Import failed. %d of %d files were imported.", FDone - FErrors, FTotal));
        ++FErrors;
      }
      dots.Step(++FDone);
      return FDone < FTotal;
    });
    if (FRecursive && FDone < FTotal)
      ForEachFolder(folder, [&](const String& name) {
        ImportFolder(folder + u"/" + name, dots);
        return FDone < FTotal;
      });
  }

  void LoadValue(TDAParam& lob, const String& path) {
    if (FLobType == ftBlob || FLobType == ftOraBlob) return lob.LoadFromFile(path, FLobType);
    TMemoryStream file;
    file.LoadFromFile(path);
    const std::span<const uint8_t> bytes = file.Data();
    lob.SetDataType(FLobType);
    AnsiView text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    const Encoding* const marked = Encoding::TakeMark(text);
    if (marked && marked != &Encoding::UTF8())
      return lob.SetAsWideString(marked->GetString(text.data(), text.size()));
    if (!IsValidAnsi(text)) throw Exception(u"not valid text in the system's code page");
    lob.SetAsAnsiString(text);
  }

  TCommand& FCommand;
  TDataOperator& FData;
  Made<TUniQuery> FQuery;
  TFieldType FLobType;
  String FMask;
  bool FRecursive;
  int FTotal = 0, FDone = 0, FErrors = 0;
};

}  // namespace

void TLobImportCmd::Run(const std::vector<String>& words) {
  const TTaskParams params(*this, words, kParams);
  TDataOperator& data = TDataOperator::GetInstance();
  if (!data.Connected()) return Log(u"Please logon before import lob data.");
  if (!params.Require({{u"table", u"Please set table."},
                       {u"lobfield", u"Please set lobfield."},
                       {u"namefield", u"Please set namefield."},
                       {u"folder", u"Please set folder."}}))
    return;
  const String folder = params.Value(u"folder");
  if (!DirectoryExists(folder)) return Log(u"Folder " + folder + u" not exist.");
  LogElapsed(*this, [&] { TLobImporter(*this, params, data).Run(folder); });
}

}  // namespace tervak
