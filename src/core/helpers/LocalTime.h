// Converts UTC to the phone's time zone.
#pragma once

#include "DateTime.h"

namespace plom {

UtcTime ToLocalTime(UtcTime time);  // only for formatting, as the result is no longer UTC

}  // namespace plom
