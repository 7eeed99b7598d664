#include "tervak/runtime/threads.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <exception>
#include <map>

namespace tervak {

// --- TEvent

void TEvent::SetEvent() {
  std::lock_guard lock(FMutex);
  FSet = true;
  if (FManualReset)
    FChanged.notify_all();
  else
    FChanged.notify_one();
}

bool TEvent::WaitFor(std::optional<uint32_t> ms) {
  std::unique_lock lock(FMutex);
  const auto set = [this] { return FSet; };
  if (!ms)
    FChanged.wait(lock, set);
  else if (!FChanged.wait_for(lock, std::chrono::milliseconds(*ms), set))
    return false;
  if (!FManualReset) FSet = false;
  return true;
}

uint32_t GetTickCount() {
  using namespace std::chrono;
  return static_cast<uint32_t>(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

// --- The main thread's queue

namespace {

using Clock = std::chrono::steady_clock;

struct TMainQueue {
  struct Entry {
    const void* Sender;
    std::function<void()> Call;
  };
  std::mutex Mutex;
  std::condition_variable Arrived;
  std::multimap<Clock::time_point, Entry> Entries;  // by the time they are due; equals keep their order
};

TMainQueue& MainQueue() {
  static TMainQueue* queue = new TMainQueue;  // outlives every thread that may still post
  return *queue;
}

}  // namespace

bool IsMainThread() {
  thread_local const bool main = ::syscall(SYS_gettid) == ::getpid();
  return main;
}

void PostToMain(const void* sender, std::function<void()> call, uint32_t delayMs) {
  TMainQueue& queue = MainQueue();
  std::lock_guard lock(queue.Mutex);
  queue.Entries.emplace(Clock::now() + std::chrono::milliseconds(delayMs),
                        TMainQueue::Entry{sender, std::move(call)});
  queue.Arrived.notify_one();
}

void RemoveFromMainQueue(const void* sender) {
  TMainQueue& queue = MainQueue();
  std::lock_guard lock(queue.Mutex);
  std::erase_if(queue.Entries, [&](auto& entry) { return entry.second.Sender == sender; });
}

void ProcessMainQueue() {
  TMainQueue& queue = MainQueue();
  const auto now = Clock::now();  // what is posted meanwhile waits for the next round
  while (true) {
    std::function<void()> call;
    {
      std::lock_guard lock(queue.Mutex);
      const auto first = queue.Entries.begin();
      if (first == queue.Entries.end() || first->first > now) return;
      call = std::move(first->second.Call);
      queue.Entries.erase(first);
    }
    call();  // when it raises, the calls behind it wait for the next round too
  }
}

bool WaitMainQueue(uint32_t ms) {
  TMainQueue& queue = MainQueue();
  const auto end = Clock::now() + std::chrono::milliseconds(ms);
  std::unique_lock lock(queue.Mutex);
  while (true) {
    const auto due = queue.Entries.empty() ? end : queue.Entries.begin()->first;
    const auto now = Clock::now();
    if (!queue.Entries.empty() && due <= now) return true;
    if (now >= end) return false;
    queue.Arrived.wait_until(lock, std::min(due, end));
  }
}

void SynchronizeWithMain(std::function<void()> call) {
  if (IsMainThread()) return call();
  TEvent done;
  std::exception_ptr error;
  PostToMain(&done, [&] {
    try {
      call();
    } catch (...) {
      error = std::current_exception();
    }
    done.SetEvent();
  });
  done.WaitFor();
  if (error) std::rethrow_exception(error);
}

}  // namespace tervak
