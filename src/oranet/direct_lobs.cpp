#include "oranet/direct_api.h"
#include "oranet/net_descriptors.h"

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
  api.OCILobCharSetForm = [](OCIHandle, OCIHandle, OCIHandle locator, uint8_t* form) -> int32_t {
    return On<TNetLobLocator>(locator, [&](TNetLobLocator& lob) -> int32_t {
      *form = lob.Form();
      return OCI_SUCCESS;
    });
  };
  api.OCILobIsTemporary = AskLocator<&TNetLobLocator::IsTemporary>;
  api.OCILobLocatorIsInit = AskLocator<&TNetLobLocator::IsInit>;
  api.OCILobGetLength = [](OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint32_t* length) {
    return On<TNetSession, TNetLobLocator>(svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) {
      return lob.GetLength(&session, ErrorOf(error), *length);
    });
  };
  api.OCILobRead = [](OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint32_t* amount, uint32_t offset,
                      void* buffer, uint32_t bufferSize, void*, void*, uint16_t charset, uint8_t) {
    return On<TNetSession, TNetLobLocator>(svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) {
      return lob.Read(&session, ErrorOf(error), *amount, offset, buffer, bufferSize, charset);
    });
  };
  api.OCILobWrite = [](OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint32_t* amount,
                       uint32_t offset, const void* buffer, uint32_t bufferSize, uint8_t piece, void*, void*,
                       uint16_t charset, uint8_t) {
    return On<TNetSession, TNetLobLocator>(
        svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) -> int32_t {
          if (piece != OCI_ONE_PIECE) {
            if (auto* handle = ErrorOf(error)) handle->Set(-1, u"LOBs are written one buffer a call");
            return OCI_ERROR;
          }
          return lob.Write(&session, ErrorOf(error), *amount, offset, buffer, bufferSize, charset);
        });
  };
  api.OCILobTrim = [](OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint32_t length) {
    return On<TNetSession, TNetLobLocator>(svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) {
      return lob.Trim(&session, ErrorOf(error), length);
    });
  };
  api.OCILobCreateTemporary = [](OCIHandle svcCtx, OCIHandle error, OCIHandle locator, uint16_t, uint8_t form,
                                 uint8_t lobType, int32_t cache, uint16_t duration) {
    return On<TNetSession, TNetLobLocator>(svcCtx, locator, [&](TNetSession& session, TNetLobLocator& lob) {
      return lob.CreateTemporary(&session, ErrorOf(error), form, lobType, cache, duration);
    });
  };
  api.OCILobFreeTemporary = OnLob<&TNetLobLocator::FreeTemporary>;

  api.OCILobFileExists = AskLob<&TNetLobLocator::FileExists>;
  api.OCILobFileIsOpen = AskLob<&TNetLobLocator::FileIsOpen>;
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
      return lob.FileSetName(ErrorOf(error), NetTextToString(utf16, directory, directoryLength),
                             NetTextToString(utf16, name, nameLength));
    });
  };
}

}  // namespace tervak
