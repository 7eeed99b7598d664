#include "tervak/oranet/answer.h"

#include "tervak/runtime/text.h"

namespace tervak {
namespace {

enum : uint8_t {
  mtEndOfCall = 4,
  mtRowHeader = 6,
  mtRow = 7,
  mtParameters = 8,
  mtStatus = 9,
  mtOutputDirections = 0x0B,
  mtLobData = 0x0E,
  mtWarning = 0x0F,
  mtDescription = 0x10,
  mtFlush = 0x13,
  mtSentColumns = 0x15,
  mtSession = 0x17,
  mtImplicitResults = 0x1B,
};

constexpr uint8_t kCompilationWarning = 0x20;
constexpr uint32_t kDateSize = 7;

// The rest of a column after its type. Unproven: annotations that are there.
void ReadColumn(TMessageReader& reader, TColumn& column) {
  reader.ReadColumnType(column);
  if (column.Type == otOpaque) column.Type = otObject;                // the same in every respect
  if (column.Type == otDate && column.Size) column.Size = kDateSize;  // described with 1
  column.Nullable = reader.Byte() != 0;
  reader.Byte();  // length of the name
  column.Name = FromUtf8(reader.Ansi(reader.Text()));
  column.TypeSchema = FromUtf8(reader.Ansi(reader.Text()));
  column.TypeName = FromUtf8(reader.Ansi(reader.Text()));
  reader.Int(2);  // position
  if (reader.Level >= 6) reader.Int(4);
  if (reader.Level >= 17) {  // the domain
    reader.Text();
    reader.Text();
  }
  if (reader.Level >= 20 && reader.Int(4) != 0) {
    reader.Byte();
    const uint32_t annotations = reader.Unsigned(4);
    reader.Byte();
    for (uint32_t i = 0; i < annotations; ++i) {
      reader.Text();
      reader.Text();
      reader.Int(4);
    }
    reader.Int(4);
  }
  if (reader.Level >= 24) {  // of a vector
    reader.Int(4);
    reader.Byte();
    reader.Byte();
  }
}

}  // namespace

void ReadDescription(TMessageReader& reader, std::vector<TColumn>& columns, bool withIdentity) {
  if (withIdentity) reader.Value();
  reader.Int(4);  // the longest row
  const uint32_t count = reader.Unsigned(4);
  if (count) reader.Byte();
  columns.clear();
  for (uint32_t i = 0; i < count; ++i) ReadColumn(reader, columns.emplace_back());
  reader.Text();  // the server's date
  for (int i = 0; i < 4; ++i) reader.Int(4);
  if (reader.Level >= 5) reader.Text();
}

void TAnswer::Read() {
  for (;;) {
    try {
      while (ReadMessage()) {
      }
      break;
    } catch (const TAnswerRestarted&) {
      FReader.Restart();
      Restart();
    }
  }
  // A unit that was created with errors: the call succeeded, and the caller must hear of them.
  constexpr int kCompiledWithErrors = 24344;
  if (End.Error == 0 && (End.Warning & kCompilationWarning || Warning.Code == kCompiledWithErrors)) {
    End.Error = kCompiledWithErrors;
    End.Text = "ORA-24344: success with compilation error";
  }
}

void TAnswer::Restart() {
  if (FCursor && FCursor->Rows) FCursor->Rows->Restart();
  if (FCursor) FCursor->ImplicitResults.clear();
  if (FBinds) FBinds->Restart();
  if (Lob.Data) Lob.Data->clear();
  Pairs.clear();
  End = {};
  Warning = {};
}

bool TAnswer::ReadMessage() {
  const uint8_t type = FReader.NextMessage();
  const bool rows = FCursor && FCursor->Rows;
  switch (type) {
    case mtEndOfCall:
      ReadEnd();
      if (!EndFits()) ThrowProtocolError(u"it belongs to another call");
      return false;
    case mtStatus:
      FReader.Unsigned(4);  // call status
      FReader.Int(2);
      return false;
    case mtParameters:
      ReadParameters();
      return true;
    case mtDescription:
      if (!FCursor || !MayDescribe || FCursor->Rows->Available()) break;
      ReadDescription(FReader, FCursor->Columns, true);
      FCursor->Rows->SetColumns(FCursor->Columns);
      FCursor->Rows->Restart();
      return true;
    case mtRowHeader: {
      TRowHeader header;
      FReader.ReadRowHeader(header);
      if (rows) FCursor->Rows->SentColumns(FReader.View(header.SentColumns));
      return true;
    }
    case mtSentColumns:
      if (!rows) break;
      FReader.Int(2);
      FCursor->Rows->SentColumns(FReader.View(FReader.Raw((FCursor->Columns.size() + 7) / 8)));
      return true;
    case mtRow:
      if (FBinds)
        FBinds->ReadRow(FReader);
      else if (rows)
        FCursor->Rows->ReadRow(FReader);
      else
        break;
      return true;
    case mtOutputDirections:
      ReadOutputDirections();
      return true;
    case mtLobData: {
      if (!Lob.Data) break;
      const TWireSlice data = FReader.Value();
      Lob.Data->insert(Lob.Data->end(), FReader.At(data), FReader.At(data) + data.Length);
      return true;
    }
    case mtWarning: {
      const auto number = static_cast<int>(FReader.Unsigned(2));
      const uint32_t length = FReader.Unsigned(2);
      FReader.Int(2);
      if (number && length) Warning = {number, 0, TrimRight(FromUtf8(FReader.Ansi(FReader.Value())))};
      return true;
    }
    case mtFlush: {
      static constexpr uint8_t kGoOn[] = {mtFlush};
      FReader.WriteBack(kGoOn);
      return true;
    }
    case mtImplicitResults:
      ReadImplicitResults();
      return true;
    case mtSession:
      return ReadSessionMessage();
  }
  ThrowProtocolError(Format(u"message %d is not expected here", int{type}).c_str());
}

void TAnswer::ReadEnd() {
  End = {};
  FReader.Unsigned(4);  // call status
  FReader.Int(2);
  FReader.ReadEndOfCall(End);
  if (End.Error) End.Text = ToUtf8(TrimRight(FromUtf8(FReader.Ansi(FReader.Value()))));
}

// A server that ends a session may name no call.
bool TAnswer::EndFits() const {
  return !Sequence || End.Sequence == *Sequence || End.Text.starts_with("ORA-");
}

void TAnswer::ReadSetting() {
  FReader.Text();
  FReader.Text();
  FReader.Int(2);
}

void TAnswer::ReadParameters() {
  switch (FKind) {
    case TCallKind::Plain:
      ThrowProtocolError(u"parameters that were not asked for");
    case TCallKind::Logon:
      for (uint32_t count = FReader.Unsigned(2); count > 0; --count) {
        TLogonPair& pair = Pairs.emplace_back();
        pair.Key = FReader.Ansi(FReader.Text());
        while (!pair.Key.empty() && pair.Key.back() == '\0') pair.Key.pop_back();
        pair.Value = FReader.Ansi(FReader.Text());
        pair.Flag = FReader.Unsigned(4);
      }
      return;
    case TCallKind::Execute:
      return ReadQueryParameters();
    case TCallKind::Lob:
      if (Lob.Locator) {
        const TWireSlice locator = FReader.Raw(Lob.Locator->size());
        Lob.Locator->assign(FReader.At(locator), FReader.At(locator) + locator.Length);
      }
      if (Lob.IsNew) {
        // Character set, a flag and the duration: three bytes, whose order nobody knows.
        FReader.Int(2);
        while (FReader.Peek(0) != mtEndOfCall && FReader.Peek(0) != mtSession) FReader.Byte();
        return;
      }
      if (Lob.WithAmount) Lob.Amount = FReader.Int(8);
      if (Lob.WithFlag) Lob.Flag = FReader.Byte() != 0;
      return;
  }
}

// Numbers (the change number, the cursor), and the session settings that the statement has changed.
void TAnswer::ReadQueryParameters() {
  for (uint32_t count = FReader.Unsigned(2); count > 0; --count) FReader.Int(4);
  if (const uint32_t length = FReader.Unsigned(2)) FReader.Raw(length);
  for (uint32_t count = FReader.Unsigned(2); count > 0; --count) ReadSetting();
  if (const uint32_t length = FReader.Unsigned(4)) FReader.Raw(length);
  if (HasRowCounts)
    for (uint32_t count = FReader.Unsigned(4); count > 0; --count) FReader.Int(8);
}

void TAnswer::ReadOutputDirections() {
  if (!FBinds) ThrowProtocolError(u"bind directions without binds");
  TRowHeader header;
  FReader.ReadRowHeader(header);
  const uint64_t count = header.Columns + uint64_t{header.Iteration} * 256;
  if (count > 65535) ThrowProtocolError(u"too many binds");
  const std::span<const uint8_t> directions = FReader.View(FReader.Raw(count));
  FBinds->SetDirections({directions.begin(), directions.end()});
}

void TAnswer::ReadImplicitResults() {
  if (!FCursor) ThrowProtocolError(u"results without a statement");
  for (uint32_t count = FReader.Unsigned(4); count > 0; --count) {
    FReader.Raw(FReader.Byte());
    TCursor& result = FCursor->ImplicitResults.emplace_back();
    ReadDescription(FReader, result.Columns, false);
    result.Id = FReader.Unsigned(2);
    result.Executed = true;
    result.Rows = std::make_unique<TRowSet>();
    result.Rows->SetColumns(result.Columns);
  }
}

bool TAnswer::ReadSessionMessage() {
  enum : uint8_t { smText = 2, smSession = 4, smSettings = 5 };
  const uint8_t code = FReader.Byte();
  switch (code) {
    case smText:
      FReader.Text();
      return true;
    case smSettings:
    case smSession:
      FReader.Int(2);
      FReader.Byte();
      if (const uint32_t count = FReader.Unsigned(4)) {
        FReader.Byte();
        for (uint32_t i = 0; i < count; ++i) ReadSetting();
      }
      FReader.Int(4);
      if (code == smSession) {
        FReader.Int(4);
        FReader.Int(2);
      }
      return true;
  }
  // Nobody knows how long it is, but the answer's end can be recognised.
  const auto isEnd = [this] {
    ReadEnd();
    return EndFits();
  };
  if (FReader.FindMessage(mtEndOfCall, isEnd)) return false;
  if (ReadUnprovenSessionMessage(code)) return true;
  ThrowProtocolError(Format(u"message 23 with code %d is not known", int{code}).c_str());
}

// Only for answers whose end was not found: of a commit, which ends with a status, or of several packets.
bool TAnswer::ReadUnprovenSessionMessage(uint8_t code) {
  switch (code) {
    case 1:  // a cached query is out of date
    case 3:  // an event was traced
      return true;
    case 7:  // id of the transaction
      FReader.Text();
      return true;
    case 8:  // how to repeat the call
      FReader.Int(2);
      FReader.Byte();
      FReader.Int(4);
      FReader.Int(4);
      FReader.Byte();
      FReader.Text();
      return true;
    case 9:
    case 10:  // signature of the session's state
      FReader.Int(2);
      FReader.Byte();
      for (int i = 0; code == 10 && i < 3; ++i) FReader.Int(8);
      return true;
  }
  return false;
}

}  // namespace tervak
