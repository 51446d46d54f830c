/*
 * Compares application options with tolerances, derives the phone's height on a pole, and supplies
 * the built-in options and the form that is stored. The comparison of all options relies on the
 * member list in the header and on the operators of the nested types.
 */
#include "ApplicationOptions.h"

#include <algorithm>

namespace plom {
namespace {
// The square of 1e-5 m, as it is compared with a squared length.
constexpr float ANTENNA_OFFSET_TOLERANCE_SQUARED = 1e-10f;
constexpr float FLOAT_OPTION_TOLERANCE = 10.0f / (1 << 24);
constexpr const char* NO_GNSS_BRIDGE = "None";
}  // namespace

bool IsProviderSupported(ExternalGnssProviderDetails details) {
  // A stored number can lie outside the enum: the entries have the values 0 to 2, so 3 gives
  // false.
  return std::ranges::any_of(EnumEntries<ExternalGnssProviderDetails>(),
                             [&](const auto& entry) { return entry.Value == details; });
}

bool AntennaPositionOffset::operator==(const AntennaPositionOffset& other) const {
  const glm::vec3 offsetDifference = Offset - other.Offset;
  return glm::dot(offsetDifference, offsetDifference) < ANTENNA_OFFSET_TOLERANCE_SQUARED &&
         AntennaPlacement == other.AntennaPlacement;
}

std::optional<float> ApplicationOptions::PhoneHeightOnPole() const {
  if (GnssMode != GnssMode::ExternalOnly || !ElevationPole || !ElevationPole->IsEnabled) return std::nullopt;
  constexpr float MIN_PLAUSIBLE_HEIGHT = 0.3f;  // metres; a lower pole or phone means that no height was entered
  // A pole of 2 m with the default offset of 0.1 m gives 1.9 m.
  const float phoneHeight =
      ElevationPole->Height - AntennaPositionOffset.value_or(plom::AntennaPositionOffset()).Offset.y;
  // The smaller value is tested because a negative offset puts the phone above the pole's height:
  // 0.2 m with an offset of -0.5 m gives 0.7 m, but is still rejected.
  return std::min(phoneHeight, ElevationPole->Height) < MIN_PLAUSIBLE_HEIGHT ? std::nullopt
                                                                             : std::optional(phoneHeight);
}

bool ApplicationOptions::operator==(const ApplicationOptions& other) const {
  bool areOptionsEqual = true;
  VisitMembers<ApplicationOptions>([&](std::string_view, auto member) {
    // Chosen by member type at compile time. SurfaceOffset is the only float here; the pole's
    // height is compared exactly.
    if constexpr (std::is_same_v<decltype(member), float ApplicationOptions::*>)
      areOptionsEqual = areOptionsEqual && std::abs(this->*member - other.*member) < FLOAT_OPTION_TOLERANCE;
    else
      areOptionsEqual = areOptionsEqual && this->*member == other.*member;
  });
  return areOptionsEqual;
}

ApplicationOptions BuiltInOptions() {
  ApplicationOptions options;
  options.PitViewType = PitViewType::Pit;
  options.IsAutoVerticalDriftAdjustmentEnabled = true;
  options.IsGnssElevationEnabled = true;
  options.AntennaPositionOffset = AntennaPositionOffset();
  options.IsAccuracyGnssInfoEnabled = true;
  options.IsProjectionAutosizeEnabled = true;
  options.IsProximityIndicatorEnabled = true;
  options.CalloutState = CalloutState::BubbleTop;
  // Present but disabled, so PhoneHeightOnPole returns nothing.
  options.ElevationPole = ElevationPole();
  options.ShowOutlines = true;
  return options;
}

ApplicationOptionsDto ApplicationOptionsDto::MapFromViewModel(const ApplicationOptionsViewModel& viewModel) {
  ApplicationOptionsDto storedOptions;
  // Copies only the shared options, and overwrites the ShowOutlines value that the constructor has
  // set.
  static_cast<ApplicationOptions&>(storedOptions) = viewModel;
  storedOptions.GnssBridgeId = NO_GNSS_BRIDGE;
  storedOptions.GnssBridgeName = NO_GNSS_BRIDGE;
  return storedOptions;
}

}  // namespace plom
