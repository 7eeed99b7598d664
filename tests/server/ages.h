// What tells servers of several ages apart, for the options that leave it open.
#pragma once

#include "server/server.h"

namespace tervak::standin {

StandInServer::Options OfAge(StandInServer::Options options);
uint32_t VersionNumber(const std::string& version);  // as it travels

}  // namespace tervak::standin
