// Settings of the automatic corrections of the scene's position, height and direction. The debug menu changes them
// while the corrections run.
#pragma once

#include "Describe.h"

namespace plom {

enum class PositionCorrectionMode {
  Stay,    // corrects if a correction is due and the user stands still
  Always,  // corrects whenever a correction is due
  Hybrid   // corrects when the timing is over (heights: after 3 s), and at any time while the user stands still
};
PLOM_DESCRIBE_ENUM(PositionCorrectionMode, Stay, Always, Hybrid)

enum class DirectionCorrectionMode {
  Move,   // corrects if a correction is due and the user moves
  Always  // corrects whenever a correction is due
};
PLOM_DESCRIBE_ENUM(DirectionCorrectionMode, Move, Always)

// For corrections of the direction, Strict also requires a straight walk with few stops and few looks to the side.
enum class DirectionCorrectionSeverity { Strict, NotStrict };
PLOM_DESCRIBE_ENUM(DirectionCorrectionSeverity, Strict, NotStrict)

// A timing is the number of seconds between two corrections. With 0, a correction is due with each new fix. With a
// distance threshold, a correction is also due as soon as the user has moved far enough, except in the mode Hybrid.
struct DebugState {
  bool IsPositionCorrectionEnabled = true;
  float PositionCorrectionTimingSeconds = 1;
  bool IsPositionCorrectionDistanceThresholdEnabled = true;
  plom::PositionCorrectionMode PositionCorrectionMode = plom::PositionCorrectionMode::Hybrid;

  bool IsHeightCorrectionEnabled = true;
  float HeightCorrectionTimingSeconds = 1;
  bool IsHeightCorrectionDistanceThresholdEnabled = true;
  plom::PositionCorrectionMode HeightCorrectionMode = plom::PositionCorrectionMode::Always;

  bool IsDirectionCorrectionEnabled = true;
  float DirectionCorrectionTimingSeconds = 1;
  float DirectionCorrectionSuccessTimingSeconds = 3;  // the timing after a correction that has rotated the scene
  bool IsDirectionCorrectionDistanceThresholdEnabled = true;
  plom::DirectionCorrectionMode DirectionCorrectionMode = plom::DirectionCorrectionMode::Move;
  plom::DirectionCorrectionSeverity DirectionCorrectionSeverity = plom::DirectionCorrectionSeverity::Strict;
};

}  // namespace plom
