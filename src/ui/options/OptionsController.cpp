#include "OptionsController.h"

#include "CanvasSafeArea.h"
#include "ExecutionContext.h"
#include "Graphics.h"
#include "Localisation.h"
#include "OptionsGnssIndicator.h"
#include "OptionsHelper.h"

namespace plom {

void OptionsController::Show(const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager) {
  _applicationOptionsManager = applicationOptionsManager;
  _options = applicationOptionsManager->GetOptions();
  AddRows();
  for (std::size_t i = 0; i < Tabs.size(); ++i)
    Tabs[i]->Clicked.AddListener(this, [this, i] { EnableContainer(static_cast<OptionRegion>(i)); });
  EnableContainer(OptionRegion::Scene);
}

void OptionsController::AddRows() {
  AddSceneRows();
  AddSystemRows();
  AddGnssRows();
}

// Shows the screen in the selected language at once, so that the user sees the effect. Like the other options, the
// language is saved when the screen closes.
void OptionsController::ShowSelectedLanguage() {
  SetLanguage(std::string(LanguageCode(_options.Language)));
  Title->SetText(Localise("OptionsMenu/Title"));
  for (const Ref<Button>& tab : Tabs)
    tab->Object().GetInChildren<TextGraphic>(true)->SetText(Localise("OptionsMenu/" + tab->Object().Name()));
  for (const Ref<SceneObject>& list : Containers) {
    DestroyChildren(*list, false);
    list->Parent()->SetActive(true);  // new rows are completed only while their list is active
  }
  AddRows();
  EnableContainer(OptionRegion::System);
}

void OptionsController::EnableContainer(OptionRegion region) {
  for (std::size_t i = 0; i < Tabs.size(); ++i) {
    const bool isSelected = i == static_cast<std::size_t>(region);
    Containers[i]->Parent()->SetActive(isSelected);
    SceneObject& tab = Tabs[i]->Object();
    tab.Get<ImageGraphic>()->SetTint(isSelected ? ACCENT_COLOUR : FIELD_COLOUR);
    TextFormat format = FormatOf(TextRole::Heading, Background::Sheet, TextAlignment::Centre);
    format.Tint = isSelected ? WHITE : TEXT_COLOUR;
    tab.GetInChildren<TextGraphic>(true)->SetFormat(format);
  }
}

// In landscape, there is little room above the rows. So the tabs are beside the title.
void OptionsController::OnEveryFrame() {
  constexpr float TITLE_WIDTH = 180;
  const bool isLandscape = ScreenSize().x > ScreenSize().y;
  if (std::exchange(_isLandscape, isLandscape) == isLandscape) return;
  const float top = isLandscape ? 0 : TOUCH_SIZE;
  RectOf(*Tabs.front()->Object().Parent())
      .SetOffsetMin({isLandscape ? TITLE_WIDTH : SCREEN_MARGIN, -top - TOUCH_SIZE})
      .SetOffsetMax({isLandscape ? -TOUCH_SIZE - SCREEN_SPACING : -SCREEN_MARGIN, -top});
  for (const auto& list : Containers) RectOf(*list->Parent()).Stretch(0, 0, 0, top + TOUCH_SIZE + SCREEN_SPACING);
}

void OptionsController::SaveOptions() const {
  if (_applicationOptionsManager->IsOptionsLoaded())
    _applicationOptionsManager->UpdateOptionsOnLeaving(_options);
  else
    _log->LogWarning("The options are not saved: none are loaded until a company is selected.");
}

void OptionsController::CloseMenu() {
  SaveOptions();
  OnCloseButtonEvent.Invoke();
}

// Saves the options, because the system may end a paused application, for example while the phone is locked.
void OptionsController::OnPause(bool isPaused) {
  if (isPaused) SaveOptions();
}

template <class T>
OptionWithDialog& OptionsController::AddChoice(OptionRegion region, const char* name, DialogType dialog,
                                               T ApplicationOptions::*option, Choices choices) {
  auto& row = AddChoiceRow(ListOf(region), name, Localise(std::string("OptionsMenu/") + name), *Dialog);
  row.Init(std::move(choices), static_cast<int>(_options.*option), dialog);
  row.OnValueChangeEvent.AddListener(this, [this, option](int value) { _options.*option = static_cast<T>(value); });
  return row;
}

Toggle& OptionsController::AddToggle(OptionRegion region, const char* name, bool ApplicationOptions::*option) {
  auto& toggle = AddToggleRow(ListOf(region), name, Localise(std::string("OptionsMenu/") + name));
  toggle.SetOnSilently(_options.*option);
  toggle.ValueChanged.AddListener(this, [this, option](bool isOn) { _options.*option = isOn; });
  return toggle;
}

void OptionsController::AddSceneRows() {
  using Options = ApplicationOptions;
  constexpr auto SCENE = OptionRegion::Scene;
  AddChoice(SCENE, "Callout", DialogType::AccuracyBubbleAnchorSelection, &Options::CalloutState,
            OptionsHelper::GetCallouts());
  AddChoice(SCENE, "DepthIndicators", DialogType::DepthIndicatorTypeSelection, &Options::DepthIndicatorsType,
            OptionsHelper::GetDepthIndicatorsTypeNames());
  AddChoice(SCENE, "SurfaceShading", DialogType::SurfaceShadingTypeSelection, &Options::SurfaceShadingType,
            OptionsHelper::GetSurfaceShadingTypeNames());
  AddChoice(SCENE, "ProjectionType", DialogType::ProjectionLineTypeSelection, &Options::ProjectionLineType,
            OptionsHelper::GetProjectionLineTypeNames());
  AddToggle(SCENE, "ProjectionAutosize", &Options::IsProjectionAutosizeEnabled);
  AddToggle(SCENE, "ProximityIndicator", &Options::IsProximityIndicatorEnabled);
  AddToggle(SCENE, "Outlines", &Options::ShowOutlines);
  AddToggle(SCENE, "Compass", &Options::IsCompassEnabled);
}

void OptionsController::AddSystemRows() {
  using Options = ApplicationOptions;
  constexpr auto SYSTEM = OptionRegion::System;
  AddChoice(SYSTEM, "Language", DialogType::LanguageSelection, &Options::Language,
            OptionsHelper::GetLanguagesLocalized())
      .OnValueChangeEvent.AddListener(this, [this](int) { ShowSelectedLanguage(); });
  AddChoice(SYSTEM, "MeasurementSystem", DialogType::MeasurementSystemSelection, &Options::MeasurementSystem,
            OptionsHelper::GetMeasurementSystemNames())
      .OnValueChangeEvent.AddListener(
          this, [this](int) { _antennaEditor->SetMeasurementSystem(_options.MeasurementSystem); });
  AddChoice(SYSTEM, "LaunchScreen", DialogType::LaunchScreenSelection, &Options::StartState,
            OptionsHelper::GetLaunchStates());
  CompanyPtr company;
  ExecutionContext::Instance().TryGetProperty("ActiveCompany", company);
  if (!company) company = std::make_shared<CompanyViewModel>();
  AddProvider("MapProvider", DialogType::MapProviderSelection, {{"ESRI", 0}, {"BING", 1}, {"STREET", 2}, {"HYBRID", 3}},
              company->CustomMapTilesProviders, &Options::MapProvider, &ApplicationOptionsViewModel::CustomMapProvider);
  AddProvider("SurfaceProvider", DialogType::CustomSurfaceSelection, {{"BING ELEVATION", 0}},
              company->CustomElevationTilesProviders, &Options::ElevationProvider,
              &ApplicationOptionsViewModel::CustomElevationProvider);
}

template <class T>
void OptionsController::AddProvider(const char* name, DialogType dialog, Choices builtIn,
                                    const JsonMap<std::string>& custom, T ApplicationOptions::*provider,
                                    std::optional<Guid> ApplicationOptionsViewModel::*customProvider) {
  const ProviderChoices providers(std::move(builtIn), custom);
  auto& row = AddChoiceRow(ListOf(OptionRegion::System), name, Localise(std::string("OptionsMenu/") + name), *Dialog);
  row.Init(providers.Names(), providers.IndexOf(static_cast<int>(_options.*provider), _options.*customProvider),
           dialog);
  row.OnValueChangeEvent.AddListener(this, [=, this](int value) {
    _options.*customProvider = providers.CustomProviderAt(value);
    if (!(_options.*customProvider)) _options.*provider = static_cast<T>(value);
  });
}

void OptionsController::AddGnssRows() {
  using Options = ApplicationOptions;
  constexpr auto GNSS = OptionRegion::Gnss;
  auto& positionMode = AddChoice(GNSS, "PositionMode", DialogType::PositioningModeSelection, &Options::GnssMode,
                                 OptionsHelper::GetGnssModes());
  positionMode.OnValueChangeEvent.AddListener(this, [this](int) { OnPositionModeSwitched(); });
  AddGnssIndicator(positionMode.Object());
  _integrationType = &AddChoice(GNSS, "IntegrationType", DialogType::IntegrationTypeSelection,
                                &Options::ExternalGnssProviderDetails, OptionsHelper::GetExternalGnssProviderDetails())
                          .Object();
  _directionCalibration = &AddChoice(GNSS, "DirectionCalibration", DialogType::DirectionTypeSelection,
                                     &Options::DirectionCalibration, OptionsHelper::GetDirectionCalibrations())
                               .Object();
  AddToggle(GNSS, "GnssAccuracy", &Options::IsAccuracyGnssInfoEnabled);
  AddToggle(GNSS, "GnssLocation", &Options::IsGnssLocationEnabled);
  _gnssElevationToggle = &AddToggle(GNSS, "GnssElevation", &Options::IsGnssElevationEnabled);
  if (!IsExternalOnly()) _gnssElevationToggle->SetOn(false);  // also switches the option off: only ExternalOnly has it

  _pole = &AddPoleEditor(ListOf(GNSS));
  _pole->Init(_options.ElevationPole.value_or(ElevationPole()), IsExternalOnly());
  _pole->OnElevationPoleChanged.AddListener(this, [this](const ElevationPole& pole) {
    _options.ElevationPole = pole;
    UpdateFixedHeightMode();
  });
  _antennaEditor = &AddAntennaEditor(ListOf(GNSS));
  _antennaEditor->Init(_options.AntennaPositionOffset.value_or(AntennaPositionOffset()), _options.MeasurementSystem,
                       IsExternalOnly());
  _antennaEditor->OnAntennaPositionOffsetEvent.AddListener(this, [this](const AntennaPositionOffset& offset) {
    const bool hadPole = _options.HeightOnPole().has_value();
    _options.AntennaPositionOffset = offset;
    if (_options.HeightOnPole().has_value() != hadPole) UpdateFixedHeightMode();
  });
  UpdateGnssRows();
}

void OptionsController::OnPositionModeSwitched() {
  if (_options.GnssMode == _gnssModeOfRows) return;  // the user has selected the same mode again
  UpdateFixedHeightMode();
  _gnssElevationToggle->SetOn(IsExternalOnly());
  UpdateGnssRows();
}

void OptionsController::UpdateGnssRows() {
  _gnssModeOfRows = _options.GnssMode;
  SetRowActive(*_integrationType, _options.GnssMode != GnssMode::Internal);
  SetRowActive(*_directionCalibration, IsExternalOnly());
  SetRowActive(_gnssElevationToggle->Object(), IsExternalOnly());
  _pole->UpdateItemsActivity(IsExternalOnly());
  _antennaEditor->UpdateItemsActivity(IsExternalOnly());
}

void OptionsController::UpdateFixedHeightMode() {
  _options.IsFixedHeightEnabled = _options.HeightOnPole().has_value();
  _options.IsAutoVerticalDriftAdjustmentEnabled = !_options.IsFixedHeightEnabled;
}

void BuildOptionsMenu(SceneObject& root) {
  constexpr std::array<const char*, 3> REGIONS{"SceneRegion", "SystemRegion", "GnssRegion"};
  SceneObject& screen = AddScreen(root, ScreenLayer::Menu, SHEET_COLOUR);
  root.Get<CanvasSafeArea>()->AvoidsKeyboard = true;
  SceneObject& tabs = AddRectangle(screen, "Tabs");
  RectOf(tabs).SetAnchors({0, 1}, {1, 1});
  auto& row = tabs.Add<ListLayout>();
  row.IsVertical = false;
  row.ExpandsWidth = true;
  row.Spacing = SCREEN_SPACING;
  auto& options = root.Add<OptionsController>();
  options.Title = &AddTitle(screen, Localise("OptionsMenu/Title"));
  for (std::size_t i = 0; i < REGIONS.size(); ++i) {
    options.Tabs[i] = &AddAction(tabs, REGIONS[i], Localise(std::string("OptionsMenu/") + REGIONS[i]));
    SceneObject& list = AddScrollingList(screen, std::string(REGIONS[i]) + "List");
    list.Parent()->Add<FocusedFieldScroller>();
    list.Get<ListLayout>()->Spacing = 0;
    options.Containers[i] = &list;
  }
  AddCloseButton(screen).Clicked.AddListener(&options, &OptionsController::CloseMenu);
  options.Dialog = &AddChoiceDialog(root);
}

}  // namespace plom
