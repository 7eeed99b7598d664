// Change notification: the changes of the library's own sessions are told when they are committed.
#include <deque>
#include <thread>

#include "client_calls.h"
#include "tervak/oranet/net_descriptors.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace {

struct TChange {
  AnsiString Table;
  uint32_t Operation;  // 2 insert, 4 update, 8 delete
  AnsiString RowId;
};

// A node of what is told, and the collections between the nodes.
struct TNode : TNetHandle {
  TNode() : TNetHandle(nullptr) {}
  int32_t AttrGet(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle*) override {
    if (const auto text = Texts.find(attribute); text != Texts.end()) {
      *static_cast<const void**>(value) = text->second.data();
      *size = static_cast<uint32_t>(text->second.size());
    } else if (Numbers.contains(attribute)) {
      std::memcpy(value, &Numbers[attribute], sizeof(uint32_t));
    } else if (attribute == ListAttribute) {
      *static_cast<OCIHandle*>(value) = HandleOf(this);
    } else {
      return OCI_INVALID_HANDLE;
    }
    return OCI_SUCCESS;
  }
  std::map<uint32_t, AnsiString> Texts;
  std::map<uint32_t, uint32_t> Numbers;
  uint32_t ListAttribute = 0;
  std::vector<OCIHandle> Items;
};

std::map<OCIHandle, std::vector<TChange>> Pending;           // by session
std::map<OCIHandle, std::vector<AnsiString>> Subscriptions;  // the tables of their queries

AnsiString WordBehind(const AnsiString& sql, AnsiView word) {
  const AnsiString text = ToUtf8(UpperCase(FromUtf8(sql)));
  size_t at = text.find(word);
  if (at == AnsiString::npos) return {};
  at = text.find_first_not_of(' ', at + word.size());
  return text.substr(at, text.find_first_of(" (;", at) - at);
}

using TCallback = uint32_t(void*, OCIHandle, void*, uint32_t, OCIHandle, uint32_t);

void Tell(OCIHandle subscription, const std::vector<TChange>& changes) {
  auto& options = dynamic_cast<TPlainHandle&>(*ObjectOf(subscription));
  const uint32_t operations = options.Numbers[OCI_ATTR_CHNF_OPERATIONS];
  std::deque<TNode> nodes;
  TNode& event = nodes.emplace_back();
  event.Numbers[OCI_ATTR_CHDES_NFYTYPE] = 6;
  event.ListAttribute = OCI_ATTR_CHDES_TABLE_CHANGES;
  for (const TChange& change : changes) {
    if (std::ranges::find(Subscriptions[subscription], change.Table) == Subscriptions[subscription].end())
      continue;
    if (operations && !(operations & change.Operation)) continue;
    TNode& table = nodes.emplace_back();
    table.Texts[OCI_ATTR_CHDES_TABLE_NAME] = "SCOTT." + change.Table;
    table.Numbers[OCI_ATTR_CHDES_TABLE_OPFLAGS] = change.Operation;
    table.ListAttribute = OCI_ATTR_CHDES_TABLE_ROW_CHANGES;
    event.Items.push_back(HandleOf(&table));
    TNode& row = nodes.emplace_back();
    row.Texts[OCI_ATTR_CHDES_ROW_ROWID] = change.RowId;
    row.Numbers[OCI_ATTR_CHDES_ROW_OPFLAGS] = change.Operation;
    table.Items.push_back(HandleOf(&row));
  }
  if (event.Items.empty()) return;
  auto* const call =
      reinterpret_cast<TCallback*>(const_cast<void*>(options.Values[OCI_ATTR_SUBSCR_CALLBACK]));
  void* const context = const_cast<void*>(options.Values[OCI_ATTR_SUBSCR_CTX]);
  std::thread([&] { call(context, subscription, nullptr, 0, HandleOf(&event), 0); }).join();
}

void Committed(OCIHandle svcCtx) {
  const std::vector<TChange> changes = std::exchange(Pending[svcCtx], {});
  if (changes.empty()) return;
  for (const auto& [subscription, tables] : Subscriptions) Tell(subscription, changes);
}

