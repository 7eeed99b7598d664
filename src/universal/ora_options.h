// Enumerations that options of the Oracle provider take by name.
#pragma once

#include "runtime/enum_type.h"

namespace tervak {

constexpr StringView OptimizerModeNames[] = {u"omDefault",     u"omFirstRows1000", u"omFirstRows100",
                                             u"omFirstRows10", u"omFirstRows1",    u"omFirstRows",
                                             u"omAllRows",     u"omChoose",        u"omRule"};
constexpr StringView IPVersionNames[] = {u"ivIPv4", u"ivIPv6", u"ivIPBoth"};
constexpr StringView ConnectModeNames[] = {u"cmNormal",    u"cmSysOper", u"cmSysDBA", u"cmSysASM",
                                           u"cmSysBackup", u"cmSysDG",   u"cmSysKM"};
constexpr StringView PoolingTypeNames[] = {u"optLocal", u"optOCI", u"optMTS"};
constexpr StringView SequenceModeNames[] = {u"smInsert", u"smPost"};

}  // namespace tervak
