// Answers of the stand-in server, as the fuzz target takes them: whole, with every byte inverted in turn, and
// cut off everywhere. Nothing is checked but that the client survives, which the sanitizers see best.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);

TEST(FuzzCorpus, IsHarmless) {
  int files = 0;
  for (const auto& entry : std::filesystem::directory_iterator("tests/oranet/corpus")) {
    SCOPED_TRACE(entry.path());
    std::ifstream file(entry.path(), std::ios::binary);
    std::string input{std::istreambuf_iterator<char>(file), {}};
    const auto* data = reinterpret_cast<const uint8_t*>(input.data());
    LLVMFuzzerTestOneInput(data, input.size());
    for (size_t i = 0; i < input.size(); ++i) {
      LLVMFuzzerTestOneInput(data, i);
      input[i] = static_cast<char>(~input[i]);
      LLVMFuzzerTestOneInput(data, input.size());
      input[i] = static_cast<char>(~input[i]);
    }
    ++files;
  }
  EXPECT_GT(files, 5);
}
