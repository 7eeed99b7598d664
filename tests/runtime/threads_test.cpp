#include <gtest/gtest.h>

#include "tervak/runtime/exceptions.h"
#include "tervak/runtime/threads.h"

namespace tervak {
namespace {

TEST(MainQueue, RunsInOrderSkipsWhatWasTakenBackAndCarriesErrors) {
  std::vector<int> ran;
  int gone = 0;
  bool raised = false;
  TEvent posted;
  std::thread worker([&] {
    EXPECT_FALSE(IsMainThread());
    PostToMain(nullptr, [&] { ran.push_back(1); });
    PostToMain(&gone, [&] { ran.push_back(99); });
    RemoveFromMainQueue(&gone);
    posted.SetEvent();
    try {
      SynchronizeWithMain([&] {
        ran.push_back(2);
        throw EConvertError(u"x");
      });
    } catch (EConvertError&) {
      raised = true;
    }
  });
  posted.WaitFor();
  for (int i = 0; i < 600 && ran.size() < 2; ++i) {
    WaitMainQueue(100);
    ProcessMainQueue();
  }
  worker.join();
  EXPECT_EQ(ran, (std::vector<int>{1, 2}));
  EXPECT_TRUE(raised);
  EXPECT_FALSE(WaitMainQueue(1));
}

TEST(Event, AutoResetLetsOneThrough) {
  TEvent event(false, true);
  EXPECT_TRUE(event.WaitFor(0));
  EXPECT_FALSE(event.WaitFor(1));
}

}  // namespace
}  // namespace tervak
