// Converts a WalkDirectionState to text for telemetry, the log and the debug panel. Long queues are shortened.
#pragma once

#include "Json.h"
#include "WalkDirectionState.h"

namespace plom {

JsonMap<std::string> TelemetryOf(const WalkDirectionState& state);  // every member as text
JsonMap<std::string> ShortSummaryOf(const WalkDirectionState& state);
std::string LogTextOf(const WalkDirectionState& state);    // JSON of the most important values
std::string ToText(const WalkDirectionState& state);       // JSON of all members
std::string DebugTextOf(const WalkDirectionState& state);  // the main values, one on each line

}  // namespace plom
