#include "tervak/oracle/exec_thread.h"

#include <utility>

#include "tervak/runtime/text.h"

namespace tervak {

// On the main thread.
static void Complete(const std::function<void(const Exception*)>& end, const Exception* error) {
  try {
    if (end) end(error);
    if (error) error->Raise();
  } catch (const EAbort&) {
  } catch (...) {
    if (ApplicationExceptionHandler) HandleException();  // `end` knows it already
  }
}

static thread_local bool IsExecThread = false;
bool TExecThread::IsCurrent() { return IsExecThread; }

TExecThread::TExecThread(std::function<void()> run, std::function<void(const Exception*)> end)
    : FDone(std::make_shared<TEvent>()) {
  FThread = std::thread([done = FDone, run = std::move(run), end = std::move(end)] {
    IsExecThread = true;
    std::shared_ptr<Exception> error;
    try {
      run();
    } catch (const Exception& e) {
      error = e.Clone();
    } catch (const std::exception& e) {
      error = std::make_shared<Exception>(FromUtf8(e.what()));
    }
    PostToMain(done.get(), [done, end, error] { Complete(end, error.get()); });
    done->SetEvent();
  });
}

TExecThread::~TExecThread() {
  FThread.join();
  RemoveFromMainQueue(FDone.get());
}

TTimeoutThread::TTimeoutThread(std::function<int(int limit)> expired)
    : FExpired(std::move(expired)), FThread([this] { Watch(); }) {}

TTimeoutThread::~TTimeoutThread() {
  {
    std::lock_guard lock(FMutex);
    FTerminated = true;
  }
  FChanged.notify_one();
  FThread.join();
}

void TTimeoutThread::Run(int seconds) {
  {
    std::lock_guard lock(FMutex);
    FDeadline = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    FLimit = seconds;
  }
  FChanged.notify_one();
}

void TTimeoutThread::Stop() {
  std::lock_guard lock(FMutex);
  FDeadline.reset();
}

void TTimeoutThread::Watch() {
  std::unique_lock lock(FMutex);
  while (!FTerminated) {
    if (!FDeadline) {
      FChanged.wait(lock);
    } else if (std::chrono::steady_clock::now() < *FDeadline) {
      const auto deadline = *FDeadline;  // may go while waiting
      FChanged.wait_until(lock, deadline);
    } else {
      FDeadline.reset();
      Quietly([&] {
        if (const int seconds = FExpired(std::exchange(FLimit, 0)))
          FDeadline = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
      });
    }
  }
}

}  // namespace tervak
