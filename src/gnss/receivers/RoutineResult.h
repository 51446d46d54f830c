// Takes a routine's result in the very step that yields it; a task would hand it over a frame later.
//
//   RoutineOf<GnssData> reading = provider.GetGnssData();
//   while (IsWaiting(reading)) co_yield reading.Current();
//   GnssData fix = ResultOf(reading);
//
// What goes wrong while it waits is thrown at the co_yield here, not inside it.
#pragma once

#include "Routine.h"

namespace plom {

// Steps the routine. True while it waits for something, which is then its Current().
template <class T>
bool IsWaiting(RoutineOf<T>& routine) {
  return routine.Step() && !std::any_cast<T>(&routine.Current());
}

template <class T>
T ResultOf(const RoutineOf<T>& routine) {
  return std::any_cast<T>(routine.Current());
}

}  // namespace plom
