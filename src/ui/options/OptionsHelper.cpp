#include "OptionsHelper.h"

#include "Culture.h"
#include "Localisation.h"

namespace plom {
namespace {

// In the order of the option's values, which count from 0.
Choices Named(std::initializer_list<std::string> names) {
  Choices choices;
  for (const std::string& name : names) choices.emplace_back(name, static_cast<int>(choices.size()));
  return choices;
}

Choices Listed(std::initializer_list<const char*> keys) {
  Choices choices;
  for (const char* key : keys)
    choices.emplace_back(Localise(std::string("Choices/") + key), static_cast<int>(choices.size()));
  return choices;
}

std::string Upper(std::string_view term) { return ToUpperForUser(Localise(term)); }

}  // namespace

Choices OptionsHelper::GetLaunchStates() {
  return Named({Upper("Options/start_state_map"), Upper("Options/start_state_calibration")});
}
Choices OptionsHelper::GetMeasurementSystemNames() {
  return Named({Localise("MeasurementSystem/metric"), Localise("MeasurementSystem/imperial")});
}
Choices OptionsHelper::GetLanguagesLocalized() {
  return Named({Upper("OptionsLanguages/english_label"), Upper("OptionsLanguages/french_label"),
                Upper("OptionsLanguages/german_label"), Upper("OptionsLanguages/portuguese_label"),
                Upper("OptionsLanguages/dutch_label"), Upper("OptionsLanguages/swedish_label"),
                Upper("OptionsLanguages/spanish_label"), Upper("OptionsLanguages/russian_label"),
                Upper("OptionsLanguages/japanese_label")});
}
Choices OptionsHelper::GetGnssModes() {
  return Named({Localise("GnssMode/internal"), Localise("GnssMode/external_with_precission_detected"),
                Localise("GnssMode/external_only")});
}
Choices OptionsHelper::GetExternalGnssProviderDetails() {
  return Named({Localise("OptionsGnssMode/bluetooth"), Localise("OptionsGnssMode/mock_integration"),
                Localise("OptionsGnssMode/gnss_direct")});
}
Choices OptionsHelper::GetDirectionCalibrations() { return Listed({"walk", "map"}); }
Choices OptionsHelper::GetProjectionLineTypeNames() { return Listed({"dashed", "solid"}); }
Choices OptionsHelper::GetSurfaceShadingTypeNames() { return Listed({"none", "wireframe", "grid", "edge_outlines"}); }
Choices OptionsHelper::GetDepthIndicatorsTypeNames() { return Listed({"surface_offset", "depth_attribute", "none"}); }
Choices OptionsHelper::GetCallouts() {
  return Listed({"none", "action_bar_overlay", "top", "center", "bottom", "above_action_bar"});
}

}  // namespace plom
