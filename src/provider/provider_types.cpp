#include "tervak/provider/provider_types.h"

#include "tervak/runtime/text.h"

namespace tervak {

void RaiseNotSupported() { throw Exception(u"Operation is not supported by the database"); }

void UnknownProperty(int propId) { AssertionFailed(IntToStr(propId)); }

}  // namespace tervak
