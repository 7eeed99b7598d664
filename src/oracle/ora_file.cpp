#include "tervak/oracle/ora_error.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/runtime/text.h"

namespace tervak {

TOraFile::TNames TOraFile::GetNames() const {
  if (!IsInit()) return {};
  char dir[1024], name[2048];
  uint16_t dirLength = sizeof dir, nameLength = sizeof name;
  const TOCIEnvironment& environment = FLocator.Environment();
  TOraError::Check(
      environment.OCI8().OCILobFileGetName(environment.hOCIEnv(), environment.hOCIError(), FLocator.Handle(),
                                           dir, &dirLength, name, &nameLength),
      environment);
  const bool wide = environment.UnicodeEnv();
  return {OCITextToStringLen(dir, dirLength, wide), OCITextToStringLen(name, nameLength, wide)};
}

void TOraFile::SetNames(const TNames& names) {
  if (FNeedRollback && !FOldNames) FOldNames = GetNames();
  OCIHandle* const cell = OCIHandlePtr();
  const TOCIEnvironment& environment = FLocator.Environment();
  const StringToOCIText dir(names.Dir, environment.UnicodeEnv()), name(names.Name, environment.UnicodeEnv());
  TOraError::Check(environment.OCI8().OCILobFileSetName(environment.hOCIEnv(), environment.hOCIError(), cell,
                                                        dir.Ptr(), static_cast<uint16_t>(dir.Size()),
                                                        name.Ptr(), static_cast<uint16_t>(name.Size())),
                   environment);
  AfterFetch();
}

void TOraFile::SetOCISvcCtx(Ref<TOCISvcCtx> value) {
  const bool moves = FLocator && value && &FLocator.Environment().Home() != &value->Home();
  const TNames names = moves ? GetNames() : TNames();
  TOraLob::SetOCISvcCtx(std::move(value));
  if (!names.Name.empty()) SetNames(names);
}

String TOraFile::GetFileDir() const { return GetNames().Dir; }
String TOraFile::GetFileName() const { return GetNames().Name; }
void TOraFile::SetFileDir(const String& value) { SetNames({AnsiUpperCase(value), GetFileName()}); }
void TOraFile::SetFileName(const String& value) { SetNames({GetFileDir(), value}); }

bool TOraFile::Exists() {
  if (GetFileName().empty()) return false;
  constexpr int kNoSuchFile = 22285;
  TOCISvcCtx& svcCtx = CheckSvcCtx();
  int32_t exists = 0;
  const TOCIResult result = CallServer(svcCtx, [&] {
    return svcCtx.OCI8().OCILobFileExists(svcCtx.hOCISvcCtx(), svcCtx.hOCIError(), FLocator.Handle(),
                                          &exists);
  });
  if (result.Code == kNoSuchFile) return false;
  result.Check();
  return exists;
}

void TOraFile::Open() {
  Call([&](const TOCI8API& api, OCIHandle svcCtx, OCIHandle error) {
    return api.OCILobFileOpen(svcCtx, error, FLocator.Handle(), 1);
  });
}

void TOraFile::Close() {
  Call([&](const TOCI8API& api, OCIHandle svcCtx, OCIHandle error) {
    return api.OCILobFileClose(svcCtx, error, FLocator.Handle());
  });
}

void TOraFile::ReadValue() {
  if (!Exists()) {
    FData->Clear();
    FNeedRead = false;
    return;
  }
  Open();
  try {
    ReadLob();
  } catch (...) {
    Quietly([&] { Close(); });
    throw;
  }
  Close();
}

void TOraFile::Refresh() {
  if (!IsInit()) return;
  AfterFetch();
  CheckValue();
}

void TOraFile::Commit() { FOldNames.reset(); }

void TOraFile::Cancel() {
  if (!FOldNames) return;
  const TNames old = *std::exchange(FOldNames, std::nullopt);
  const bool needRollback = std::exchange(FNeedRollback, false);
  SetNames(old);
  FNeedRollback = needRollback;
}

Ref<TBlob> TOraFile::CreateClone() { return NewShared<TOraFile>(FSvcCtx); }

}  // namespace tervak
