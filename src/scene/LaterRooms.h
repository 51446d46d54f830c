// Rooms that are not built yet, as far as the scene asks them: they answer, and show nothing.
#pragma once

#include "Routine.h"

namespace plom {

// Models around a place.
inline Routine LoadBim() { co_return; }

}  // namespace plom
