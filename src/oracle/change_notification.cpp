#include "tervak/oracle/change_notification.h"

#include <map>

#include "tervak/oranet/oci_text.h"
#include "tervak/runtime/threads.h"

namespace tervak {

// The library calls on a thread of its own, and maybe once more while the subscription ends. So it is given a
// number, under which the subscription is found as long as there is one.
struct TOCIChangeNotification::TSubscription {
  TSubscription(TOCIChangeNotification* owner, Ref<TOCISvcCtx> svcCtx)
      : Owner(owner), SvcCtx(std::move(svcCtx)) {}
  ~TSubscription() {
    std::lock_guard lock(Lock);
    ByNumber.erase(Number);
  }
  static std::shared_ptr<TSubscription> Make(TOCIChangeNotification* owner, Ref<TOCISvcCtx> svcCtx) {
    auto made = std::make_shared<TSubscription>(owner, std::move(svcCtx));
    std::lock_guard lock(Lock);
    ByNumber[made->Number = ++LastNumber] = made;
    return made;
  }
  static std::shared_ptr<TSubscription> Find(void* number) {
    std::lock_guard lock(Lock);
    const auto found = ByNumber.find(reinterpret_cast<uintptr_t>(number));
    return found == ByNumber.end() ? nullptr : found->second.lock();
  }
  static std::vector<std::shared_ptr<TSubscription>> FindAll(const TOCISvcCtx& session) {
    std::lock_guard lock(Lock);
    std::vector<std::shared_ptr<TSubscription>> found;
    for (const auto& [number, subscription] : ByNumber)
      if (auto present = subscription.lock(); present && present->SvcCtx.Get() == &session)
        found.push_back(std::move(present));
    return found;
  }

  TOCIChangeNotification* Owner;  // for the main thread; null once it has ended the subscription
  const Ref<TOCISvcCtx> SvcCtx;
  OCIHandle Handle = nullptr;
  std::atomic<bool> Ended = false;
  uintptr_t Number = 0;

 private:
  static inline std::mutex Lock;
  static inline std::map<uintptr_t, std::weak_ptr<TSubscription>> ByNumber;
  static inline uintptr_t LastNumber = 0;
};

// --- What the library tells

namespace {

class TChangeReader {
 public:
  explicit TChangeReader(TOCIEnvironment& environment)
      : FEnvironment(environment), FError(environment.AllocErrorHandle()) {}
  ~TChangeReader() { FEnvironment.FreeErrorHandle(FError); }

  TNotifyChange ReadChange(OCIHandle change) {
    TNotifyChange result;
    const auto type = Get<uint32_t>(change, OCI_DTYPE_CHDES, OCI_ATTR_CHDES_NFYTYPE);
    result.Type = type <= cneQueryChange ? static_cast<TChangeNotifyEventType>(type) : cneNone;
    if (result.Type != cneObjChange && result.Type != cneQueryChange) return result;
    ForEach(Get<OCIHandle>(change, OCI_DTYPE_CHDES, OCI_ATTR_CHDES_TABLE_CHANGES),
            [&](OCIHandle table) { result.Tables.push_back(ReadTable(table)); });
    return result;
  }

 private:
  TNotifyTableChange ReadTable(OCIHandle table) {
    TNotifyTableChange result;
    result.TableName = GetText(table, OCI_DTYPE_TABLE_CHDES, OCI_ATTR_CHDES_TABLE_NAME);
    result.Operations =
        static_cast<uint8_t>(Get<uint32_t>(table, OCI_DTYPE_TABLE_CHDES, OCI_ATTR_CHDES_TABLE_OPFLAGS));
    if (result.Operations & cnoAllRows) return result;
    ForEach(
        Get<OCIHandle>(table, OCI_DTYPE_TABLE_CHDES, OCI_ATTR_CHDES_TABLE_ROW_CHANGES), [&](OCIHandle row) {
          result.Rows.push_back(
              {GetText(row, OCI_DTYPE_ROW_CHDES, OCI_ATTR_CHDES_ROW_ROWID),
               static_cast<uint8_t>(Get<uint32_t>(row, OCI_DTYPE_ROW_CHDES, OCI_ATTR_CHDES_ROW_OPFLAGS))});
        });
    return result;
  }

  void Read(OCIHandle handle, uint32_t type, uint32_t attribute, void* value, uint32_t* size) {
    Check(FEnvironment.OCI8().OCIAttrGet(handle, type, value, size, attribute, FError));
  }
  void Check(int32_t status) {
    TOraError::Check(status, FEnvironment.OCI8(), FEnvironment.UnicodeEnv(), FError);
  }
  template <class T>
  T Get(OCIHandle handle, uint32_t type, uint32_t attribute) {
    T value{};
    Read(handle, type, attribute, &value, nullptr);
    return value;
  }
  String GetText(OCIHandle handle, uint32_t type, uint32_t attribute) {
    const void* text = nullptr;
    uint32_t size = 0;
    Read(handle, type, attribute, &text, &size);
    return OCITextToStringLen(text, size, FEnvironment.UnicodeEnv());
  }
  template <class F>
  void ForEach(OCIHandle collection, F&& visit) {
    if (!collection) return;
    const TOCI8API& api = FEnvironment.OCI8();
    int32_t count = 0;
    Check(api.OCICollSize(FEnvironment.hOCIEnv(), FError, collection, &count));
    for (int32_t i = 0; i < count; ++i) {
      int32_t exists = 0;
      void *element = nullptr, *indicator = nullptr;
      Check(api.OCICollGetElem(FEnvironment.hOCIEnv(), FError, collection, i, &exists, &element, &indicator));
      if (exists && element) visit(*static_cast<OCIHandle*>(element));
    }
  }

