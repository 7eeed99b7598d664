// Values of one large-object column as files: a row each.
#include <unordered_map>

#include "tervak/runtime/streams.h"
#include "tervak/tool/commands.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/result_columns.h"
#include "tervak/tool/task.h"

namespace tervak {
namespace {

constexpr StringView kParams[] = {u"buffer",   u"schema", u"table",   u"lobfield", u"namefield",
                                  u"extfield", u"folder", u"fileext", u"where",    u"countpersub"};

class TLobExporter {
 public:
  explicit TLobExporter(const TTaskParams& params);
  int64_t Export();  // the number of files

 private:
  int64_t GetRecordCount();  // 0 when the server cannot tell
  void Open();
  String FolderOf(int64_t written) const;
  String FilePath(const String& folder, int64_t row);
  void Save(const String& path);

  String FFolder, FLobField, FNameField, FExtField, FFileExt;
  String FSource;           // the table and the rows of it
  int FFilesPerFolder = 0;  // 0 = all in one
  int FBuffer;
  Made<TUniQuery> FQuery;
  std::vector<TResultColumn> FColumns;
  std::unordered_map<String, int64_t> FPaths;  // of this run's files, and how many rows would have had each
};

TLobExporter::TLobExporter(const TTaskParams& params)
    : FFolder(params.Value(u"folder")),
      FLobField(params.Value(u"lobfield")),
      FNameField(params.Value(u"namefield")),
      FExtField(params.Value(u"extfield")),
      FFileExt(params.Value(u"fileext")),
      FBuffer(params.Number(u"buffer", 0)) {
  TDataOperator& data = TDataOperator::GetInstance();
  FSource = u" from " + data.TableName(params.Value(u"table"), params.Value(u"schema")).Sql();
  if (const String where = params.Value(u"where"); !where.empty())
    FSource += (AnsiLowerCase(where).starts_with(u"where") ? u" " : u" where ") + where;
  if (!params.Value(u"countpersub").empty()) {
    FFilesPerFolder = params.Number(u"countpersub", 1000);
    if (FFilesPerFolder <= 0) FFilesPerFolder = 1000;
  }
  FQuery.SetConnection(&data.Connection);
  FQuery.SetUniDirectional(true);
}

int64_t TLobExporter::GetRecordCount() {
  int64_t count = 0;
  Quietly([&] {
    FQuery.SetSQL(u"select count(*)" + FSource);
    FQuery.Open();
    count = FQuery.Fields()[0]->AsLargeInt();
  });
  FQuery.Close();
  return count;
}

void TLobExporter::Open() {
  String items = SqlNameOf(FLobField);
  for (const String& field : {FNameField, FExtField})
    if (!field.empty()) items += u"," + SqlNameOf(field);
  if (FBuffer > 0) FQuery.SetFetchRows(std::min(FBuffer, 65535));
  // A value is read from the server when it is saved, and not kept.
  FQuery.SpecificOptions.SetValue(u"DeferredLobRead", u"True");
  FQuery.SpecificOptions.SetValue(u"CacheLobs", u"False");
  FQuery.SetSQL(u"select " + items + FSource);
  FQuery.Open();
  FColumns = GetResultColumns(FQuery);
  if (!FColumns[0].IsBlob()) throw EDatabaseError(FLobField + u" is not a large-object column.");
}

String TLobExporter::FolderOf(int64_t written) const {
  if (FFilesPerFolder == 0) return FFolder;
  const int64_t first = written - written % FFilesPerFolder;
  return FFolder + Format(u"/%d-%d", first + 1, first + FFilesPerFolder);
}

// Rows that share a name, or have none, get a number behind it.
String TLobExporter::FilePath(const String& folder, int64_t row) {
  const String name = FNameField.empty() ? IntToStr(row) : SafeFileName(FQuery.Fields()[1]->AsString());
  String extension = FExtField.empty() ? FFileExt : FQuery.Fields()[FNameField.empty() ? 1 : 2]->AsString();
  if (!extension.empty()) extension = u"." + SafeFileName(extension);
  const String wanted = folder + u"/" + name + extension;
  String path = wanted;
  if (FNameField.empty()) return path;
  while (!FPaths.try_emplace(path, 1).second)
    path = folder + u"/" + name + u"_" + IntToStr(++FPaths[wanted]) + extension;
  return path;
}

void TLobExporter::Save(const String& path) {
  auto& lob = static_cast<TBlobField&>(*FQuery.Fields()[0]);
  if (!FColumns[0].IsClob()) {
    lob.SaveToFile(path);
    return ForgetLob(lob);
  }
  TFileStream file(path, TFileMode::Create);
  FColumns[0].ReadPieces([&](StringView piece) {
    const AnsiString bytes = WideToAnsi(piece);
    file.WriteExact(bytes.data(), bytes.size());
  });
}

int64_t TLobExporter::Export() {
  const int64_t total = GetRecordCount();
  Open();
  if (!DirectoryExists(FFolder)) CreateDir(FFolder);
  TDots dots(total);
  int64_t written = 0;
  for (int64_t row = 1; !FQuery.Eof() && (total == 0 || row <= total); FQuery.Next(), ++row) {
    if (!FQuery.Fields()[0]->IsNull()) {
      const String folder = FolderOf(written++);
      if (!DirectoryExists(folder)) CreateDir(folder);
      Save(FilePath(folder, row));
    }
    dots.Step(row);
  }
  return written;
}

}  // namespace

void TLobExportCmd::Run(const std::vector<String>& words) {
  const TTaskParams params(*this, words, kParams);
  TDataOperator& data = TDataOperator::GetInstance();
  if (!data.Connected()) return Log(u"Please logon before export lob data.");
  if (!params.Require({{u"table", u"Please set table."},
                       {u"lobfield", u"Please set lobfield."},
                       {u"folder", u"Please set folder."}}))
    return;
  LogElapsed(*this, [&] {
    const int64_t files = TLobExporter(params).Export();
    Log(Format(u"Export succeeded. %d records.", files));
  });
}

}  // namespace tervak
