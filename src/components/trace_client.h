// Tells a monitoring application what the components do, over TCP.
//
// The application listens and never answers. It gets one packet for each message, back to back: the message's
// type, then its fields in the order of Fields. An integer takes 4 bytes, the most significant first; a text
// its length in bytes and its UTF-8; a list the number of its elements and these. Type 6, without fields,
// only asks whether the application is still there.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "tervak/transport/vio.h"

namespace tervak {

// Writes the fields of messages, or reads them.
class TMessageFields {
 public:
  virtual ~TMessageFields() = default;
  virtual void Integer(int32_t& value) = 0;
  virtual void Text(String& value) = 0;

  template <class T, class F>
  void List(std::vector<T>& list, F&& element) {
    auto count = static_cast<int32_t>(list.size());
    Integer(count);
    list.resize(std::min(list.size(), static_cast<size_t>(std::max(count, 0))));
    for (size_t i = 0; static_cast<int32_t>(i) < count; ++i) {
      if (i == list.size()) list.emplace_back();  // one by one: a count that was read may be anything
      element(list[i]);
    }
  }
};

struct TMsgSQLParam {
  String Name, DataType, ParamType, Value;
};
using TMsgSQLParams = std::vector<TMsgSQLParam>;

enum TTraceEventType : int32_t {
  teStartup,
  teFinish,
  teConnect,
  teDisconnect,
  teTransactionStart,
  teCommit,
  teRollback,
  teSavepoint,
  tePrepare,
  teUnprepare,
  teExecute,
  teObjectDestroyed = 14,
  tePool,
  teError
};

struct TEventMessage {
  explicit TEventMessage(int32_t eventType = 0, String description = {}, int32_t messageType = 1);
  virtual ~TEventMessage() = default;
  virtual void Fields(TMessageFields& fields);  // all but MessageType

  const int32_t MessageType;
  int32_t ProcessID;
  int32_t EventType;  // a TTraceEventType
  String Description;
};

struct TStartupMessage : TEventMessage {
  explicit TStartupMessage(String description = {});
  void Fields(TMessageFields& fields) override;
  String ExeName;
};

struct TTracedObject {
  int32_t ID = 0;
  String Name;
  int32_t Type = 0;  // 1 connection, 2 transaction, 3 statement, 4 dataset, 5 pool or manager, 0 other
  String ClassName;
};

struct TEventStartMessage : TEventMessage {
  explicit TEventStartMessage(int32_t eventType = 0, String description = {})
      : TEventMessage(eventType, std::move(description), 4) {}
  void Fields(TMessageFields& fields) override;
  int32_t EventID = 0;  // the message of the event's end has it, too
  int32_t TickCount = 0;
  TTracedObject Object, Parent;
  String SQL;
  TMsgSQLParams Params;
  std::vector<String> CallStack;
};

struct TEventEndMessage : TEventMessage {
  explicit TEventEndMessage(int32_t eventType = 0, String description = {})
      : TEventMessage(eventType, std::move(description), 5) {}
  void Fields(TMessageFields& fields) override;
  int32_t EventID = 0;  // 0: the event that started last
  int32_t TickCount = 0;
  int32_t Failed = 0;
  String ErrorText;
  TMsgSQLParams Params;
  int32_t RowsAffected = 0;
};

struct TTraceClientOptions {
  String Host = {};  // empty: this machine
  int Port = 1000;
  int ReconnectTimeout = 5000;  // ms without a further attempt after one that failed
  int SendTimeout = 1000;       // ms, also for a connect
  bool operator==(const TTraceClientOptions&) const = default;
};

// The connection to the application. For one thread.
class TSocketMessagePacker {
 public:
  explicit TSocketMessagePacker(const TTraceClientOptions& options);
  bool Open();                                // False: nobody listens, or nobody did a moment ago
  bool CheckConnection();                     // asks the network
  void WriteMessage(TEventMessage& message);  // a failure closes the connection, and the message is lost
  void Close() { FTransport.Close(); }
  void Abort();  // from any thread: ends what waits for the network, for good

 private:
  void Send(const Bytes& packet);

  const TTraceClientOptions FOptions;
  TCRVioTcp FTransport;
  std::optional<uint32_t> FLastFailure;  // tick count
  std::atomic<bool> FAborted = false;
};

// Takes messages from any thread and sends them from one of its own, so that nobody waits for the network.
// What cannot be delivered is dropped.
class TTraceClient {
 public:
  TTraceClient(const TTraceClientOptions& options, const String& productName);
  ~TTraceClient();  // sends what waits, for a second at most, also when nobody reads it

  int32_t EventStart(std::shared_ptr<TEventStartMessage> message);  // gives the event its number
  void EventEnd(std::shared_ptr<TEventEndMessage> message);

 private:
  static constexpr size_t kMaxWaiting = 1000;
  void Enqueue(std::shared_ptr<TEventMessage> message);
  void Run();
  void Send(TEventMessage& message);

  const String FProductName;
  const std::shared_ptr<TStartupMessage> FStartup;  // begins every connection
  TSocketMessagePacker FPacker;                     // of the thread
  std::mutex FMutex;
  std::condition_variable FWake, FEnd;
  bool FEnded = false;
  std::deque<std::shared_ptr<TEventMessage>> FQueue;
  std::optional<std::chrono::steady_clock::time_point> FDeadline;  // set at the end
  std::thread FThread;
};

}  // namespace tervak
