/*
 * Fills the main menu and turns taps into events or changed options. BuildMainMenu creates the
 * panel, the list and the dialog, and must run before Show or ShowBeforeSignIn adds the rows.
 * Tiles and the company row report through RaiseRequest, while the quick options write straight to
 * the shared options and save them at once. After Show the menu works on the options it was given;
 * before sign-in it has none, so it offers only what works without them.
 */
#include "MainMenuController.h"

#include "CompanyButtonController.h"
#include "ExecutionContext.h"
#include "Localisation.h"
#include "Tiles.h"

namespace plom {

void MainMenuController::Show(const std::shared_ptr<BaseApplicationOptionsManager>& options,
                              const Ref<CompanyLogoProvider>& logoProvider, bool isSceneRequest) {
  // Must come first, since the rows added below read their initial state from _options.
  _options.emplace(options);
  AddCompanyRow(logoProvider);
  // Enables the button for the surface offset only over the scene, and not while the GNSS receiver provides heights.
  const auto& applicationOptions = _options->Options;
  const bool usesGnssHeight =
      applicationOptions.GnssMode == GnssMode::ExternalOnly && applicationOptions.IsGnssElevationEnabled;
  AddScreenButtons(isSceneRequest && !usesGnssHeight);
  AddQuickOptions();
}

// _options stays empty here. The two tiles hidden below are the ones that save the options when
// tapped, which would dereference it. A new tile that saves options must be hidden here too.
void MainMenuController::ShowBeforeSignIn() {
  AddScreenButtons(false);
  for (const char* buttonName : {"Options", "Recalibration"})
    SetRowActive(*Content->FindChild("Requests")->FindChild(buttonName), false);
}

void MainMenuController::AddCompanyRow(const Ref<CompanyLogoProvider>& logoProvider) {
  constexpr int LOGO_SIZE = 1024;  // pixels
  CompanyPtr company;
  ExecutionContext::Instance().TryGetProperty("ActiveCompany", company);
  // Without an active company the menu simply has no company row.
  if (!company) return;
  auto& button = CreateCompanyRow(*Content);
  button.Object().SetName("CompanyButton");
  button.CompanySelected.AddListener(this, [this](const CompanyPtr&) {
    RaiseRequest(OnCompanySelectionMenuRequested, "CompanySelect clicked", true);
  });
  auto companyButtonTask = AsTask(button.InitializeButton(company, logoProvider, LOGO_SIZE));
  // Captures the log and not this, so that logging does not depend on the menu still being there
  // when the task ends.
  companyButtonTask.ContinueWith([log = _log](const Task<>& task) {
    if (task.IsFaulted()) log->LogException(task.Exception());  // the button then shows names, but no logo
  });
  RunCoroutine(companyButtonTask, *this);
}

void MainMenuController::AddScreenButtons(bool canShiftSurface) {
  SceneObject& grid = AddTileGrid(*Content, "Requests");
  AddScreenButton(grid, "Options", ICON_OPTIONS, "Open options clicked", OnOptionsMenuRequested, true);
  AddScreenButton(grid, "Recalibration", "o 12 12 8, 12 12 16 16, . 12 12 1.5, 12 4 12 6, 12 18 12 20",
                  "Recalibration clicked", OnRecalibrationRequested, true);
  AddScreenButton(grid, "SurfaceOffset", ICON_HEIGHT, "Surface offset clicked", OnSurfaceOffsetRequested, false);
  AddScreenButton(grid, "Help", "o 12 12 9, a 12 13.5 3 -60 180, 13.4 10.9 12 9.5, . 12 6.5 1.3", "Help clicked",
                  OnHelpRequested, false);
  // The empty log line means that RaiseRequest logs nothing for this tile.
  AddScreenButton(grid, "DebugMenu", "4 6 9 12 4 18, 12 6 20 6", "", OnDebugMenuRequested, false);
  SetRowActive(*grid.FindChild("SurfaceOffset"), canShiftSurface);
}

// The name is used both to find the tile and to look up its caption, so "Help" needs the term
// "MainMenu/Help". The listener keeps a reference to the event and the bare pointer to the log
// line. Pass an event that lives as long as the tile, and a string literal.
void MainMenuController::AddScreenButton(SceneObject& grid, const char* name, std::string_view icon,
                                         const char* logLine, const Event<>& requestEvent, bool savesOptions) {
  AddTile(grid, name, icon, Localise(std::string("MainMenu/") + name), Background::Sheet)
      .Clicked.AddListener(this, [=, this, &requestEvent] { RaiseRequest(requestEvent, logLine, savesOptions); });
}

// Saves before raising the event, so that whoever handles it finds the options already stored. The
// log line may be empty, but not null.
void MainMenuController::RaiseRequest(const Event<>& requestEvent, const char* logLine, bool savesOptions) {
  if (savesOptions) _options->SaveOptions();
  if (*logLine) _log->LogInfo(logLine);
  requestEvent.Invoke();
}

void MainMenuController::AddQuickOptions() {
  AddOptionToggle("TopographyButton", "MainMenu/Topography", &ApplicationOptions::IsLandscapeEnabled);
  auto& heightCorrectionRow =
      AddChoiceRow(*Content, "FixedHieghtButton", Localise("MainMenu/HeightCorrection"), *Dialog);
  heightCorrectionRow.Init(MainMenuOptionsController::GetElevationModeNames(),
                           static_cast<int>(_options->GetCurrentElevationMode()),
                           DialogType::HeightCorrectionSelection);
  // The chosen index is cast to the enum, so the names must be listed in the order of the enum's
  // values. The same holds for the scene types below.
  heightCorrectionRow.OnValueChangeEvent.AddListener(this, [this](int elevationMode) {
    _options->UpdateElevationMode(static_cast<ElevationMode>(elevationMode));
    _options->SaveOptions();
  });
  auto& sceneTypeRow = AddChoiceRow(*Content, "ProjectionModeButton", Localise("MainMenu/SceneType"), *Dialog);
  sceneTypeRow.Init(MainMenuOptionsController::GetSceneTypes(), static_cast<int>(_options->Options.SceneType),
                    DialogType::ProjectionModeSelection);
  sceneTypeRow.OnValueChangeEvent.AddListener(this, [this](int sceneMode) {
    _options->Options.SceneType = static_cast<SceneMode>(sceneMode);
    _options->SaveOptions();
  });
  AddOptionToggle("TransparencyButton", "MainMenu/Transparency", &ApplicationOptions::IsTransparencySliderEnabled);
  AddOptionToggle("CrossSectionButton", "MainMenu/CrossSection", &ApplicationOptions::IsCrossSectionEnabled);
}

// The pointer to member lets one function serve different switches: it reads the option for the
// initial state and writes it on a change.
void MainMenuController::AddOptionToggle(const char* name, const char* term, bool ApplicationOptions::*option) {
  auto& toggle = AddToggleRow(*Content, name, Localise(term));
  // Set silently, as showing the stored value is not a change by the user.
  toggle.SetOnSilently(_options->Options.*option);
  toggle.ValueChanged.AddListener(this, [this, option](bool isOn) {
    _options->Options.*option = isOn;
    _options->SaveOptions();
  });
}

void BuildMainMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Menu);
  SheetPanel& panel = AddSheetPanel(root, screen, "Panel", Localise("MainMenu/Title"));
  auto& menu = root.Add<MainMenuController>();
  menu.Content = &AddScrollingList(panel.Object(), "List");
  menu.Content->Get<ListLayout>()->Spacing = 0;
  menu.Dialog = &AddChoiceDialog(root);
  // Closing the panel only raises OnMenuHidden; the menu does not remove itself here.
  panel.CloseRequested.AddListener(&menu, [&menu] { menu.OnMenuHidden.Invoke(); });
}

}  // namespace plom
