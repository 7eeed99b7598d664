#pragma once

#include "components/metadata_dataset.h"
#include "universal/connection.h"

namespace tervak {

using TUniMetaData = TDAMetaData;  // of what is in the database behind a universal connection

}  // namespace tervak
