#include "server/engine/events.h"

namespace tervak::standin {

void Events::Register(const void* session, const std::string& name) {
  std::lock_guard lock(FLock);
  FRegistered[session].try_emplace(name);
}

void Events::Remove(const void* session, const std::string& name) {
  std::lock_guard lock(FLock);
  if (name.empty())
    FRegistered.erase(session);
  else if (auto found = FRegistered.find(session); found != FRegistered.end())
    found->second.erase(name);
}

void Events::Signal(const Alert& alert) {
  std::lock_guard lock(FLock);
  for (auto& [session, names] : FRegistered)
    if (auto found = names.find(alert.name); found != names.end()) found->second = alert.message;
}

std::optional<Alert> Events::Take(const void* session) {
  std::lock_guard lock(FLock);
  for (auto& [name, message] : FRegistered[session]) {
    if (!message) continue;
    Alert alert{name, *message};
    message.reset();
    return alert;
  }
  return {};
}

void Events::Send(const std::string& pipe, std::vector<PipeItem> message) {
  std::lock_guard lock(FLock);
  FPipes[pipe].push_back(std::move(message));
}

std::optional<std::vector<PipeItem>> Events::Receive(const std::string& pipe) {
  std::lock_guard lock(FLock);
  auto& messages = FPipes[pipe];
  if (messages.empty()) return {};
  std::vector<PipeItem> message = std::move(messages.front());
  messages.pop_front();
  return message;
}

}  // namespace tervak::standin
