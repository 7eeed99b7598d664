// To be told when what a query gave changes on the server. It needs a client library.
#pragma once

#include <functional>

#include "tervak/oracle/oci_connection.h"

namespace tervak {

enum TChangeNotifyOperation : uint8_t {  // bits of a set
  cnoAllRows = 1,                        // so many that they are not listed
  cnoInsert = 2,
  cnoUpdate = 4,
  cnoDelete = 8,
  cnoAlter = 16,
  cnoDrop = 32
};

enum TChangeNotifyEventType : uint8_t {
  cneNone,
  cneStartup,
  cneShutdown,
  cneShutdownAny,
  cneDropDB,
  cneDereg,  // there will be no more
  cneObjChange,
  cneQueryChange
};

struct TNotifyRowChange {
  String RowId;
  uint8_t Operations = 0;
};

struct TNotifyTableChange {
  String TableName;  // SCHEMA.NAME
  uint8_t Operations = 0;
  std::vector<TNotifyRowChange> Rows;  // empty with cnoAllRows
};

struct TNotifyChange {
  TChangeNotifyEventType Type = cneNone;
  std::vector<TNotifyTableChange> Tables;
};

// A subscription. TOCICommand::ChangeNotification puts the queries of a command under it; the first of them
// registers it, with the options that it has then.
class TOCIChangeNotification {
 public:
  TOCIChangeNotification() = default;
  ~TOCIChangeNotification() { Unregister(); }
  TOCIChangeNotification(const TOCIChangeNotification&) = delete;
  TOCIChangeNotification& operator=(const TOCIChangeNotification&) = delete;

  uint8_t Operations = cnoInsert | cnoUpdate | cnoDelete;
  int TimeOut = 0;               // seconds until it ends by itself; 0: never
  bool Persistent = false;       // survives the server's restart
  bool QueryResultOnly = false;  // changes of other rows in the same tables are not told
  std::function<void(const TNotifyChange& change)> OnChange;  // on the main thread

  // Refuses with "Change notification is not supported in Direct mode".
  OCIHandle GetSubscriptionHandle(TOCIConnection& connection);
  void Unregister() noexcept;
  static void UnregisterAll(const TOCISvcCtx& session) noexcept;  // before it ends, or another user gets it

 private:
  struct TSubscription;
  static uint32_t Callback(void* context, OCIHandle subscription, void* payload, uint32_t payloadLength,
                           OCIHandle change, uint32_t mode) noexcept;

  std::shared_ptr<TSubscription> FSubscription;
};

}  // namespace tervak
