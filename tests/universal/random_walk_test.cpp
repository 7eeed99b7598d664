// Whatever is done to a dataset, its changes reach the rows that it showed, and no others.
//
// A walk is a row of random deeds: those of the user, of another session, and of a second dataset that shows
// the lines of the current row. A model (walk_model.h) knows what must come of each. A walk that meets a fault
// is shortened, and its last deeds are told.
//
//   TERVAK_WALKS=100000 build/release/tests/test_universal --gtest_filter='*RandomWalk*'
//
// takes so many walks instead of the usual ones, TERVAK_WALK_SEED=n begins with number n.
#include <cstdlib>
#include <random>

#include "universal_fixture.h"
#include "walk.h"

namespace tervak {
namespace {

class TRandomWalkTest : public TUniversalTest {
 protected:
  TRandomWalkTest() { Other.Assign(Connection); }
  Made<TUniConnection> Other;

  struct TPlan {
    TWalkSettings Settings;
    std::vector<TWalk::TStep> Steps;
  };
  static TPlan MakePlan(unsigned seed) {
    std::mt19937 random(seed);
    std::vector<double> weights;
    for (const TWalk::TDeed& deed : TWalk::Deeds()) weights.push_back(deed.Weight);
    std::discrete_distribution<size_t> deeds(weights.begin(), weights.end());
    TPlan plan = {};
    for (const auto& setting : WalkSettings)
      plan.Settings.*setting.Value = static_cast<int>(random() % static_cast<unsigned>(setting.Count));
    for (int i = 0; i < 40; ++i) plan.Steps.push_back({deeds(random), static_cast<unsigned>(random())});
    return plan;
  }
  // What went wrong, with all that was done; empty when nothing did.
  std::string Try(const TPlan& plan) {
    std::string fault, trace;
    try {
      TWalk walk(Connection, Other, plan.Settings);
      try {
        for (const TWalk::TStep& step : plan.Steps) walk.Do(step);
        walk.End();
      } catch (const Exception& e) {
        fault = "an error: " + ToUtf8(e.Message());
      } catch (const std::exception& e) {
        fault = e.what();
      }
      trace = walk.Trace();
    } catch (const Exception& e) {
      fault = "at the begin: " + ToUtf8(e.Message());
    }
    if (!fault.empty()) Connection.Disconnect(), Other.Disconnect();
    Server->Execute("drop table walk");
    Server->Execute("drop table walk_lines");
    return fault.empty() ? "" : trace + "\n" + fault;
  }
  // Leaves out what the fault does not need.
  TPlan Shorten(TPlan plan) {
    for (const auto& setting : WalkSettings) {
      TPlan simpler = plan;
      simpler.Settings.*setting.Value = 0;
      if (!Try(simpler).empty()) plan = simpler;
    }
    for (size_t count = plan.Steps.size() / 2; count > 0; count /= 2)
      for (size_t at = 0; at + count <= plan.Steps.size();) {
        TPlan shorter = plan;
        const auto first = shorter.Steps.begin() + static_cast<std::ptrdiff_t>(at);
        shorter.Steps.erase(first, first + static_cast<std::ptrdiff_t>(count));
        if (Try(shorter).empty())
          at += count;
        else
          plan = shorter;
      }
    return plan;
  }
};

unsigned FromEnvironment(const char* name, unsigned otherwise) {
  const char* const value = std::getenv(name);
  return value ? static_cast<unsigned>(std::strtoul(value, nullptr, 10)) : otherwise;
}

TEST_F(TRandomWalkTest, LeaveTheDatabaseAsTheyShould) {
  const unsigned walks = FromEnvironment("TERVAK_WALKS", 150), first = FromEnvironment("TERVAK_WALK_SEED", 1);
  int faults = 0;
  for (unsigned seed = first; seed < first + walks && faults < 3; ++seed) {
    const TPlan plan = MakePlan(seed);
    if (Try(plan).empty()) continue;
    const TPlan shorter = Shorten(plan);
    std::string settings;
    for (const auto& setting : WalkSettings)
      if (const int value = shorter.Settings.*setting.Value)
        settings += std::string(" ") + setting.Name + "=" + std::to_string(value);
    ++faults;
    ADD_FAILURE() << "Seed " << seed << ":" << settings << Try(shorter);
  }
}

}  // namespace
}  // namespace tervak
