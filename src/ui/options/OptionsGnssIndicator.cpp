/*
 * Polls the positioning status once a second and shows the matching one of three icons in an
 * options row. AddGnssIndicator creates the icons hidden, and the timer started on the first frame
 * picks the visible one.
 */
#include "OptionsGnssIndicator.h"

#include "Scene.h"
#include "Screens.h"

namespace plom {

void OptionsGnssIndicator::OnFirstFrame() {
  _gnssManager = FindComponent<IGnssManager>();
  // Without a manager the timer never starts, so the icons stay hidden and UpdateAccuracyData does
  // not run with an empty reference.
  if (_gnssManager) StartTimer("UpdateAccuracyData", 0, UPDATE_RATE_SECONDS, [this] { UpdateAccuracyData(); });
}

void OptionsGnssIndicator::UpdateAccuracyData() {
  switch (_gnssManager->GetStatus()) {
    case GnssStatus::Disconnected: return EnableAccuracyIndicator(AccuracyIndicator::Error);
    case GnssStatus::ConnectedInternal: return EnableAccuracyIndicator(AccuracyIndicator::PlomIndicator);
    case GnssStatus::ConnectedExternal: return EnableAccuracyIndicator(AccuracyIndicator::Normal);
  }
}

void OptionsGnssIndicator::EnableAccuracyIndicator(AccuracyIndicator indicator) {
  NormalIndicator->SetActive(indicator == AccuracyIndicator::Normal);
  ErrorIndicator->SetActive(indicator == AccuracyIndicator::Error);
  PlomIndicator->SetActive(indicator == AccuracyIndicator::PlomIndicator);
}

OptionsGnssIndicator& AddGnssIndicator(SceneObject& row) {
  const auto addIcon = [&](const char* name, std::string_view icon, Colour colour) {
    auto& iconImage = AddIcon(row, name, icon, colour);
    // All three icons share this place at the right edge, so EnableAccuracyIndicator must leave
    // only one of them active.
    RectOf(iconImage.Object()).PlaceAtAnchor({1, 0.5f}, Vector2(ICON_SIZE), {-ICON_SIZE, 0});
    iconImage.Object().SetActive(false);
    return Ref<SceneObject>(&iconImage.Object());
  };
  auto& indicator = row.Add<OptionsGnssIndicator>();
  indicator.NormalIndicator = addIcon("Receiver", ICON_CHECK_MARK, GOOD_COLOUR);
  indicator.ErrorIndicator = addIcon("NoPositions", ICON_WARNING, DANGER_COLOUR);
  indicator.PlomIndicator = addIcon("Phone", "8 2 16 2 16 22 8 22 8 2, 11 4.5 13 4.5", ACCENT_COLOUR);
  return indicator;
}

}  // namespace plom
