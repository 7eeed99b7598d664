#include <cstdio>

#include "universal_fixture.h"

namespace tervak {

TEST_F(TUniversalTest, TheExamplesRun) {
  const auto run = [](const std::string& server, const std::string& example = EXAMPLE_QUERY) {
    FILE* pipe = popen((example + " " + server + " 2>&1").c_str(), "r");
    std::string output;
    for (char buffer[256]; fgets(buffer, sizeof buffer, pipe);) output += buffer;
    return std::pair(output, pclose(pipe));
  };
  EXPECT_EQ(run(Server->Address()), std::pair(std::string("CLARK       2450.00\n"
                                                          "KING        5000.00\n"
                                                          "MILLER      1300.00\n"),
                                              0));
  EXPECT_EQ(run(Server->Address(), EXAMPLE_CHANGES), std::pair(std::string("3 departments added\n"
                                                                           "CLARK       2450.00\n"
                                                                           "KING        5250.00\n"
                                                                           "MILLER      1300.00\n"),
                                                               0));
  EXPECT_NE(run("127.0.0.1:1:orcl").second, 0);
}

}  // namespace tervak
