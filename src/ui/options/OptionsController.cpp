/*
 * Builds the options screen with its three tabs and keeps the rows in step with a working copy of
 * the options. BuildOptionsMenu creates the frame with empty lists, then Show copies the options
 * and fills the lists. Each row writes the user's choice into the copy through a listener, and
 * some rows have a second listener that updates other rows or options. SaveOptions hands the copy
 * to the options manager. A change of language destroys the rows and builds them again from the
 * copy, so unsaved choices survive it.
 */
#include "OptionsController.h"

#include "CanvasSafeArea.h"
#include "ExecutionContext.h"
#include "Graphics.h"
#include "Localisation.h"
#include "OptionsGnssIndicator.h"
#include "OptionsHelper.h"

namespace plom {

// The tabs get their listeners here and not in AddRows, because they outlive the rows. AddRows
// runs again after a change of language and would add a second set.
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

// Shows all texts of the screen in the selected language. Like the other options, the language is not saved yet.
void OptionsController::ShowTextsInSelectedLanguage() {
  SetLanguage(std::string(LanguageCode(_options.Language)));
  Title->SetText(Localise("OptionsMenu/Title"));
  // The name of the tab's object is the end of its text key, so SystemRegion shows
  // OptionsMenu/SystemRegion.
  for (const Ref<Button>& tab : Tabs)
    tab->Object().GetInChildren<TextGraphic>(true)->SetText(Localise("OptionsMenu/" + tab->Object().Name()));
  for (const Ref<SceneObject>& rowList : RowLists) {
    DestroyChildren(*rowList, false);
    // Activates the list, because the components of new rows are initialised only in an active list.
    rowList->Parent()->SetActive(true);
  }
  AddRows();
  // The loop above has activated all three lists. This hides the other two again.
  EnableContainer(OptionRegion::System);
}

// The region's number is the index into both Tabs and RowLists, so these must keep the order of
// OptionRegion.
void OptionsController::EnableContainer(OptionRegion region) {
  for (std::size_t i = 0; i < Tabs.size(); ++i) {
    const bool isSelected = i == static_cast<std::size_t>(region);
    RowLists[i]->Parent()->SetActive(isSelected);
    SceneObject& tab = Tabs[i]->Object();
    tab.Get<ImageGraphic>()->SetTint(isSelected ? ACCENT_COLOUR : FIELD_COLOUR);
    TextFormat format = FormatOf(TextRole::Heading, Background::Sheet, TextAlignment::Centre);
    format.Tint = isSelected ? WHITE : TEXT_COLOUR;
    tab.GetInChildren<TextGraphic>(true)->SetFormat(format);
  }
}

// Places the tabs below the title or, in landscape, beside it, as there is little room above the rows.
void OptionsController::OnEveryFrame() {
  constexpr float TITLE_WIDTH = 180;
  const bool isLandscape = ScreenSize().x > ScreenSize().y;
  // An empty optional equals neither true nor false, so the first frame always sets the layout.
  // Later frames return here until the orientation changes.
  if (std::exchange(_isLayoutLandscape, isLandscape) == isLandscape) return;
  const float tabsTop = isLandscape ? 0 : TOUCH_TARGET_SIZE;
  // Offsets are measured from the top edge, and negative ones go down. In portrait the tabs lie
  // between one and two TOUCH_TARGET_SIZE below the edge. In landscape they start at the edge, and
  // the rows move up by one TOUCH_TARGET_SIZE.
  RectOf(*Tabs.front()->Object().Parent())
      .SetOffsetMin({isLandscape ? TITLE_WIDTH : SCREEN_MARGIN, -tabsTop - TOUCH_TARGET_SIZE})
      .SetOffsetMax({isLandscape ? -TOUCH_TARGET_SIZE - SCREEN_SPACING : -SCREEN_MARGIN, -tabsTop});
  for (const auto& rowList : RowLists)
    RectOf(*rowList->Parent()).FillParent(0, 0, 0, tabsTop + TOUCH_TARGET_SIZE + SCREEN_SPACING);
}

void OptionsController::SaveOptions() const {
  if (_applicationOptionsManager->IsOptionsLoaded())
    _applicationOptionsManager->TryUpdateOptions(_options);
  else
    _log->LogWarning("The options are not saved: none are loaded until a company is selected.");
}

void OptionsController::CloseMenu() {
  // Saves before raising the event, because its listener destroys the screen together with the
  // copy.
  SaveOptions();
  OnCloseButtonEvent.Invoke();
}

// Saves the options, because the system may end a paused application, for example while the phone is locked.
void OptionsController::OnPause(bool isPaused) {
  if (isPaused) SaveOptions();
}

// Adds a row for one enum option. The row works with integers: the option's value is cast to int
// to select a choice, and the chosen number is cast back to T, so the numbers in the choices must
// be values of T. The name also ends the text key: Callout gives OptionsMenu/Callout. A listener
// that a caller adds to the returned row relies on this one having stored the value first.
template <class T>
OptionWithDialog& OptionsController::AddChoiceOptionRow(OptionRegion region, const char* name, DialogType dialogType,
                                                        T ApplicationOptions::*option, Choices choices) {
  auto& row = AddChoiceRow(RowListOf(region), name, Localise(std::string("OptionsMenu/") + name), *Dialog);
  row.Init(std::move(choices), static_cast<int>(_options.*option), dialogType);
  row.OnValueChangeEvent.AddListener(this, [this, option](int value) { _options.*option = static_cast<T>(value); });
  return row;
}

Toggle& OptionsController::AddToggleOptionRow(OptionRegion region, const char* name, bool ApplicationOptions::*option) {
  auto& toggle = AddToggleRow(RowListOf(region), name, Localise(std::string("OptionsMenu/") + name));
  toggle.SetOnSilently(_options.*option);
  toggle.ValueChanged.AddListener(this, [this, option](bool isOn) { _options.*option = isOn; });
  return toggle;
}

void OptionsController::AddSceneRows() {
  using Options = ApplicationOptions;
  constexpr auto SCENE_REGION = OptionRegion::Scene;
  AddChoiceOptionRow(SCENE_REGION, "Callout", DialogType::AccuracyBubbleAnchorSelection, &Options::CalloutState,
                     OptionsHelper::GetCallouts());
  AddChoiceOptionRow(SCENE_REGION, "DepthIndicators", DialogType::DepthIndicatorTypeSelection,
                     &Options::DepthIndicatorsType, OptionsHelper::GetDepthIndicatorsTypeNames());
  AddChoiceOptionRow(SCENE_REGION, "SurfaceShading", DialogType::SurfaceShadingTypeSelection,
                     &Options::SurfaceShadingType, OptionsHelper::GetSurfaceShadingTypeNames());
  AddChoiceOptionRow(SCENE_REGION, "ProjectionType", DialogType::ProjectionLineTypeSelection,
                     &Options::ProjectionLineType, OptionsHelper::GetProjectionLineTypeNames());
  AddToggleOptionRow(SCENE_REGION, "ProjectionAutosize", &Options::IsProjectionAutosizeEnabled);
  AddToggleOptionRow(SCENE_REGION, "ProximityIndicator", &Options::IsProximityIndicatorEnabled);
  AddToggleOptionRow(SCENE_REGION, "Outlines", &Options::ShowOutlines);
  AddToggleOptionRow(SCENE_REGION, "Compass", &Options::IsCompassEnabled);
}

void OptionsController::AddSystemRows() {
  using Options = ApplicationOptions;
  constexpr auto SYSTEM_REGION = OptionRegion::System;
  AddChoiceOptionRow(SYSTEM_REGION, "Language", DialogType::LanguageSelection, &Options::Language,
                     OptionsHelper::GetLanguagesLocalized())
      .OnValueChangeEvent.AddListener(this, [this](int) { ShowTextsInSelectedLanguage(); });
  // The listener looks up the editor when it runs, because AddGnssRows creates the editor after
  // this row and replaces it after a change of language.
  AddChoiceOptionRow(SYSTEM_REGION, "MeasurementSystem", DialogType::MeasurementSystemSelection,
                     &Options::MeasurementSystem, OptionsHelper::GetMeasurementSystemNames())
      .OnValueChangeEvent.AddListener(
          this, [this](int) { _antennaEditor->SetMeasurementSystem(_options.MeasurementSystem); });
  AddChoiceOptionRow(SYSTEM_REGION, "LaunchScreen", DialogType::LaunchScreenSelection, &Options::StartState,
                     OptionsHelper::GetLaunchStates());
  CompanyPtr company;
  ExecutionContext::Instance().TryGetProperty("ActiveCompany", company);
  // With no active company, a default one takes its place, so the rows below can read its
  // providers without a null check.
  if (!company) company = std::make_shared<CompanyViewModel>();
  // The numbers are cast to the option's enum and must match its values: STREET stores 2.
  AddProviderRow("MapProvider", DialogType::MapProviderSelection,
                 {{"ESRI", 0}, {"BING", 1}, {"STREET", 2}, {"HYBRID", 3}}, company->CustomMapTilesProviders,
                 &Options::MapProvider, &ApplicationOptionsViewModel::CustomMapProvider);
  AddProviderRow("SurfaceProvider", DialogType::CustomSurfaceSelection, {{"BING ELEVATION", 0}},
                 company->CustomElevationTilesProviders, &Options::ElevationProvider,
                 &ApplicationOptionsViewModel::CustomElevationProvider);
}

// Adds a row whose choice is kept in two options, one for a custom provider and one for a built-in
// one. Choosing BING as the map provider empties the custom option and stores 1. Choosing a custom
// provider leaves the built-in option unchanged.
template <class T>
void OptionsController::AddProviderRow(const char* name, DialogType dialogType, Choices builtInProviders,
                                       const JsonMap<std::string>& customProviderNames,
                                       T ApplicationOptions::*builtInProviderOption,
                                       std::optional<Guid> ApplicationOptionsViewModel::*customProviderOption) {
  const ProviderChoices providerChoices(std::move(builtInProviders), customProviderNames);
  auto& row =
      AddChoiceRow(RowListOf(OptionRegion::System), name, Localise(std::string("OptionsMenu/") + name), *Dialog);
  row.Init(providerChoices.AllChoices(),
           providerChoices.IndexOf(static_cast<int>(_options.*builtInProviderOption), _options.*customProviderOption),
           dialogType);
  // The listener holds its own copy of providerChoices, because the local object is gone when the
  // user chooses.
  row.OnValueChangeEvent.AddListener(this, [=, this](int value) {
    _options.*customProviderOption = providerChoices.CustomProviderAt(value);
    if (!(_options.*customProviderOption)) _options.*builtInProviderOption = static_cast<T>(value);
  });
}

void OptionsController::AddGnssRows() {
  using Options = ApplicationOptions;
  constexpr auto GNSS_REGION = OptionRegion::Gnss;
  auto& positionModeRow = AddChoiceOptionRow(GNSS_REGION, "PositionMode", DialogType::PositioningModeSelection,
                                             &Options::GnssMode, OptionsHelper::GetGnssModes());
  positionModeRow.OnValueChangeEvent.AddListener(this, [this](int) { OnPositionModeSwitched(); });
  AddGnssIndicator(positionModeRow.Object());
  _integrationTypeRow =
      &AddChoiceOptionRow(GNSS_REGION, "IntegrationType", DialogType::IntegrationTypeSelection,
                          &Options::ExternalGnssProviderDetails, OptionsHelper::GetExternalGnssProviderDetails())
           .Object();
  _directionCalibrationRow =
      &AddChoiceOptionRow(GNSS_REGION, "DirectionCalibration", DialogType::DirectionTypeSelection,
                          &Options::DirectionCalibration, OptionsHelper::GetDirectionCalibrations())
           .Object();
  AddToggleOptionRow(GNSS_REGION, "GnssAccuracy", &Options::IsAccuracyGnssInfoEnabled);
  AddToggleOptionRow(GNSS_REGION, "GnssLocation", &Options::IsGnssLocationEnabled);
  _gnssElevationToggle = &AddToggleOptionRow(GNSS_REGION, "GnssElevation", &Options::IsGnssElevationEnabled);
  // Only ExternalOnly uses the receiver's heights. So in the other modes, switches off the toggle and its option.
  if (!IsGnssExternalOnly()) _gnssElevationToggle->SetOn(false);

  _poleEditor = &AddPoleEditor(RowListOf(GNSS_REGION));
  // Without a stored pole, the editor shows a default one, but the option stays empty until the
  // editor reports a change.
  _poleEditor->Init(_options.ElevationPole.value_or(ElevationPole()), IsGnssExternalOnly());
  _poleEditor->OnElevationPoleChanged.AddListener(this, [this](const ElevationPole& pole) {
    _options.ElevationPole = pole;
    UpdateFixedHeightMode();
  });
  _antennaEditor = &AddAntennaEditor(RowListOf(GNSS_REGION));
  _antennaEditor->Init(_options.AntennaPositionOffset.value_or(AntennaPositionOffset()), _options.MeasurementSystem,
                       IsGnssExternalOnly());
  _antennaEditor->OnAntennaPositionOffsetEvent.AddListener(this, [this](const AntennaPositionOffset& offset) {
    // This must be read before the new offset is stored, to compare the states before and after.
    const bool hadPhoneHeightOnPole = _options.PhoneHeightOnPole().has_value();
    _options.AntennaPositionOffset = offset;
    if (_options.PhoneHeightOnPole().has_value() != hadPhoneHeightOnPole) UpdateFixedHeightMode();
  });
  // This comes last, because it uses the rows, the toggle and both editors created above.
  EnableGnssRowsForMode();
}

// The row's first listener has already stored the new mode, so the old one is known only from
// _gnssModeOfRows. Without the return, selecting ExternalOnly again would switch the elevation
// back on after the user had switched it off.
void OptionsController::OnPositionModeSwitched() {
  if (_options.GnssMode == _gnssModeOfRows) return;  // the user has selected the same mode again
  UpdateFixedHeightMode();
  // Entering ExternalOnly switches the elevation on and leaving it switches it off. The toggle's
  // listener stores this in the option.
  _gnssElevationToggle->SetOn(IsGnssExternalOnly());
  EnableGnssRowsForMode();
}

// Internal disables all of these rows and editors, ExternalWithPrecissionDetection enables only
// the integration type, and ExternalOnly enables all of them.
void OptionsController::EnableGnssRowsForMode() {
  _gnssModeOfRows = _options.GnssMode;
  SetRowActive(*_integrationTypeRow, _options.GnssMode != GnssMode::Internal);
  SetRowActive(*_directionCalibrationRow, IsGnssExternalOnly());
  SetRowActive(_gnssElevationToggle->Object(), IsGnssExternalOnly());
  _poleEditor->UpdateItemsActivity(IsGnssExternalOnly());
  _antennaEditor->UpdateItemsActivity(IsGnssExternalOnly());
}

// Sets both options together, so that exactly one of them is on afterwards.
void OptionsController::UpdateFixedHeightMode() {
  _options.IsFixedHeightEnabled = _options.PhoneHeightOnPole().has_value();
  _options.IsAutoVerticalDriftAdjustmentEnabled = !_options.IsFixedHeightEnabled;
}

// Creates the screen without its option rows, which Show adds. Dialog must be set before that,
// because the choice rows use it. REGION_NAMES must follow the order of OptionRegion, because its
// indices become those of Tabs and RowLists.
void BuildOptionsMenu(SceneObject& root) {
  constexpr std::array<const char*, 3> REGION_NAMES{"SceneRegion", "SystemRegion", "GnssRegion"};
  SceneObject& screen = AddScreen(root, ScreenLayer::Menu, SHEET_COLOUR);
  root.Get<CanvasSafeArea>()->AvoidsKeyboard = true;
  SceneObject& tabs = AddRectangle(screen, "Tabs");
  // Stretches the tabs along the top edge. OnEveryFrame sets the offsets, which depend on the
  // orientation.
  RectOf(tabs).SetAnchors({0, 1}, {1, 1});
  auto& tabLayout = tabs.Add<ListLayout>();
  tabLayout.IsVertical = false;
  tabLayout.ExpandsWidth = true;
  tabLayout.Spacing = SCREEN_SPACING;
  auto& controller = root.Add<OptionsController>();
  controller.Title = &AddTitle(screen, Localise("OptionsMenu/Title"));
  for (std::size_t i = 0; i < REGION_NAMES.size(); ++i) {
    controller.Tabs[i] =
        &AddActionButton(tabs, REGION_NAMES[i], Localise(std::string("OptionsMenu/") + REGION_NAMES[i]));
    SceneObject& rowList = AddScrollingList(screen, std::string(REGION_NAMES[i]) + "List");
    rowList.Parent()->Add<FocusedFieldScroller>();
    rowList.Get<ListLayout>()->Spacing = 0;
    controller.RowLists[i] = &rowList;
  }
  AddCloseButton(screen).Clicked.AddListener(&controller, &OptionsController::CloseMenu);
  controller.Dialog = &AddChoiceDialog(root);
}

}  // namespace plom
