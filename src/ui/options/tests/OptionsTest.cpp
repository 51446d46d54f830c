/*
 * Drives the options screen and the surface offset screen through their widgets and checks the
 * resulting options. The fixture prepares a session with one company and loads the options; the
 * tests then open a screen, operate it and read either its pending data through GetActualData() or
 * the manager's options. Tests of saving create a second options manager on the same file, so that
 * only stored values count. Changes of units and outlines, for example, raise the manager's events
 * when the options screen closes, whereas the surface offset applies at once.
 */
#include "ApplicationOptionsFileStore.h"
#include "Localisation.h"
#include "OptionsController.h"
#include "PlomTest.h"
#include "SurfaceOffsetController.h"

namespace plom {
namespace {

const Guid COMPANY_MAP_PROVIDER = *Guid::Parse("11111111-2222-3333-4444-555555555555");

class OptionsTest : public PlomTest {
 protected:
  OptionsTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    const auto company = std::make_shared<CompanyViewModel>();
    company->Id = Guid::New();
    company->TeamSlug = "default";
    company->CustomMapTilesProviders = {{COMPANY_MAP_PROVIDER.Text(), "BING"}};  // same name as a built-in provider
    Session->SetProperty("ActiveCompany", CompanyPtr(company));
    Session->SetProperty("ActiveCompanyId", company->Id);
    Session->SetProperty("ActiveTeamSlug", company->TeamSlug);
    Session->SetProperty("DeviceCompanies", std::vector<CompanyPtr>{company});
    Run(Options->LoadOptions());
  }
  // A test may switch the language, which outlives the fixture, so English is restored for the
  // tests that follow.
  ~OptionsTest() override { SetLanguage("en"); }
  OptionsController& OpenOptionsScreen() {
    auto& screen = OpenScreen<OptionsController>(&BuildOptionsMenu, "OptionsMenu");
    screen.Show(Options);
    return screen;
  }
  // Looks up a row by its object name, which stays the same in all languages, unlike its visible
  // text. A missing name throws, so a renamed row fails the test instead of yielding a null
  // reference.
  template <class Row>
  static Row& FindRow(OptionsController& screen, std::string_view name) {
    for (auto* row : screen.Object().GetAllInChildren<Row>(true))
      if (row->Object().Name() == name) return *row;
    throw std::logic_error("No row " + std::string(name));
  }
  // Opens the dialog of a row and selects the entry with this index, like a user.
  static void Select(OptionsController& screen, std::string_view name, int choiceIndex) {
    FindRow<OptionWithDialog>(screen, name).EnableDialog();
    // Counts the index down to 0 at the wanted entry. An index past the last entry chooses nothing
    // and reports nothing, so the expectations that follow must reveal it.
    for (auto* choice : screen.Dialog->Object().GetAllInChildren<DialogField>(true))
      if (choiceIndex-- == 0) return choice->OnButtonClickDown();
  }

