// Converts UTC to the phone's time zone.
#pragma once

#include "DateTime.h"

namespace plom {

UtcTime ToLocalTime(UtcTime time);  // use the result only for formatting: it is no UTC time

}  // namespace plom
