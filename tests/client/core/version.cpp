// A library that the client library needs, and that lies beside it as those of an installed client do.
#include <cstdint>

extern "C" __attribute__((visibility("default"))) const int32_t ClientVersion[5] = {19, 3, 0, 0, 0};
