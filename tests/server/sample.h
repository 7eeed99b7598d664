#pragma once

#include <string>
#include <vector>

namespace tervak::standin {

const std::vector<std::string>& SampleStatements();

}  // namespace tervak::standin
