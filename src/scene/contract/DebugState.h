// How the corrections of position, height and direction are tuned. The debug menu changes it while they run.
#pragma once

#include "Describe.h"

namespace plom {

enum class PositionCorrectionMode {
  Stay,    // only while the user stands still
  Always,  // whenever due
  Hybrid   // whenever its time has come, or the user stands still
};
PLOM_DESCRIBE_ENUM(PositionCorrectionMode, Stay, Always, Hybrid)

enum class DirectionCorrectionMode {
  Move,   // not while the user stands still
  Always  // whenever due
};
PLOM_DESCRIBE_ENUM(DirectionCorrectionMode, Move, Always)

// Which tracks count for the direction.
enum class DirectionCorrectionSeverity { Strict, NotStrict };
PLOM_DESCRIBE_ENUM(DirectionCorrectionSeverity, Strict, NotStrict)

// A timing of 0 s means: with every new fix. A distance threshold makes a correction due early, once the user has moved
// that far.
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
  float DirectionCorrectionSuccessTimingSeconds = 3;  // after an attempt that turned the scene
  bool IsDirectionCorrectionDistanceThresholdEnabled = true;
  plom::DirectionCorrectionMode DirectionCorrectionMode = plom::DirectionCorrectionMode::Move;
  plom::DirectionCorrectionSeverity DirectionCorrectionSeverity = plom::DirectionCorrectionSeverity::Strict;
};

}  // namespace plom
