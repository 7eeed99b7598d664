#include "oracle/oci_record_set.h"
namespace tervak {
__attribute__((weak)) const TOCIRecordSetClass& TOCIRecordSetClass::Get() { RaiseNotSupported(); }
}  // namespace tervak
