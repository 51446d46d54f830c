/*
 * Supplies the choices for the option rows, each a localised text paired with the number of an
 * enum value. Every getter passes a table of values and text keys to CreateChoices, which looks up
 * the texts at that moment. The lists therefore use the language that is set during the call, and
 * a caller must fetch them again after a change of language.
 */
#include "OptionsHelper.h"

#include "Culture.h"
#include "Localisation.h"

namespace plom {
namespace {

std::string LocaliseInUpperCase(std::string_view term) { return ToUpperForUser(Localise(term)); }

// Returns a choice for each value of the enum. If a value is missing in the list, the code does not compile.
template <DescribedEnum E, std::size_t COUNT>
Choices CreateChoices(const std::pair<E, const char*> (&terms)[COUNT],
                      std::string (*localise)(std::string_view) = Localise) {
  // This compares only the counts, so list each value exactly once: a value entered twice would
  // fill the place of a missing one.
  static_assert(COUNT == EnumEntries<E>().size());
  Choices choices;
  // The choices keep the order of the table, but their numbers come from the enum and not from the
  // position. The option rows cast these numbers back to the enum.
  for (const auto& [value, term] : terms) choices.emplace_back(localise(term), static_cast<int>(value));
  return choices;
}

}  // namespace

Choices OptionsHelper::GetLaunchStates() {
  using enum StartState;
  // Only the launch states and the languages are shown in capitals. The other lists use the
  // default Localise.
  return CreateChoices<StartState>({{Map, "Options/start_state_map"}, {Calibration, "Options/start_state_calibration"}},
                                   LocaliseInUpperCase);
}
Choices OptionsHelper::GetMeasurementSystemNames() {
  using enum MeasurementSystem;
  return CreateChoices<MeasurementSystem>(
      {{Metric, "MeasurementSystem/metric"}, {Imperial, "MeasurementSystem/imperial"}});
}
Choices OptionsHelper::GetLanguagesLocalized() {
  using enum Language;
  // A new value of Language also needs an entry here, or the static_assert in CreateChoices stops
  // the build.
  return CreateChoices<Language>({{English, "OptionsLanguages/english_label"},
                                  {French, "OptionsLanguages/french_label"},
                                  {German, "OptionsLanguages/german_label"},
                                  {Portuguese, "OptionsLanguages/portuguese_label"},
                                  {Dutch, "OptionsLanguages/dutch_label"},
                                  {Swedish, "OptionsLanguages/swedish_label"},
                                  {Spanish, "OptionsLanguages/spanish_label"},
                                  {Russian, "OptionsLanguages/russian_label"},
                                  {Japanese, "OptionsLanguages/japanese_label"}},
                                 LocaliseInUpperCase);
}
Choices OptionsHelper::GetGnssModes() {
  using enum GnssMode;
  return CreateChoices<GnssMode>({{Internal, "GnssMode/internal"},
                                  {ExternalWithPrecissionDetection, "GnssMode/external_with_precission_detected"},
                                  {ExternalOnly, "GnssMode/external_only"}});
}
Choices OptionsHelper::GetExternalGnssProviderDetails() {
  using enum ExternalGnssProviderDetails;
  return CreateChoices<ExternalGnssProviderDetails>({{Bluetooth, "OptionsGnssMode/bluetooth"},
                                                     {MockIntegration, "OptionsGnssMode/mock_integration"},
                                                     {GnssDirect, "OptionsGnssMode/gnss_direct"}});
}
Choices OptionsHelper::GetDirectionCalibrations() {
  using enum DirectionCalibration;
  // The key for Plom ends in map, so search for the key and not for the value's name when changing
  // this text.
  return CreateChoices<DirectionCalibration>({{Walk, "Choices/walk"}, {Plom, "Choices/map"}});
}
Choices OptionsHelper::GetProjectionLineTypeNames() {
  using enum ProjectionType;
  return CreateChoices<ProjectionType>({{Dashed, "Choices/dashed"}, {Solid, "Choices/solid"}});
}
Choices OptionsHelper::GetSurfaceShadingTypeNames() {
  using enum SurfaceShadingType;
  // Plain shares the key Choices/none with the None values of two other lists, so a change to that
  // text shows in all three.
  return CreateChoices<SurfaceShadingType>({{Plain, "Choices/none"},
                                            {Wireframe, "Choices/wireframe"},
                                            {Grid, "Choices/grid"},
                                            {EdgeOutlines, "Choices/edge_outlines"}});
}
Choices OptionsHelper::GetDepthIndicatorsTypeNames() {
  using enum DepthIndicatorsType;
  return CreateChoices<DepthIndicatorsType>(
      {{SurfaceOffset, "Choices/surface_offset"}, {DepthAttribute, "Choices/depth_attribute"}, {None, "Choices/none"}});
}
Choices OptionsHelper::GetCallouts() {
  using enum CalloutState;
  // None comes first here but last in GetDepthIndicatorsTypeNames. The position affects only the
  // order of the choices, not the stored number.
  return CreateChoices<CalloutState>({{None, "Choices/none"},
                                      {ActionBarOverlay, "Choices/action_bar_overlay"},
                                      {BubbleTop, "Choices/top"},
                                      {BubbleCenter, "Choices/center"},
                                      {BubbleBottom, "Choices/bottom"},
                                      {Text, "Choices/above_action_bar"}});
}

}  // namespace plom
