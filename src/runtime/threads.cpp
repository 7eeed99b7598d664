#include "runtime/threads.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <deque>
#include <exception>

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

void TEvent::ResetEvent() {
  std::lock_guard lock(FMutex);
  FSet = false;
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

struct TMainQueue {
  struct Entry {
    const void* Sender;
    std::function<void()> Call;
  };
  std::mutex Mutex;
  std::condition_variable Arrived;
  std::deque<Entry> Entries;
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

void PostToMain(const void* sender, std::function<void()> call) {
  TMainQueue& queue = MainQueue();
  std::lock_guard lock(queue.Mutex);
  queue.Entries.push_back({sender, std::move(call)});
  queue.Arrived.notify_one();
}

void RemoveFromMainQueue(const void* sender) {
  TMainQueue& queue = MainQueue();
  std::lock_guard lock(queue.Mutex);
  std::erase_if(queue.Entries, [&](auto& entry) { return entry.Sender == sender; });
}

void ProcessMainQueue() {
  TMainQueue& queue = MainQueue();
  while (true) {
    std::function<void()> call;
    {
      std::lock_guard lock(queue.Mutex);
      if (queue.Entries.empty()) return;
      call = std::move(queue.Entries.front().Call);
      queue.Entries.pop_front();
    }
    call();  // when it raises, the calls behind it wait for the next round
  }
}

bool WaitMainQueue(uint32_t ms) {
  TMainQueue& queue = MainQueue();
  std::unique_lock lock(queue.Mutex);
  return queue.Arrived.wait_for(lock, std::chrono::milliseconds(ms), [&] { return !queue.Entries.empty(); });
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
