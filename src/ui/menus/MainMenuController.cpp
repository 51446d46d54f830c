#include "MainMenuController.h"

#include "CompanyButtonController.h"
#include "ExecutionContext.h"
#include "Localisation.h"
#include "Tiles.h"

namespace plom {

void MainMenuController::Show(const std::shared_ptr<BaseApplicationOptionsManager>& options,
                              const Ref<CompanyLogoProvider>& logoProvider, bool isSceneRequest) {
  _options.emplace(options);
  AddCompany(logoProvider);
  // The button for shifting the surface is only enabled in the scene, and not if heights come from the receiver.
  const auto& current = _options->Options;
  const bool usesGnssHeight = current.GnssMode == GnssMode::ExternalOnly && current.IsGnssElevationEnabled;
  AddScreenButtons(isSceneRequest && !usesGnssHeight);
  AddQuickOptions();
}

void MainMenuController::ShowBeforeSignIn() {
  AddScreenButtons(false);
  for (const char* button : {"Options", "Recalibration"})
    SetRowActive(*Content->FindChild("Requests")->FindChild(button), false);
}

void MainMenuController::AddCompany(const Ref<CompanyLogoProvider>& logoProvider) {
  constexpr int LOGO_SIZE = 1024;  // pixels
  CompanyPtr company;
  ExecutionContext::Instance().TryGetProperty("ActiveCompany", company);
  if (!company) return;
  auto& button = AddCompanyButton(*Content);
  button.Object().SetName("CompanyButton");
  button.CompanySelected.AddListener(this, [this](const CompanyPtr&) {
    RaiseRequest(OnCompanySelectionMenuRequested, "CompanySelect clicked", true);
  });
  auto showing = AsTask(button.InitializeButton(company, logoProvider, LOGO_SIZE));
  showing.ContinueWith([log = _log](const Task<>& task) {
    if (task.IsFaulted()) log->LogException(task.Exception());  // the row still shows the company's name
  });
  RunCoroutine(showing, *this);
}

void MainMenuController::AddScreenButtons(bool canShiftSurface) {
  SceneObject& grid = AddTiles(*Content, "Requests");
  AddScreenButton(grid, "Options", ICON_OPTIONS, "Open options clicked", OnOptionsMenuRequested, true);
  AddScreenButton(grid, "Recalibration", "o 12 12 8, 12 12 16 16, . 12 12 1.5, 12 4 12 6, 12 18 12 20",
                  "Recalibration clicked", OnRecalibrationRequested, true);
  AddScreenButton(grid, "SurfaceOffset", ICON_HEIGHT, "Surface offset clicked", OnSurfaceOffsetRequested, false);
  AddScreenButton(grid, "Help", "o 12 12 9, a 12 13.5 3 -60 180, 13.4 10.9 12 9.5, . 12 6.5 1.3", "Help clicked",
                  OnHelpRequested, false);
  AddScreenButton(grid, "DebugMenu", "4 6 9 12 4 18, 12 6 20 6", "", OnDebugMenuRequested, false);
  SetRowActive(*grid.FindChild("SurfaceOffset"), canShiftSurface);
}

void MainMenuController::AddScreenButton(SceneObject& grid, const char* name, std::string_view icon,
                                         const char* logLine, const Event<>& request, bool savesOptions) {
  AddTile(grid, name, icon, Localise(std::string("MainMenu/") + name), Background::Sheet)
      .Clicked.AddListener(this, [=, this, &request] { RaiseRequest(request, logLine, savesOptions); });
}

void MainMenuController::RaiseRequest(const Event<>& request, const char* logLine, bool savesOptions) {
  if (savesOptions) _options->Write();
  if (*logLine) _log->LogInfo(logLine);
  request.Invoke();
}

void MainMenuController::AddQuickOptions() {
  AddToggle("TopographyButton", "MainMenu/Topography", &ApplicationOptions::IsLandscapeEnabled);
  auto& height = AddChoiceRow(*Content, "FixedHieghtButton", Localise("MainMenu/HeightCorrection"), *Dialog);
  height.Init(MainMenuOptionsController::GetElevationModeNames(), static_cast<int>(_options->GetCurrentElevationMode()),
              DialogType::HeightCorrectionSelection);
  height.OnValueChangeEvent.AddListener(this, [this](int mode) {
    _options->UpdateElevationMode(static_cast<ElevationMode>(mode));
    _options->Write();
  });
  auto& scene = AddChoiceRow(*Content, "ProjectionModeButton", Localise("MainMenu/SceneType"), *Dialog);
  scene.Init(MainMenuOptionsController::GetSceneTypes(), static_cast<int>(_options->Options.SceneType),
             DialogType::ProjectionModeSelection);
  scene.OnValueChangeEvent.AddListener(this, [this](int mode) {
    _options->Options.SceneType = static_cast<SceneMode>(mode);
    _options->Write();
  });
  AddToggle("TransparencyButton", "MainMenu/Transparency", &ApplicationOptions::IsTransparencySliderEnabled);
  AddToggle("CrossSectionButton", "MainMenu/CrossSection", &ApplicationOptions::IsCrossSectionEnabled);
}

void MainMenuController::AddToggle(const char* name, const char* term, bool ApplicationOptions::*option) {
  auto& toggle = AddToggleRow(*Content, name, Localise(term));
  toggle.SetOnSilently(_options->Options.*option);
  toggle.ValueChanged.AddListener(this, [this, option](bool isOn) {
    _options->Options.*option = isOn;
    _options->Write();
  });
}

void BuildMainMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Menu);
  SheetPanel& panel = AddSheetPanel(root, screen, "Panel", Localise("MainMenu/Title"));
  auto& menu = root.Add<MainMenuController>();
  menu.Content = &AddScrollingList(panel.Object(), "List");
  menu.Content->Get<ListLayout>()->Spacing = 0;
  menu.Dialog = &AddChoiceDialog(root);
  panel.CloseRequested.AddListener(&menu, [&menu] { menu.OnMenuHidden.Invoke(); });
}

}  // namespace plom