  TOCIEnvironment& FEnvironment;
  const OCIHandle FError;
};

}  // namespace

uint32_t TOCIChangeNotification::Callback(void* context, OCIHandle, void*, uint32_t, OCIHandle change,
                                          uint32_t) noexcept {
  Quietly([&] {
    const std::shared_ptr<TSubscription> subscription = TSubscription::Find(context);
    if (!subscription) return;
    const TNotifyChange told = TChangeReader(subscription->SvcCtx->Environment()).ReadChange(change);
    if (told.Type == cneDereg) subscription->Ended = true;
    PostToMain(subscription.get(), [subscription, told] {
      if (subscription->Owner && subscription->Owner->OnChange) subscription->Owner->OnChange(told);
    });
  });
  return 0;
}

// --- The subscription

OCIHandle TOCIChangeNotification::GetSubscriptionHandle(TOCIConnection& connection) {
  if (FSubscription && (FSubscription->Ended || FSubscription->SvcCtx != connection.SvcCtx())) Unregister();
  if (FSubscription) return FSubscription->Handle;
  constexpr uint8_t kRows = cnoInsert | cnoUpdate | cnoDelete;
  const Ref<TOCISvcCtx> svcCtx = connection.SvcCtx();
  if (!svcCtx) throw Exception(u"Session is not connected");
  if (svcCtx->Home().IsDirect()) throw Exception(u"Change notification is not supported in Direct mode");
  if (connection.GetOracleVersion() < 10200)
    throw Exception(u"Change notification is supported starting with Oracle 10.2");
  if (!(Operations & kRows))
    throw Exception(u"Operations for change notification subscription cannot be empty set");

  auto made = TSubscription::Make(this, svcCtx);
  const TOCI8API& api = svcCtx->OCI8();
  const auto check = [&](auto&& call) { CallServer(*svcCtx, call).Check(); };
  check([&] {
    return api.OCIHandleAlloc(svcCtx->hOCIEnv(), &made->Handle, OCI_HTYPE_SUBSCRIPTION, 0, nullptr);
  });
  const auto set = [&](uint32_t attribute, const void* value) {
    check([&] {
      return api.OCIAttrSet(made->Handle, OCI_HTYPE_SUBSCRIPTION, value, 0, attribute, svcCtx->hOCIError());
    });
  };
  const auto setNumber = [&](uint32_t attribute, int value) {
    const auto cell = static_cast<uint32_t>(value);
    set(attribute, &cell);
  };
  try {
    setNumber(OCI_ATTR_SUBSCR_NAMESPACE, OCI_SUBSCR_NAMESPACE_DBCHANGE);
    set(OCI_ATTR_SUBSCR_CALLBACK, reinterpret_cast<const void*>(&Callback));
    set(OCI_ATTR_SUBSCR_CTX, reinterpret_cast<const void*>(made->Number));
    setNumber(OCI_ATTR_CHNF_ROWIDS, 1);
    setNumber(OCI_ATTR_CHNF_OPERATIONS, (Operations & kRows) == kRows ? 0 : Operations & kRows);
    setNumber(OCI_ATTR_SUBSCR_TIMEOUT, TimeOut);
    setNumber(OCI_ATTR_SUBSCR_CQ_QOSFLAGS, QueryResultOnly);
    setNumber(OCI_ATTR_SUBSCR_QOSFLAGS, Persistent);
    check([&] {
      return api.OCISubscriptionRegister(svcCtx->hOCISvcCtx(), &made->Handle, 1, svcCtx->hOCIError(),
                                         OCI_DEFAULT);
    });
  } catch (...) {
    api.OCIHandleFree(made->Handle, OCI_HTYPE_SUBSCRIPTION);
    throw;
  }
  FSubscription = std::move(made);
  return FSubscription->Handle;
}

void TOCIChangeNotification::UnregisterAll(const TOCISvcCtx& session) noexcept {
  Quietly([&] {
    for (const auto& subscription : TSubscription::FindAll(session))
      if (subscription->Owner) subscription->Owner->Unregister();
  });
}

void TOCIChangeNotification::Unregister() noexcept {
  const std::shared_ptr<TSubscription> subscription = std::exchange(FSubscription, nullptr);
  if (!subscription) return;
  subscription->Owner = nullptr;
  RemoveFromMainQueue(subscription.get());
  Quietly([&] {
    TOCISvcCtx& svcCtx = *subscription->SvcCtx;
    TLock lock(svcCtx.CallLock());
    const TOCI8API& api = svcCtx.OCI8();
    if (!subscription->Ended && svcCtx.hOCISvcCtx())
      api.OCISubscriptionUnRegister(svcCtx.hOCISvcCtx(), subscription->Handle, svcCtx.hOCIError(),
                                    OCI_DEFAULT);
    api.OCIHandleFree(subscription->Handle, OCI_HTYPE_SUBSCRIPTION);
  });
}

}  // namespace tervak
