#include "tervak/oranet/direct_api.h"
#include "tervak/oranet/net_descriptors.h"
#include "tervak/oranet/oci_text.h"

namespace tervak {

template <int32_t (TNetLobLocator::*Operation)(TNetSession*, TNetErrorHandle*)>
static int32_t OnLob(OCIHandle svcCtx, OCIHandle error, OCIHandle locator) {
  return On<TNetSession, TNetLobLocator>(svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) {
    return (lob.*Operation)(&session, ErrorOf(error));
  });
}

template <int32_t (TNetLobLocator::*Operation)(TNetSession*, TNetErrorHandle*, int32_t&)>
static int32_t AskLob(OCIHandle svcCtx, OCIHandle error, OCIHandle locator, int32_t* flag) {
  return On<TNetSession, TNetLobLocator>(svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) {
    return (lob.*Operation)(&session, ErrorOf(error), *flag);
  });
}

template <bool (TNetLobLocator::*Question)() const>
static int32_t AskLocator(OCIHandle, OCIHandle, OCIHandle locator, int32_t* flag) {
  return On<TNetLobLocator>(locator, [&](TNetLobLocator& lob) -> int32_t {
    *flag = (lob.*Question)();
    return OCI_SUCCESS;
  });
}

void InstallLobCalls(TOCI8API& api) {
  api.OCILobIsTemporary = AskLocator<&TNetLobLocator::IsTemporary>;
  api.OCILobLocatorIsInit = AskLocator<&TNetLobLocator::IsInit>;
  api.OCILobCharSetForm = [](OCIHandle, OCIHandle, OCIHandle locator, uint8_t* form) {
    return On<TNetLobLocator>(locator, [&](TNetLobLocator& lob) -> int32_t {
      *form = lob.Form();
      return OCI_SUCCESS;
    });
  };
  api.OCILobGetLength = [](OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint32_t* length) {
    return On<TNetSession, TNetLobLocator>(svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) {
      return lob.GetLength(&session, ErrorOf(error), *length);
    });
  };
  api.OCILobRead2 = [](OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint64_t* bytes, uint64_t* chars,
                       uint64_t offset, void* buffer, uint64_t size, uint8_t piece, void*, void*,
                       uint16_t charset, uint8_t) {
    return On<TNetSession, TNetLobLocator>(svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) {
      if (piece == OCI_FIRST_PIECE) lob.BeginRead();
      uint32_t amount = static_cast<uint32_t>(*chars ? *chars : *bytes == OCI_LOB_TO_END ? 0 : *bytes);
      const int32_t status = lob.Read(&session, ErrorOf(error), amount, static_cast<uint32_t>(offset), buffer,
                                      static_cast<uint32_t>(size), charset);
      *chars = amount;
      *bytes = charset == csUtf16 ? 2 * uint64_t{amount} : amount;
      return status;
    });
  };
  api.OCILobWrite2 = [](OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint64_t*, uint64_t* chars,
                        uint64_t offset, const void* buffer, uint64_t size, uint8_t, void*, void*,
                        uint16_t charset, uint8_t) {
    return On<TNetSession, TNetLobLocator>(svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) {
      uint32_t amount = static_cast<uint32_t>(size);
      const int32_t status = lob.Write(&session, ErrorOf(error), amount, static_cast<uint32_t>(offset),
                                       buffer, static_cast<uint32_t>(size), charset);
      *chars = amount;
      return status;
    });
  };
  api.OCILobTrim = [](OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint32_t length) {
    return On<TNetSession, TNetLobLocator>(svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) {
      return lob.Trim(&session, ErrorOf(error), length);
    });
  };
  api.OCILobCreateTemporary = [](OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint16_t, uint8_t form,
                                 uint8_t lobType, int32_t, uint16_t duration) {
    return On<TNetSession, TNetLobLocator>(svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) {
      return lob.CreateTemporary(&session, ErrorOf(error), form, lobType, duration);
    });
  };
  api.OCILobFreeTemporary = OnLob<&TNetLobLocator::FreeTemporary>;

  api.OCILobFileExists = AskLob<&TNetLobLocator::FileExists>;
  api.OCILobFileOpen = [](OCIHandle svcCtx, OCIHandle error, OCIHandle file, uint8_t) {
    return OnLob<&TNetLobLocator::FileOpen>(svcCtx, error, file);
  };
  api.OCILobFileClose = OnLob<&TNetLobLocator::FileClose>;
  api.OCILobFileGetName = [](OCIHandle, OCIHandle error, OCIHandle file, void* directory,
                             uint16_t* directoryLength, void* name, uint16_t* nameLength) {
    return On<TNetLobLocator>(file, [&](TNetLobLocator& lob) {
      return lob.FileGetName(ErrorOf(error), directory, directoryLength, name, nameLength);
    });
  };
  api.OCILobFileSetName = [](OCIHandle, OCIHandle error, OCIHandle* file, const void* directory,
                             uint16_t directoryLength, const void* name, uint16_t nameLength) -> int32_t {
    if (!*file) {
      if (auto* handle = ErrorOf(error)) handle->Set(-1, u"There is no file locator to name");
      return OCI_ERROR;
    }
    return On<TNetLobLocator>(*file, [&](TNetLobLocator& lob) {
      const bool utf16 = lob.Utf16();
      return lob.FileSetName(ErrorOf(error), OCITextToStringLen(directory, directoryLength, utf16),
                             OCITextToStringLen(name, nameLength, utf16));
    });
  };
}

}  // namespace tervak
