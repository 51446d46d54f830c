// Times as the phone's clock shows them.
#pragma once

#include "DateTime.h"

namespace plom {

UtcTime ToLocalTime(UtcTime time);  // to be formatted like any other

}  // namespace plom
