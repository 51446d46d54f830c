/*
 * Creates the displays over the scene once and from then on shows, hides and updates them.
 * OnCreated() opens the screens and sliders, and OnFirstFrame() connects them: requests from the
 * panels become events of the state machine, and changed options go to the displays concerned.
 * ApplyOptions() passes on a whole loaded set. Each slider is paired with a stored value that the
 * scene is drawn with, so the slider can be hidden while its effect stays, or suspended together
 * with its effect.
 */
#include "Panels.h"

#include "CompaniesManager.h"
#include "DisplayOrientation.h"
#include "ICursorState.h"
#include "LocationCorrections.h"
#include "MobileMainSceneManager.h"
#include "SceneSliderTemplates.h"
#include "Screens.h"
#include "SliderControllers.h"

namespace plom {
namespace {

constexpr float NO_TRANSPARENCY = 1, NO_CROSS_SECTION = 0;  // neutral values of the two sliders

}  // namespace

void Panels::OnCreated() {
  _sceneHud = &OpenScreen<SceneHUDController>(&BuildSceneHUD, "SceneHUD");
  _infoBubble = &OpenScreen<InfoBubbleController>(&BuildInfoBubble, "InfoBubble");
  _placemarkHud = &OpenScreen<PlacemarkInformationHUDController>(&BuildPlacemarkInformationHUD, "PlacemarkInformation");
  AddSlider(_transparencySlider, &BuildTransparencySlider, "TransparencySlider",
            SingletonOf<PlacemarksTransparencyController>().StorageData, NO_TRANSPARENCY);
  AddSlider(_crossSectionSlider, &BuildCrossSectionSlider, "CrossSectionSlider",
            SingletonOf<CrossSectionController>().StorageData, NO_CROSS_SECTION);
  // Everything starts hidden, because the state machine begins with the sign-in, when there is no
  // scene to show. Its actions show the panels later.
  _sceneHud->Hide();
  _infoBubble->Hide();
  _placemarkHud->Hide();
  HideSceneSlider();
}

void Panels::AddSlider(SceneSlider& slider, void (*build)(SceneObject&), const char* name,
                       const std::shared_ptr<StoredFloatData>& appliedValue, float neutralValue) {
  slider = {&OpenScreen<SliderController>(build, name), appliedValue, neutralValue};
  // The stored value and the slider both get the neutral value before the listener is added. So
  // they agree from the start, and this first setting does not pass through the listener.
  appliedValue->SetData(neutralValue);
  slider.Controller->InitData(neutralValue);
  // The listener keeps its own shared pointer, so the stored value lives at least as long as the
  // listener.
  slider.Controller->ValueChanged.AddListener(this, [appliedValue](float value) { appliedValue->SetData(value); });
}

void Panels::OnFirstFrame() {
  // ApplyOptions() hands this cursor to two of the panels, so it must not run before this line.
  _cursor = &SingletonOf<ICursorState>();
  const auto& locationCorrections = SingletonOf<LocationCorrections>();
  // Metric is only a starting value. InitialezeSceneHudAccuracyBubble() sets the user's system
  // when the options are loaded.
  _sceneHud->Initialize(locationCorrections.CorrectionEvents(), MeasurementSystem::Metric,
                        locationCorrections.BubbleState());
  ListenToPanels();
  ListenToOptions();
}

void Panels::ListenToPanels() {
  TriggerEventWhen(_sceneHud->OnMainMenuRequested, MainSceneEvent::ShowMainMenuRequested);
  TriggerEventWhen(_sceneHud->OnMapRequested, MainSceneEvent::OpenMapRequested);
  TriggerEventWhen(_infoBubble->OnSceneLayersMenuRequested, MainSceneEvent::SceneLayersMenuRequested);
  TriggerEventWhen(_infoBubble->OnClosePitViewRequested, MainSceneEvent::DestroyPitViewRequested);
  TriggerEventWhen(_infoBubble->OnPitViewConfigurationRequested, MainSceneEvent::PitViewConfigurationRequested);
  TriggerEventWhen(_infoBubble->SceneBubbleAdapter->Bubble->AdjustCalibration->OnAdjustCalibrationRequested,
                   MainSceneEvent::AdjustCalibrationRequested);
  DisplayOrientation::Instance().OrientationChanged.AddListener(
      this, [this](ScreenOrientation) { CollapseAccuracyBubbleToSimpeView(); });
  // Puts both sliders back, so that a transparency or cross section chosen earlier does not carry
  // over to the updated company.
  SingletonOf<CompaniesManager>().OnActiveCompanyUpdated.AddListener(this, &Panels::ResetSceneSliders);
}

void Panels::ListenToOptions() {
  ApplicationOptionsManager& options = *Main().Options();
  options.OnMeasurementSystemChanged.AddListener(this, [this](MeasurementSystem system) {
    ApplyOptionsToPlacemarkHud();
    _infoBubble->SetMeasurementSystem(system);
    _sceneHud->SetMeasurementAccuracyBubble(system);
  });
  options.OnAccuracyGnssInfoEnabledChanged.AddListener(
      this, [this](bool isEnabled) { _sceneHud->SetAccuracyVisible(isEnabled); });
  options.OnDepthIndicatorsTypeChanged.AddListener(this, [this](DepthIndicatorsType) { ApplyOptionsToPlacemarkHud(); });
  options.OnPlacemarkBubbleStateChanged.AddListener(this, [this](CalloutState state) {
    _infoBubble->SetPlacemarkBubbleState(state);
    _placemarkHud->UpdateCursoreState(state);
  });
  options.OnIsTransparencySliderEnabledChanged.AddListener(
      this, [this](bool isEnabled) { ChangeSliderState(_transparencySlider, isEnabled); });
  options.OnCrossSectionActivityChanged.AddListener(
      this, [this](bool isEnabled) { ChangeSliderState(_crossSectionSlider, isEnabled); });
}

// Init() takes all settings of this display together, so a change of one option passes on the
// whole set. The values come from the options manager and not from the listener's argument. The
// manager must therefore already hold the new value when it reports a change.
void Panels::ApplyOptionsToPlacemarkHud() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  _placemarkHud->Init(_cursor, options.MeasurementSystem, options.DepthIndicatorsType, options.CalloutState);
}

