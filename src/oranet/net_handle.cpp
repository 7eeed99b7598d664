#include "tervak/oranet/net_handle.h"

#include <algorithm>

#include "tervak/common/memory.h"
#include "tervak/oranet/net_error.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/runtime/text.h"

namespace tervak {

void RaiseOCINotLinked() { throw Exception(u"OCI function is not linked"); }

TNetHandle::TNetHandle(TNetHandle* parent) : FEnvironment(parent ? parent->FEnvironment : nullptr) {}

bool TNetHandle::Utf16() const { return FEnvironment && FEnvironment->FUtf16; }

int32_t TNetHandle::AttrGet(void*, uint32_t*, uint32_t, TNetErrorHandle*) { return OCI_INVALID_HANDLE; }
int32_t TNetHandle::AttrSet(const void*, uint32_t, uint32_t, TNetErrorHandle*) { return OCI_INVALID_HANDLE; }
int32_t TNetHandle::ParamGet(TNetErrorHandle*, TNetHandle*&, uint32_t) { return OCI_INVALID_HANDLE; }

int32_t TNetHandle::GiveText(StringView text, AnsiString& keep, void* value, uint32_t* size) const {
  if (Utf16())
    keep.assign(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t));
  else
    keep = WideToAnsi(text);
  Marshal::WritePtr(value, 0, keep.data());
  if (size) Marshal::Write<uint32_t>(size, 0, static_cast<uint32_t>(keep.size()));
  return OCI_SUCCESS;
}

void TNetErrorHandle::AddRow(uint32_t row, int32_t code, String text) {
  auto& error = FRows.emplace_back(std::make_unique<TNetErrorHandle>(Environment()));
  error->Set(code, std::move(text));
  error->FRow = row;
}

int32_t TNetErrorHandle::ParamGet(TNetErrorHandle*, TNetHandle*& param, uint32_t position) {
  if (position >= FRows.size()) return OCI_NO_DATA;
  param = FRows[position].get();
  return OCI_SUCCESS;
}

int32_t TNetErrorHandle::AttrGet(void* value, uint32_t*, uint32_t attribute, TNetErrorHandle*) {
  if (attribute != OCI_ATTR_DML_ROW_OFFSET) return OCI_INVALID_HANDLE;
  Marshal::Write<uint32_t>(value, 0, FRow);
  return OCI_SUCCESS;
}

static void Erase(String& text) {
  volatile char16_t* p = text.data();
  for (size_t i = 0; i < text.size(); ++i) p[i] = 0;
  text.clear();
}

TNetAuthInfo::~TNetAuthInfo() { Erase(Password); }

int32_t TNetAuthInfo::AttrSet(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle*) {
  String* text = attribute == OCI_ATTR_USERNAME            ? &Username
                 : attribute == OCI_ATTR_PASSWORD          ? &Password
                 : attribute == OCI_ATTR_CLIENT_IDENTIFIER ? &ClientIdentifier
                                                           : nullptr;
  if (!text) return OCI_INVALID_HANDLE;
  Erase(*text);
  *text = OCITextToStringLen(value, size, Utf16());
  return OCI_SUCCESS;
}

size_t NetStringToText(StringView text, void* buffer, size_t size, bool utf16) {
  const size_t terminator = utf16 ? 2 : 1;
  if (size < terminator) return 0;
  size_t bytes;
  if (utf16) {
    bytes = std::min(text.size() * 2, (size - 2) & ~size_t{1});
    CopyBuffer(text.data(), buffer, static_cast<ptrdiff_t>(bytes));
  } else {
    const AnsiString ansi = WideToAnsi(text);
    bytes = AnsiCut(ansi, size - 1);
    CopyBuffer(ansi.data(), buffer, static_cast<ptrdiff_t>(bytes));
  }
  FillBuffer(PtrOffset(buffer, static_cast<ptrdiff_t>(bytes)), static_cast<ptrdiff_t>(terminator), 0);
  return bytes;
}

int32_t HandleException(TNetErrorHandle* error) {
  int32_t code = -1;
  String text;
  try {
    throw;
  } catch (const TNetError& e) {
    code = e.Code();
    text = e.Message();
  } catch (const Exception& e) {
    text = e.Message();
  } catch (const std::exception& e) {
    text = FromUtf8(e.what());
  }
  if (error) error->Set(code, std::move(text));
  return code == 1403 ? OCI_NO_DATA : OCI_ERROR;
}

}  // namespace tervak
