// The state of a walk as the organisation, the log and the debug panel learn it. Long queues are thinned.
#pragma once

#include "Json.h"
#include "WalkDirectionState.h"

namespace plom {

JsonMap<std::string> TelemetryOf(const WalkDirectionState& state);  // every member as text
JsonMap<std::string> ShortSummaryOf(const WalkDirectionState& state);
std::string LogTextOf(const WalkDirectionState& state);    // JSON of what matters
std::string ToText(const WalkDirectionState& state);       // JSON of everything
std::string DebugTextOf(const WalkDirectionState& state);  // a line for each value

}  // namespace plom