  const std::shared_ptr<ApplicationOptionsManager> Options = std::make_shared<ApplicationOptionsManager>(
      std::make_shared<ApplicationOptionsFileStore>(Phone.System->Folder.Path, ApplicationOptionsFileStore::FILE_NAME),
      SessionProperties());
};

TEST_F(OptionsTest, AppliesAndSavesChangesWhenScreenCloses) {
  OptionsController& screen = OpenOptionsScreen();
  std::string raisedEvents;
  Options->OnMeasurementSystemChanged.AddListener(RoutineHost.Get(),
                                                  [&](MeasurementSystem) { raisedEvents += "units "; });
  Options->OnOutlinesVisibilityChanged.AddListener(RoutineHost.Get(), [&](bool) { raisedEvents += "outlines "; });
  const bool hadOutlines = Options->GetOptions().ShowOutlines;
  Select(screen, "MeasurementSystem", static_cast<int>(MeasurementSystem::Imperial));
  FindRow<Toggle>(screen, "Outlines").SetOn(!hadOutlines);
  // Until the screen closes, the changes exist only in the screen, so no listener has been called
  // yet.
  EXPECT_EQ(raisedEvents, "");
  int closeCount = 0;
  const auto subscription = screen.OnCloseButtonEvent.Subscribe([&] { ++closeCount; });
  screen.CloseMenu();
  EXPECT_EQ(raisedEvents, "units outlines ");
  EXPECT_EQ(closeCount, 1);

  // Stands for a restart of the app: this manager has its own state and reads the file that
  // Options has written.
  ApplicationOptionsManager restartedOptionsManager(
      std::make_shared<ApplicationOptionsFileStore>(Phone.System->Folder.Path, ApplicationOptionsFileStore::FILE_NAME),
      SessionProperties());
  Run(restartedOptionsManager.LoadOptions());
  EXPECT_EQ(restartedOptionsManager.GetOptions().MeasurementSystem, MeasurementSystem::Imperial);
}

TEST_F(OptionsTest, SavesChangesWhenPhoneIsLocked) {
  OptionsController& screen = OpenOptionsScreen();
  Select(screen, "MeasurementSystem", static_cast<int>(MeasurementSystem::Imperial));
  // Pausing must save by itself, as CloseMenu() is not called and the system may end a paused app.
  Rig.TheEngine().NotifyPause(true);
  ApplicationOptionsManager restartedOptionsManager(
      std::make_shared<ApplicationOptionsFileStore>(Phone.System->Folder.Path, ApplicationOptionsFileStore::FILE_NAME),
      SessionProperties());
  Run(restartedOptionsManager.LoadOptions());
  EXPECT_EQ(restartedOptionsManager.GetOptions().MeasurementSystem, MeasurementSystem::Imperial);
}

// The texts must change at once. Otherwise users would think that their choice had failed, and choose again.
TEST_F(OptionsTest, ShowsSelectedLanguageAtOnce) {
  OptionsController& screen = OpenOptionsScreen();
  // This toggle is changed but not yet saved when the language change recreates the rows, so it
  // shows below whether pending changes survive.
  FindRow<Toggle>(screen, "Compass").SetOn(true);
  screen.EnableContainer(OptionRegion::System);
  Select(screen, "Language", static_cast<int>(Language::German));
  // The recreated rows need a frame to be complete before their texts are read.
  Rig.RunFrames(2);
  std::string allTexts;
  for (const auto* text : screen.Object().GetAllInChildren<TextGraphic>(true)) allTexts += text->Text() + "\n";
  for (const char* germanText : {"Einstellungen", "Sprache", "Kompass"})
    EXPECT_NE(allTexts.find(germanText), std::string::npos) << germanText;
  EXPECT_EQ(allTexts.find("Compass"), std::string::npos);
  EXPECT_TRUE(FindRow<Toggle>(screen, "Compass").IsOn());
  // The list opened above must stay open when the rows are recreated.
  EXPECT_TRUE(screen.RowLists[1]->IsActive());
  screen.CloseMenu();
  EXPECT_EQ(Options->GetOptions().Language, Language::German);
}

TEST_F(OptionsTest, SavesEveryOption) {
  ApplicationOptionsViewModel options = Options->GetOptions();
  options.GnssMode = GnssMode::ExternalOnly;  // other modes disable some rows
  Options->UpdateOptions(options);
  OptionsController& screen = OpenOptionsScreen();
  int changedRowCount = 0;
  // Compares the whole options as JSON, so it needs no knowledge of which field a row changes. A
  // row that is not connected to an option leaves the JSON equal and fails under its name.
  const auto expectOptionChange = [&](const SceneObject& row, const auto& changeRow) {
    const std::string optionsBefore = ToJson(screen.GetActualData());
    changeRow();
    EXPECT_NE(ToJson(screen.GetActualData()), optionsBefore) << row.Name();
    ++changedRowCount;
  };
  // Keeps names instead of pointers, because choosing a language recreates the rows while the loop
  // below runs. PositionMode is left out, as another mode would disable rows that are still to be
  // tested.
  std::vector<std::string> choiceRowNames;
  for (const auto* row : screen.Object().GetAllInChildren<OptionWithDialog>(true))
    if (row->Object().Name() != "PositionMode") choiceRowNames.push_back(row->Object().Name());
  for (const std::string& rowName : choiceRowNames) {
    Rig.RunFrames();  // a language change recreates the rows, which are complete after a frame
    auto* row = &FindRow<OptionWithDialog>(screen, rowName);
    const std::string selectedChoiceName = row->GetActiveFieldName();
    row->EnableDialog();
    const auto choices = screen.Dialog->Object().GetAllInChildren<DialogField>(true);
    const auto unselectedChoice = std::ranges::find_if(choices, [&](const auto* choice) {
      return choice->Object().template GetInChildren<TextGraphic>(true)->Text() != selectedChoiceName;
    });
    if (unselectedChoice == choices.end())
      screen.Dialog->CloseDialog();  // there is only one choice, as for the terrain provider
    else
      expectOptionChange(row->Object(), [&] { (*unselectedChoice)->OnButtonClickDown(); });
  }
  for (auto* row : screen.Object().GetAllInChildren<Toggle>(true))
    expectOptionChange(row->Object(), [&] { row->SetOn(!row->IsOn()); });
  // Guards against rows that are skipped unnoticed, such as one whose dialog offers a single
  // choice. The number must follow when rows are added or removed.
  EXPECT_EQ(changedRowCount, 18);
  const std::string selectedOptions = ToJson(screen.GetActualData());
  screen.CloseMenu();
  ApplicationOptionsManager restartedOptionsManager(
      std::make_shared<ApplicationOptionsFileStore>(Phone.System->Folder.Path, ApplicationOptionsFileStore::FILE_NAME),
      SessionProperties());
  Run(restartedOptionsManager.LoadOptions());
  ApplicationOptionsViewModel savedOptions = restartedOptionsManager.GetOptions();
  // The next two options are not compared, because loading replaces their saved values.
  savedOptions.IsFixedHeightEnabled = screen.GetActualData().IsFixedHeightEnabled;
  savedOptions.IsAutoVerticalDriftAdjustmentEnabled = screen.GetActualData().IsAutoVerticalDriftAdjustmentEnabled;
  EXPECT_EQ(ToJson(savedOptions), selectedOptions);
}

TEST_F(OptionsTest, SelectsBuiltInAndCustomMapProviders) {
  // The company's provider follows four built-in ones, so index 4 selects it (4 - 4 = 0, the first
  // custom id) and leaves the built-in provider at Bing, as set below. Index 1 has the same name
  // but must clear the custom provider.
  const struct {
    int SelectedIndex;
    MapProvider BuiltIn;
    std::optional<Guid> Custom;
  } cases[]{{4, MapProvider::Bing, COMPANY_MAP_PROVIDER}, {1, MapProvider::Bing, {}}, {3, MapProvider::Hybrid, {}}};
  Options->ChangeMapProvider(MapProvider::Bing);
  for (const auto& [selectedIndex, builtInProvider, customProvider] : cases) {
    OptionsController& screen = OpenOptionsScreen();
    Select(screen, "MapProvider", selectedIndex);
    EXPECT_EQ(screen.GetActualData().MapProvider, builtInProvider) << selectedIndex;
    EXPECT_EQ(screen.GetActualData().CustomMapProvider, customProvider) << selectedIndex;
    DestroyNow(Ref<SceneObject>(&screen.Object()));
  }
  // If the company no longer has the chosen custom provider, the built-in one is selected.
  EXPECT_EQ(ProviderChoices({{"ESRI", 0}, {"BING", 1}}, {}).IndexOf(1, COMPANY_MAP_PROVIDER), 1);
}

TEST_F(OptionsTest, EnablesReceiverOptionsInExternalModes) {
  OptionsController& screen = OpenOptionsScreen();
  // A row without a CanvasGroup counts as active, because nothing has disabled it.
  const auto isRowActive = [&](const char* row) {
    const auto* canvasGroup =
        screen.Object().FindByPath("Screen/GnssRegionList/Content")->FindChild(row)->Get<CanvasGroup>();
    return !canvasGroup || canvasGroup->Interactable;
  };
  const auto activeRows = [&] {
    std::string rowNames;
    for (const char* row :
         {"IntegrationType", "DirectionCalibration", "GnssElevation", "PoleMode", "PoleHeight", "Antenna"})
      if (isRowActive(row)) rowNames += std::string(row) + " ";
    return rowNames;
  };
  EXPECT_EQ(activeRows(), "");
  Select(screen, "PositionMode", static_cast<int>(GnssMode::ExternalWithPrecissionDetection));
  EXPECT_EQ(activeRows(), "IntegrationType ");
  Select(screen, "PositionMode", static_cast<int>(GnssMode::ExternalOnly));
  // PoleHeight is still missing here, as it also depends on the PoleMode toggle.
  EXPECT_EQ(activeRows(), "IntegrationType DirectionCalibration GnssElevation PoleMode Antenna ");
  EXPECT_TRUE(screen.GetActualData().IsGnssElevationEnabled);
  FindRow<Toggle>(screen, "PoleMode").SetOn(true);
  EXPECT_TRUE(isRowActive("PoleHeight"));
  auto& poleControls = *screen.Object().GetInChildren<AntennaPoleController>(true);
  // The field takes centimetres: 1.8 means 1.8 cm, which is too low to turn on the fixed height,
  // whereas 180 means 1.80 m.
  for (const auto& [typedHeight, isFixedHeightExpected] :
       {std::pair("0 cm", false), std::pair("1.8", false), std::pair("180", true)}) {
    poleControls.HeightInputField->EditEnded.Invoke(typedHeight);
    EXPECT_EQ(screen.GetActualData().IsFixedHeightEnabled, isFixedHeightExpected) << typedHeight;
  }
  EXPECT_FALSE(screen.GetActualData().IsAutoVerticalDriftAdjustmentEnabled);
  Select(screen, "PositionMode", static_cast<int>(GnssMode::Internal));
  EXPECT_EQ(activeRows(), "");
  EXPECT_FALSE(screen.GetActualData().IsFixedHeightEnabled || screen.GetActualData().IsGnssElevationEnabled);
}

// If the user leaves a field or a dialog without a change, the options that depend on its value must not change,
// either.
TEST_F(OptionsTest, UnchangedInputChangesNoOption) {
  ApplicationOptionsViewModel options = Options->GetOptions();
  options.GnssMode = GnssMode::ExternalOnly;
  // A pole of 1.8 m with the fixed height off, and ExternalOnly with IsGnssElevationEnabled off,
  // are states that newly typing 180 or newly choosing the mode would change. A handler that
  // reacts without a real change therefore shows in the JSON.
  options.ElevationPole = ElevationPole{.IsEnabled = true, .Height = 1.8f};
  options.IsGnssElevationEnabled = false;
  options.IsFixedHeightEnabled = options.IsAutoVerticalDriftAdjustmentEnabled = false;
  Options->UpdateOptions(options);
  OptionsController& screen = OpenOptionsScreen();
  const std::string optionsBefore = ToJson(screen.GetActualData());
  screen.Object().GetInChildren<AntennaPoleController>(true)->HeightInputField->EditEnded.Invoke("180 cm");
  EXPECT_EQ(ToJson(screen.GetActualData()), optionsBefore);
  Select(screen, "PositionMode", static_cast<int>(GnssMode::ExternalOnly));
  EXPECT_EQ(ToJson(screen.GetActualData()), optionsBefore);
}

TEST_F(OptionsTest, ParsesTypedPoleHeights) {
  // Centimetres are limited to the range from 0 to 1000, so 2500 becomes 1000 and -3 becomes 0.
  // The unit may be in either case, a comma counts as a decimal point, and text without a valid
  // number gives an empty result rather than 0.
  const std::pair<const char*, std::optional<float>> cases[]{{"185 cm", 185}, {"185.4", 185.4f}, {"185,4CM", 185.4f},
                                                             {" 12 ", 12},    {"2500", 1000},    {"-3", 0},
                                                             {"high", {}},    {"1.2.3", {}},     {"", {}}};
  for (const auto& [text, centimetres] : cases) EXPECT_EQ(AntennaPoleController::GetHeight(text), centimetres) << text;
  OptionsController& screen = OpenOptionsScreen();
  auto& poleControls = *screen.Object().GetInChildren<AntennaPoleController>(true);
  poleControls.HeightInputField->EditEnded.Invoke("185.4");
  EXPECT_EQ(poleControls.HeightInputField->Text(), "185 cm");
  // The field shows 185 cm but 185.4 cm is stored. Entering the shown text again must not round
  // the stored height, which the last expectation checks as 1.854 m.
  for (const char* text : {"185 cm", "high", ""}) {  // unchanged text, and texts without a number
    poleControls.HeightInputField->EditEnded.Invoke(text);
    EXPECT_EQ(poleControls.HeightInputField->Text(), "185 cm");
  }
  EXPECT_FLOAT_EQ(screen.GetActualData().ElevationPole->Height, 1.854f);
}

TEST_F(OptionsTest, StoresAntennaOffsetInPhoneAxes) {
  auto& antennaEditor = *OpenOptionsScreen().Object().GetInChildren<AntennaPositionController>(true);
  std::vector<AntennaPositionOffset> reportedOffsets;
  const auto subscription = antennaEditor.OnAntennaPositionOffsetEvent.Subscribe(
      [&](const AntennaPositionOffset& offset) { reportedOffsets.push_back(offset); });
  antennaEditor.UpdateStateButton(AntennaPlacement::Belt);
  EXPECT_EQ(reportedOffsets.back(), (AntennaPositionOffset{{-0.25f, -0.4f, -0.35f}, AntennaPlacement::Belt}));
  // The third slider changes y, the second component; its value 1 gives 2.5, while x and z stay as
  // they were.
  antennaEditor.AxisSliders[2]->SetValue(1);
  EXPECT_EQ(reportedOffsets.back(), (AntennaPositionOffset{{-0.25f, 2.5f, -0.35f}, AntennaPlacement::Belt}));
  // Each placement keeps its own offset, so the belt's change must not show in the pole's values.
  antennaEditor.UpdateStateButton(AntennaPlacement::Pole);
  EXPECT_EQ(reportedOffsets.back(), (AntennaPositionOffset{{0, 0.6f, 0}, AntennaPlacement::Pole}));
  antennaEditor.UpdateStateButton(AntennaPlacement::Belt);  // must restore the changed offset of the belt
  EXPECT_FLOAT_EQ(reportedOffsets.back().Offset.y, 2.5f);
}

TEST_F(OptionsTest, ShowsAntennaOffsetInSelectedUnits) {
  OptionsController& screen = OpenOptionsScreen();
  const auto& upwardsOffsetText =
      screen.Object().GetInChildren<AntennaPositionController>(true)->AxisSliders[2]->ValueText;
  // 10 cm is about 0.33 feet, which shows as 0.3 '. The text must follow the chosen unit while the
  // screen is still open.
  EXPECT_EQ(upwardsOffsetText->Text(), "10.0 CM");
  Select(screen, "MeasurementSystem", static_cast<int>(MeasurementSystem::Imperial));
  EXPECT_EQ(upwardsOffsetText->Text(), "0.3 '");
}

TEST_F(OptionsTest, OnlyHorizontalDragsMoveAntennaSlider) {
  ApplicationOptionsViewModel options = Options->GetOptions();
  // The Antenna row is inactive in the internal mode, so a drag would have no effect there.
  options.GnssMode = GnssMode::ExternalOnly;
  Options->UpdateOptions(options);
  OptionsController& screen = OpenOptionsScreen();
  screen.EnableContainer(OptionRegion::Gnss);
  Rig.RunFrames(2);
  const auto& slider = *screen.Object().GetInChildren<AntennaPositionController>()->AxisSliders[0];
  // The slider's position is read after the layout and the scrolling, because both can move it.
  // Ten steps let the direction of the gesture emerge gradually, as with a finger.
  const auto dragSlider = [&](const Vector2& movement) {
    LayOutNow(screen.Object());
    slider.Object().GetInParents<ScrollView>()->ScrollTo(RectOf(slider.Object()));
    const Vector2 dragStartPosition = RectOf(slider.Object()).ScreenRectangle().Centre();
    Rig.Press(dragStartPosition);
    for (int i = 1; i <= 10; ++i) Rig.MoveTo(dragStartPosition + movement * (static_cast<float>(i) / 10));
    Rig.Release(dragStartPosition + movement);
    return screen.GetActualData().AntennaPositionOffset.value_or(AntennaPositionOffset()).Offset.x;
  };
  // A mostly vertical movement must not change the slider, although it also goes 20 pixels
  // sideways.
  EXPECT_EQ(dragSlider({20, -120}), 0);
  EXPECT_LT(dragSlider({80, 10}), -0.1f);
}

TEST_F(OptionsTest, SurfaceOffsetCanBeTypedDraggedAndReset) {
  auto& screen = OpenScreen<SurfaceOffsetController>(&BuildSurfaceOffsetScreen, "SurfaceOffset");
  screen.Initialize(Options);
  screen.OffsetInputField->EditEnded.Invoke("1,5M");
  EXPECT_FLOAT_EQ(Options->GetOptions().SurfaceOffset, 1.5f);
  LayOutNow(screen.Object());
  const auto& offsetBar = *screen.OffsetBar;  // grows upwards from the centre
  EXPECT_GT(offsetBar.ScreenRectangle().Centre().y, RectOf(*offsetBar.Object().Parent()).ScreenRectangle().Centre().y);
  screen.OffsetInputField->EditEnded.Invoke("nothing");
  EXPECT_EQ(screen.OffsetInputField->Text(), "1.50M");
  const Vector2 scaleCentre = RectOf(screen.Slider->Object()).ScreenRectangle().Centre();
  Rig.Press(scaleCentre);
  Rig.MoveTo(scaleCentre + Vector2(0, 40.4f));  // increases the offset
  Rig.Release(scaleCentre + Vector2(0, 40.4f));
  const float draggedOffset = Options->GetOptions().SurfaceOffset;
  EXPECT_GT(draggedOffset, 1.5f);
  // Focusing and leaving the field without typing submits the rounded text at most, which must not
  // replace the exact offset.
  screen.OffsetInputField->Focus();
  screen.OffsetInputField->Unfocus();
  EXPECT_EQ(Options->GetOptions().SurfaceOffset, draggedOffset);  // not rounded to the visible text
  // The recogniser needs two taps, and this point must lie outside the card and the scale to reach
  // the tap area.
  for (int i = 0; i < 2; ++i) Rig.Tap({100, 600});
  EXPECT_EQ(Options->GetOptions().SurfaceOffset, 0);
  // -12.34 has a magnitude above 10 and so gets one decimal; 0.254 m is 10 inches, which is the
  // threshold itself and also gives one.
  const std::tuple<float, MeasurementSystem, const char*> cases[]{{0, MeasurementSystem::Metric, "0M"},
                                                                  {0.5f, MeasurementSystem::Metric, "0.50M"},
                                                                  {-12.34f, MeasurementSystem::Metric, "-12.3M"},
                                                                  {0.254f, MeasurementSystem::Imperial, "10.0\""}};
  for (const auto& [metres, system, text] : cases) EXPECT_EQ(SurfaceOffsetController::OffsetText(metres, system), text);
}

}  // namespace
}  // namespace plom
