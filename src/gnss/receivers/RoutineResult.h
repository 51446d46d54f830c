// Runs an inner routine inside an outer one. The outer routine gets the result in the same frame. From a task, it would
// get the result one frame later.
//
//   RoutineOf<GnssData> fixRoutine = provider.GetGnssData();
//   while (ResumeRoutine(fixRoutine)) co_yield fixRoutine.LastValue();
//   GnssData fix = ResultOf(fixRoutine);
//
// If the inner routine waits for an operation that fails, the exception is thrown at this co_yield, not inside the
// inner routine.
#pragma once

#include "Routine.h"

namespace plom {

// Resumes the routine. Returns true if the routine waits for LastValue(), false if LastValue() is its result.
template <class T>
bool ResumeRoutine(RoutineOf<T>& routine) {
  return routine.Step() && !std::any_cast<T>(&routine.LastValue());
}

template <class T>
T ResultOf(const RoutineOf<T>& routine) {
  return std::any_cast<T>(routine.LastValue());
}

}  // namespace plom
