// What sessions tell one another: DBMS_ALERT and DBMS_PIPE.
#pragma once

#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "server/values/values.h"

namespace tervak::standin {

struct Alert {
  std::string name, message;
};
struct PipeItem {
  Kind kind;  // Varchar, Number or Date
  std::string value;
};

// Sessions are told apart by any pointer of theirs.
class Events {
 public:
  void Register(const void* session, const std::string& name);
  void Remove(const void* session, const std::string& name);  // "": all
  void Signal(const Alert& alert);                            // of two with one name the later stays
  std::optional<Alert> Take(const void* session);

  void Send(const std::string& pipe, std::vector<PipeItem> message);
  std::optional<std::vector<PipeItem>> Receive(const std::string& pipe);

 private:
  std::mutex FLock;
  std::map<const void*, std::map<std::string, std::optional<std::string>>> FRegistered;  // pending messages
  std::map<std::string, std::deque<std::vector<PipeItem>>> FPipes;
};

}  // namespace tervak::standin