// Adds no listeners itself, so repeated loading does not make them pile up here. A slider that the
// loaded options switch off also loses its value.
void Panels::ApplyOptions() {
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  UpdatePlacemarkHudLanguage();
  ApplyOptionsToPlacemarkHud();
  InitialezeSceneHudAccuracyBubble();
  _infoBubble->Init(_cursor, options.CalloutState);
  _infoBubble->SetMeasurementSystem(options.MeasurementSystem);
  ChangeSliderState(_transparencySlider, options.IsTransparencySliderEnabled);
  ChangeSliderState(_crossSectionSlider, options.IsCrossSectionEnabled);
}

void Panels::ShowUploadCount(const std::shared_ptr<IRealityCapturesUploadHistory>& history) {
  _infoBubble->SceneBubbleAdapter->Bubble->Initialize(history);
}

void Panels::ShowSceneScreenInfoPanel() {
  _log->LogInfo("FSM ACTION Show scene screen info panel.");
  _sceneHud->Show();
}

void Panels::HideSceneScreenInfoPanel() {
  _log->LogInfo("FSM ACTION Hide scene screen info panel.");
  _sceneHud->Hide();
}

// Applies the user's options to the accuracy display. If they are not loaded yet, does nothing, because ApplyOptions()
// will call this function again.
void Panels::InitialezeSceneHudAccuracyBubble() {
  if (!Main().Options()->IsOptionsLoaded()) return;
  const ApplicationOptionsViewModel options = Main().CurrentOptions();
  _sceneHud->SetAccuracyVisible(options.IsAccuracyGnssInfoEnabled);
  _sceneHud->SetMeasurementAccuracyBubble(options.MeasurementSystem);
}

// In landscape, shows the simple accuracy bubble if the cross-section slider leaves no space for the detailed one.
void Panels::CollapseAccuracyBubbleToSimpeView() {
  // Works in one direction only: turning back to portrait leaves the chosen bubble as it is.
  const bool isLandscape = !DisplayOrientation::Instance().IsPortrait();
  if (isLandscape && _sceneHud->AccuracyIndicator->IsEnabled() &&
      _crossSectionSlider.Controller->Slider->Object().IsActiveSelf())
    _sceneHud->AccuracyIndicator->ChangeActiveBubble(GnssBubbles::Simple);
}

void Panels::ShowPlacemarkInformationHUD() {
  _log->LogInfo("FSM ACTION Show placemark information HUD.");
  _placemarkHud->Show();
}

void Panels::HidePlacemarkInformationHUD() {
  _log->LogInfo("FSM ACTION Hide placemark information HUD.");
  _placemarkHud->Hide();
}

void Panels::ShowSceneSlider() {
  _log->LogInfo("FSM ACTION Show adjust transparency screen panel.");
  // The loop runs over copies of the two structs, but these still refer to the same controllers
  // and stored values.
  for (const SceneSlider& slider : {_transparencySlider, _crossSectionSlider}) {
    slider.Controller->Object().SetActive(true);
    // Takes the value from the slider, because SuspendSceneSlider() may have made the stored one
    // neutral. For example, with the transparency slider at 0.4, suspending stores 1 and leaves
    // the slider at 0.4. This line then stores 0.4 again.
    slider.AppliedValue->SetData(slider.Controller->Slider->Value());
  }
}

// Leaves the stored values alone, so the scene keeps its transparency and cross section while the
// sliders are out of sight.
void Panels::HideSceneSlider() {
  _log->LogInfo("FSM ACTION Hide slider on the scene.");
  for (const SceneSlider& slider : {_transparencySlider, _crossSectionSlider})
    slider.Controller->Object().SetActive(false);
}

// Writes the neutral values only to the stored data, not to the sliders. The user's settings thus
// survive until ShowSceneSlider() applies them again.
void Panels::SuspendSceneSlider() {
  HideSceneSlider();
  for (const SceneSlider& slider : {_transparencySlider, _crossSectionSlider})
    slider.AppliedValue->SetData(slider.NeutralValue);
}

void Panels::ShowScenePanels() {
  ShowSceneScreenInfoPanel();
  ShowInfoBubble();
  ShowPlacemarkInformationHUD();
  ShowSceneSlider();
}

// Hides the sliders without suspending them, so their effect on the scene remains. Call
// SuspendSceneSlider() if the effect must go too.
void Panels::HideScenePanels() {
  HideSceneScreenInfoPanel();
  HideInfoBubble();
  HidePlacemarkInformationHUD();
  HideSceneSlider();
}

void Panels::ResetSceneSliders() {
  for (const SceneSlider& slider : {_transparencySlider, _crossSectionSlider}) slider.Controller->ResetValue();
}

// Switches the slider on or off. If it is off, its value is reset, so that it has no effect.
void Panels::ChangeSliderState(const SceneSlider& slider, bool isActive) {
  // Switching on does not touch the value; only switching off resets it.
  slider.Controller->ChangeSliderState(isActive);
  if (!isActive) slider.Controller->ResetValue();
}

}  // namespace plom
