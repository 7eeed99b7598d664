// Values of one large-object column as files: a row each.
#include "common/encoding.h"
#include "runtime/console.h"
#include "runtime/streams.h"
#include "tool/commands.h"
#include "tool/data_operator.h"
#include "tool/file_text.h"
#include "tool/result_columns.h"
#include "tool/task.h"

namespace tervak {
namespace {

constexpr StringView kExportParams[] = {u"buffer",   u"schema", u"table",   u"lobfield", u"namefield",
                                        u"extfield", u"folder", u"fileext", u"where",    u"countpersub"};
constexpr StringView kImportParams[] = {u"schema", u"table",   u"lobfield",   u"namefield",
                                        u"folder", u"fileext", u"importtype", u"recursive"};

String SubFolder(const String& folder, int64_t written, int size) {
  return folder + Format(u"/%d-%d", written + 1, written + size);
}

void ExportLobs(TCommand& command, const TTaskParams& params, TDataOperator& data) {
  const String nameField = params.Value(u"namefield"), extField = params.Value(u"extfield");
  const String table = data.TableName(params.Value(u"table"), params.Value(u"schema")).Sql();
  String where = params.Value(u"where");
  if (!where.empty()) where = (StartsWith(AnsiLowerCase(where), u"where") ? u" " : u" where ") + where;
  String select = u"select " + SqlNameOf(params.Value(u"lobfield"));
  for (const String& field : {nameField, extField})
    if (!field.empty()) select += u"," + SqlNameOf(field);

  Made<TUniQuery> query;
  query.SetConnection(&data.Connection);
  query.SetUniDirectional(true);
  int64_t total = 0;
  Quietly([&] {
    query.SetSQL(u"select count(*) from " + table + where);
    query.Open();
    total = query.Fields()[0]->AsLargeInt();
  });
  query.Close();
  if (int buffer = params.Number(u"buffer", 0); buffer > 0) query.SetFetchRows(std::min(buffer, 65535));
  // A value is read from the server when it is saved, and not kept.
  query.SpecificOptions.SetValue(u"DeferredLobRead", u"True");
  query.SpecificOptions.SetValue(u"CacheLobs", u"False");
  query.SetSQL(select + u" from " + table + where);
  query.Open();

  const bool subFolders = !params.Value(u"countpersub").empty();
  int perFolder = params.Number(u"countpersub", 1000);
  if (perFolder <= 0) perFolder = 1000;
  String folder = params.Value(u"folder");
  if (!DirectoryExists(folder)) CreateDir(folder);
  const String root = folder;
  TBlobField* lob = dynamic_cast<TBlobField*>(query.Fields()[0]);
  if (!lob) throw EDatabaseError(params.Value(u"lobfield") + u" is not a large-object column.");
  TResultColumn column = GetResultColumns(query)[0];
  TDots dots(total);
  int64_t read = 0, written = 0;
  for (; !query.Eof() && (total == 0 || read < total); query.Next()) {
    ++read;
    if (!lob->IsNull()) {
      if (subFolders && written % perFolder == 0) {
        folder = SubFolder(root, written, perFolder);
        if (!DirectoryExists(folder)) CreateDir(folder);
      }
      const String name = nameField.empty() ? IntToStr(read) : SafeFileName(query.Fields()[1]->AsString());
      const String extension =
          extField.empty() ? params.Value(u"fileext") : query.Fields()[nameField.empty() ? 1 : 2]->AsString();
      const String path =
          folder + u"/" + name + (extension.empty() ? String() : u"." + SafeFileName(extension));
      if (column.IsClob()) {
        TFileStream file(path, TFileMode::Create);
        column.ReadPieces([&](StringView piece) {
          const AnsiString bytes = WideToAnsi(piece);
          file.WriteExact(bytes.data(), bytes.size());
        });
      } else {
        lob->SaveToFile(path);
        ForgetLob(*lob);
      }
      ++written;
    }
    dots.Step(read);
  }
  TConsole::Get().WriteLine();
  command.Log(Format(u"Export succeeded. %d records.", written));
}

class TLobImporter {
 public:
  TLobImporter(TCommand& command, const TTaskParams& params, TDataOperator& data)
      : FCommand(command), FRecursive(TryStrToBool(params.Value(u"recursive")).value_or(false)) {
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
    TDots dots(FTotal);
    ImportFolder(folder, dots);
    FQuery.UnPrepare();
    TConsole::Get().WriteLine();
    FCommand.Log(Format(u"Import completed. Total %d records. Error %d records.", FDone, FErrors));
  }

 private:
  void ImportFolder(const String& folder, TDots& dots) {
    ForEachFile(folder, FMask, [&](const String& name) {
      const String path = folder + u"/" + name;
      try {
        const size_t dot = name.find(u'.');
        FQuery.ParamByName(u"name_value").SetAsString(name.substr(0, dot));
        TDAParam& lob = FQuery.ParamByName(u"lob_value");
        lob.ParamType = ptInput;
        LoadValue(lob, path);
        FQuery.Execute();
      } catch (const Exception& e) {
        FCommand.Log(path + u" can not import: " + e.Message());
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
    if (const TFileEncoding marked = EncodingFromBom(path);
        marked == TFileEncoding::Unicode || marked == TFileEncoding::UnicodeBigEndian) {
      const Encoding& encoding =
          marked == TFileEncoding::Unicode ? Encoding::Unicode() : Encoding::BigEndianUnicode();
      return lob.SetAsWideString(encoding.GetString(bytes.subspan(2)));
    }
    const AnsiView text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    if (!IsValidAnsi(text)) throw Exception(u"not valid text in the system's code page");
    lob.SetAsAnsiString(text);
  }

  TCommand& FCommand;
  Made<TUniQuery> FQuery;
  TFieldType FLobType;
  String FMask;
  bool FRecursive;
  int FTotal = 0, FDone = 0, FErrors = 0;
};

}  // namespace

void TLobExportCmd::Execute(const String& text) {
  const TTaskParams params(*this, text, kExportParams);
  TDataOperator& data = TDataOperator::GetInstance();
  if (!data.Connected()) return Log(u"Please logon before export lob data.");
  if (!params.Require({{u"table", u"Please set table."},
                       {u"lobfield", u"Please set lobfield."},
                       {u"folder", u"Please set folder."}}))
    return;
  LogElapsed(*this, [&] { ExportLobs(*this, params, data); });
}

void TLobImportCmd::Execute(const String& text) {
  const TTaskParams params(*this, text, kImportParams);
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
