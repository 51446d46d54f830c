/*
 * Keeps one Positioning, which SetCurrentPositioning() overwrites in place, so references to it
 * stay valid.
 */
#include "Positioning.h"

#include "LocationSensors.h"
#include "Receivers.h"

namespace plom {

Positioning& CurrentPositioning() {
  static Positioning positioning;
  return positioning;
}

void SetCurrentPositioning(Positioning positioning) { CurrentPositioning() = std::move(positioning); }

}  // namespace plom