void Note(OCIHandle svcCtx, OCIHandle stmt, OCIHandle error) {
  const TStatementFacts& facts = Facts().Statements[stmt];
  uint16_t type = 0;
  DirectAPI().OCIAttrGet(stmt, OCI_HTYPE_STMT, &type, nullptr, OCI_ATTR_STMT_TYPE, error);
  if (type == OCI_STMT_SELECT) {
    if (facts.Subscription) Subscriptions[facts.Subscription].push_back(WordBehind(facts.Text, "FROM "));
    return;
  }
  if (type != OCI_STMT_INSERT && type != OCI_STMT_UPDATE && type != OCI_STMT_DELETE) return;
  TNetRowid rowid(nullptr);
  DirectAPI().OCIAttrGet(stmt, OCI_HTYPE_STMT, &rowid, nullptr, OCI_ATTR_ROWID, error);
  const bool inserts = type == OCI_STMT_INSERT, updates = type == OCI_STMT_UPDATE;
  Pending[svcCtx].push_back({WordBehind(facts.Text, inserts   ? "INTO "
                                                    : updates ? "UPDATE "
                                                              : "FROM "),
                             inserts   ? 2u
                             : updates ? 4u
                                       : 8u,
                             rowid.Text});
}

}  // namespace

void InstallNotifications(TOCI8API& api) {
  static TOCI8API inner;
  inner = api;
  api.OCIStmtExecute = [](OCIHandle svcCtx, OCIHandle stmt, OCIHandle error, uint32_t iterations,
                          uint32_t rowOffset, const void* snapIn, void* snapOut, uint32_t mode) {
    const int32_t status =
        inner.OCIStmtExecute(svcCtx, stmt, error, iterations, rowOffset, snapIn, snapOut, mode);
    std::lock_guard lock(Facts().Lock);
    if (status == OCI_SUCCESS && !Subscriptions.empty()) Note(svcCtx, stmt, error);
    if (status == OCI_SUCCESS && mode == OCI_COMMIT_ON_SUCCESS) Committed(svcCtx);
    return status;
  };
  api.OCITransCommit = [](OCIHandle svcCtx, OCIHandle error, uint32_t flags) {
    const int32_t status = inner.OCITransCommit(svcCtx, error, flags);
    std::lock_guard lock(Facts().Lock);
    if (status == OCI_SUCCESS) Committed(svcCtx);
    return status;
  };
  api.OCISubscriptionRegister = [](OCIHandle, OCIHandle* subscription, uint16_t count, OCIHandle,
                                   uint32_t) -> int32_t {
    auto& options = dynamic_cast<TPlainHandle&>(*ObjectOf(*subscription));
    if (count != 1 || !options.Values[OCI_ATTR_SUBSCR_CALLBACK] ||
        options.Numbers[OCI_ATTR_SUBSCR_NAMESPACE] != OCI_SUBSCR_NAMESPACE_DBCHANGE)
      return OCI_ERROR;
    std::lock_guard lock(Facts().Lock);
    Subscriptions[*subscription];
    return OCI_SUCCESS;
  };
  api.OCISubscriptionUnRegister = [](OCIHandle, OCIHandle subscription, OCIHandle, uint32_t) -> int32_t {
    std::lock_guard lock(Facts().Lock);
    return Subscriptions.erase(subscription) ? OCI_SUCCESS : OCI_ERROR;
  };
  api.OCICollSize = [](OCIHandle, OCIHandle, OCIHandle collection, int32_t* size) {
    return On<TNode>(collection, [&](TNode& node) {
      *size = static_cast<int32_t>(node.Items.size());
      return OCI_SUCCESS;
    });
  };
  api.OCICollGetElem = [](OCIHandle, OCIHandle, OCIHandle collection, int32_t index, int32_t* exists,
                          void** element, void**) {
    return On<TNode>(collection, [&](TNode& node) {
      *exists = static_cast<size_t>(index) < node.Items.size();
      *element = *exists ? &node.Items[static_cast<size_t>(index)] : nullptr;
      return OCI_SUCCESS;
    });
  };
}

}  // namespace tervak
