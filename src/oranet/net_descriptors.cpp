#include "tervak/oranet/net_descriptors.h"

#include <algorithm>

#include "tervak/common/memory.h"
#include "tervak/oranet/charset_names.h"
#include "tervak/oranet/lob_locator.h"
#include "tervak/oranet/net_statement.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/runtime/text.h"

namespace tervak {

// --- Strings

String TNetString::GetText() const { return OCITextToStringLen(FText.data(), FSize, Utf16()); }

void TNetString::AssignText(const void* text, uint32_t bytes) {
  FText.assign(bytes + size_t{2}, 0);
  CopyBuffer(text, FText.data(), bytes);
  FSize = bytes;
}

void TNetString::SetText(StringView text) {
  if (Utf16()) return AssignText(text.data(), static_cast<uint32_t>(text.size() * sizeof(char16_t)));
  const AnsiString ansi = WideToAnsi(text);
  AssignText(ansi.data(), static_cast<uint32_t>(ansi.size()));
}

// --- LOBs

void TNetLobLocator::SetValue(const TLobValue& lob) {
  Clear();
  FType = lob.Type;
  FForm = lob.Form;
  FLocator.assign(lob.Locator.begin(), lob.Locator.end());
  FLength = lob.Length;
  FData.assign(lob.Data.begin(), lob.Data.end());
  if (FType == otClob) SwapUnicodeBytes(FData.data(), FData.size());
}

void TNetLobLocator::Assign(const TNetLobLocator& source) {
  Clear();
  FType = source.FType;
  FForm = source.FForm;
  FLocator = source.FLocator;
}

void TNetLobLocator::Clear() {
  FLocator.clear();
  Changed();
}

void TNetLobLocator::Changed() {
  FLength = -1;
  FData.clear();
  FReadOffset = 0;
}

bool TNetLobLocator::IsTemporary() const { return IsTemporaryLocator(FLocator); }

static void CheckLocator(const Bytes& locator) {
  if (locator.empty()) throw TNetError(22275, u"ORA-22275: invalid LOB locator specified");
}

uint64_t TNetLobLocator::Length(TTCSession& connection) {
  CheckLocator(FLocator);
  if (FLength < 0) FLength = static_cast<int64_t>(connection.LobLength(FLocator));
  return static_cast<uint64_t>(FLength);
}

int32_t TNetLobLocator::GetLength(TNetSession* session, TNetErrorHandle* error, uint32_t& length) {
  return Guarded(error, [&] {
    length = static_cast<uint32_t>(std::min<uint64_t>(Length(*session->Connection()), UINT32_MAX));
    return OCI_SUCCESS;
  });
}

// Encodes as much of the text as the buffer takes, in whole characters. Returns the UTF-16 units.
static size_t EncodeInto(const Encoding& encoding, StringView text, std::span<uint8_t> buffer,
                         size_t& written) {
  Bytes bytes;
  for (;;) {
    if (text.size() > 1 && (text.back() & 0xFC00) == 0xD800) text.remove_suffix(1);
    bytes.clear();
    encoding.Encode(text, bytes);
    if (bytes.size() <= buffer.size()) break;
    // Too long by a known share; comes to an end because at least one unit goes each time.
    text = text.substr(0, std::min(text.size() - 1, text.size() * buffer.size() / bytes.size()));
  }
  CopyBuffer(bytes.data(), buffer.data(), static_cast<ptrdiff_t>(bytes.size()));
  written = bytes.size();
  return text.size();
}

int32_t TNetLobLocator::Read(TNetSession* session, TNetErrorHandle* error, uint32_t& amount, uint32_t offset,
                             void* buffer, uint32_t bufferSize, uint16_t charset) {
  return Guarded(error, [&] {
    const auto connection = session->Connection();
    const bool text = FType == otClob;
    const size_t unit = text ? 2 : 1;  // bytes of a character in FData and FAhead
    const uint64_t length = Length(*connection);
    if (offset == 0) throw TNetError(24801, u"ORA-24801: illegal parameter value in OCI lob function");

    const bool toEnd = amount == 0;
    if (!toEnd || FReadOffset != offset) {
      FReadNext = offset;
      FAhead.clear();
      FAheadBegin = 0;
      if (!FData.empty()) {
        FAheadBegin = std::min(FData.size(), (size_t{offset} - 1) * unit);
        FAhead = FData;
        FReadNext = std::max<uint64_t>(offset, FData.size() / unit + 1);
      }
    }
    if (charset == csSession) charset = session->Charset();
    const bool wide = text && charset == csUtf16;
    size_t wanted = bufferSize / (wide ? 2 : 1);  // in characters; fewer fit when some take several bytes
    if (!toEnd) wanted = std::min<size_t>(wanted, amount);

    size_t ahead = (FAhead.size() - FAheadBegin) / unit;
    if (ahead < wanted && FReadNext <= length) {
      FAhead.erase(FAhead.begin(), FAhead.begin() + static_cast<ptrdiff_t>(FAheadBegin));
      FAheadBegin = 0;
      const uint64_t got = connection->LobRead(
          FLocator, FType, FReadNext, std::min<uint64_t>(wanted - ahead, length + 1 - FReadNext), FAhead);
      FReadNext = got ? FReadNext + got : length + 1;
      ahead = FAhead.size() / unit;
    }

    const size_t count = std::min(ahead, wanted);
    const uint8_t* data = FAhead.data() + FAheadBegin;
    size_t taken = count, written = count;
    if (text && !wide)
      taken = EncodeInto(CharsetEncoding(charset), {reinterpret_cast<const char16_t*>(data), count},
                         {static_cast<uint8_t*>(buffer), bufferSize}, written);
    else
      CopyBuffer(data, buffer, static_cast<ptrdiff_t>(count * unit));
    if (taken == 0 && count > 0)
      throw TNetError(24806, u"ORA-24806: the buffer has no room for a character of the LOB");
    FAheadBegin += taken * unit;
    amount = static_cast<uint32_t>(written);

    const bool more = FAheadBegin < FAhead.size() || FReadNext <= length;
    FReadOffset = toEnd && more ? offset : 0;
    if (toEnd && more) return OCI_NEED_DATA;
    FAhead = {};
    FAheadBegin = 0;
    return OCI_SUCCESS;
  });
}

int32_t TNetLobLocator::Write(TNetSession* session, TNetErrorHandle* error, uint32_t& amount, uint32_t offset,
                              const void* buffer, uint32_t bufferSize, uint16_t charset) {
  return Guarded(error, [&] {
    CheckLocator(FLocator);
    const auto connection = session->Connection();
    std::span<const uint8_t> data(static_cast<const uint8_t*>(buffer), bufferSize);
    if (charset == csSession) charset = session->Charset();
    String text;
    if (FType == otClob && charset != csUtf16) {
      CharsetEncoding(charset).Decode(data, text);
      data = {reinterpret_cast<const uint8_t*>(text.data()), text.size() * 2};
    }
    Changed();
    connection->LobWrite(FLocator, FType, offset, data, FForm);
    amount = static_cast<uint32_t>(data.size() / (FType == otClob ? 2 : 1));
    return OCI_SUCCESS;
  });
}

// The protocol's own operation for this is less certain than the package.
int32_t TNetLobLocator::Trim(TNetSession* session, TNetErrorHandle* error, uint32_t length) {
  if (const int32_t status = Guarded(error, [&] { return CheckLocator(FLocator), OCI_SUCCESS; }))
    return status;
  TNetStatement statement(Environment());
  statement.SetSession(session);
  statement.Prepare(error, u"begin dbms_lob.trim(:1,:2); end;");
  TNetHandle *self = this, *bind = nullptr;
  TBind lob, amount;
  lob.Type = FType;
  lob.Value = &self;
  lob.Size = sizeof self;
  lob.Form = FForm;
  amount.Type = otUnsigned;
  amount.Value = &length;
  amount.Size = sizeof length;
  statement.BindByPos(bind, error, 1, lob);
  statement.BindByPos(bind, error, 2, amount);
  const int32_t status = statement.Execute(error, 1, 0, OCI_DEFAULT);
  Changed();
  return status;
}

int32_t TNetLobLocator::CreateTemporary(TNetSession* session, TNetErrorHandle* error, uint8_t form,
                                        uint8_t lobType, uint16_t duration) {
  return Guarded(error, [&] {
    Clear();
    FType = lobType == OCI_TEMP_CLOB ? otClob : otBlob;
    FForm = form ? form : SQLCS_IMPLICIT;
    FLocator = session->Connection()->LobCreateTemporary(FType, FForm, duration);
    FLength = 0;
    return OCI_SUCCESS;
  });
}

int32_t TNetLobLocator::FreeTemporary(TNetSession* session, TNetErrorHandle* error) {
  return Guarded(error, [&] {
    if (!IsTemporary()) throw TNetError(22275, u"ORA-22275: the LOB is not temporary");
    session->Connection()->LobFreeTemporary(FLocator);
    Clear();
    return OCI_SUCCESS;
  });
}

// --- Server files

void TNetLobLocator::CheckFile() const {
  if (FType != otBFile && FType != otCFile)
    throw TNetError(22275, u"ORA-22275: the locator is not that of a server file");
  CheckLocator(FLocator);
}

int32_t TNetLobLocator::FileExists(TNetSession* session, TNetErrorHandle* error, int32_t& flag) {
  return Guarded(error, [&] {
    CheckFile();
    flag = session->Connection()->LobFileExists(FLocator);
    return OCI_SUCCESS;
  });
}

int32_t TNetLobLocator::FileOpen(TNetSession* session, TNetErrorHandle* error) {
  return Guarded(error, [&] {
    CheckFile();
    Changed();
    session->Connection()->LobFileOpen(FLocator);
    return OCI_SUCCESS;
  });
}

int32_t TNetLobLocator::FileClose(TNetSession* session, TNetErrorHandle* error) {
  return Guarded(error, [&] {
    CheckFile();
    session->Connection()->LobFileClose(FLocator);
    return OCI_SUCCESS;
  });
}

int32_t TNetLobLocator::FileGetName(TNetErrorHandle* error, void* directory, uint16_t* directoryLength,
                                    void* name, uint16_t* nameLength) const {
  return Guarded(error, [&] {
    CheckFile();
    const auto names = ReadFileNames(FLocator);
    if (!names) throw TNetError(22275, u"ORA-22275: the locator names no file");
    auto give = [&](AnsiView text, void* buffer, uint16_t* length) {
      if (buffer && length)
        *length = static_cast<uint16_t>(NetStringToText(FromUtf8(text), buffer, *length, Utf16()));
    };
    give(names->Directory, directory, directoryLength);
    give(names->Name, name, nameLength);
    return OCI_SUCCESS;
  });
}

int32_t TNetLobLocator::FileSetName(TNetErrorHandle* error, const String& directory, const String& name) {
  return Guarded(error, [&] {
    // The server takes a directory of 30 characters (128 in newer versions) and a file name of 255.
    const AnsiString directoryText = ToUtf8(directory), nameText = ToUtf8(name);
    if (directoryText.size() > 255 || nameText.size() > 1024)
      throw TNetError(22275, u"ORA-22275: the name of the directory or file is too long");
    if (FType != otCFile) FType = otBFile;
    WriteFileNames(FLocator, {directoryText, nameText});
    Changed();
    return OCI_SUCCESS;
  });
}

}  // namespace tervak
