// Gets a routine's result in the same step that yields it. A task would return it one frame later.
//
//   RoutineOf<GnssData> reading = provider.GetGnssData();
//   while (IsWaiting(reading)) co_yield reading.Current();
//   GnssData fix = ResultOf(reading);
//
// If something that the routine waits for fails, the exception is thrown at this co_yield, not inside the routine.
#pragma once

#include "Routine.h"

namespace plom {

// Resumes the routine. Returns true if it has to wait; Current() is what it waits for.
template <class T>
bool IsWaiting(RoutineOf<T>& routine) {
  return routine.Step() && !std::any_cast<T>(&routine.Current());
}

template <class T>
T ResultOf(const RoutineOf<T>& routine) {
  return std::any_cast<T>(routine.Current());
}

}  // namespace plom
