// Test fixture for the calibration on the demo organisation's site.
#pragma once

#include "ApplicationOptionsManager.h"
#include "MobileCalibrationManager.h"
#include "PositionAccuracyManager.h"
#include "SiteRig.h"

namespace plom {

// Keeps the options within the test. Load returns an empty optional until something has been
// saved.
struct OptionsInMemory : IApplicationOptionsStore {
  std::optional<ApplicationOptionsDto> SavedOptions;
  void Save(const ApplicationOptionsDto& options) override { SavedOptions = options; }
  std::optional<ApplicationOptionsDto> Load() override { return SavedOptions; }
};

// A test calls OpenCalibration first, since Manager is unset before that and the other helpers use
// it.
class CalibrationTest : public SiteTest {
 protected:
  CalibrationTest() {
    Run(Options->LoadOptions());
    Accuracy = &RoutineHost->Object().Add<PositionAccuracyManager>();
    Accuracy->SetEnabled(false);  // the tests set the accuracy, so it must not be measured
  }

  // Opens a new screen with the given options. It does not clear Result, so a test that opens
  // several screens must do so itself.
  void OpenCalibration(GnssMode mode = GnssMode::Internal, DirectionCalibration method = DirectionCalibration::Plom,
                       bool isFirstCalibration = true) {
    // Changes a copy of the current options and writes it back, so the other options keep their
    // values. The receiver gets the same mode as the options.
    ApplicationOptionsViewModel options = Options->GetOptions();
    options.GnssMode = Gnss->Mode = mode;
    options.DirectionCalibration = method;
    Options->UpdateOptions(options);
    Screen = Instantiate(BuildCalibrationScreen, "Calibration");
    Manager = Screen->Get<MobileCalibrationManager>();
    Manager->Init({.TimeMachine = PoseHistory,
                   .AntennaOffsetDetector = Antenna,
                   .ApplicationOptionsManager = Options,
                   .DebugState = std::make_shared<DebugState>()});
    // The listener is added before the start, so that no result can be missed.
    Manager->OnCalibrationFinished.AddListener(&*RoutineHost,
                                               [this](const CalibrationResult& result) { Result = result; });
    Manager->StartCalibration(isFirstCalibration);
  }
  // Returns false if the step is not reached within 20 s.
  bool WaitForStep(CalibrationStep step) {
    return Rig.RunUntil([&] { return Manager->CurrentStep() == step; }, 20);
  }
  RectTransformer& Map() const { return Manager->Controller->RectTransformer(); }
  float MapRotation() const { return Map().RotationTransform->LocalEuler().z; }
  // Reads the map's transform through a temporary controller, whose origin is the centre of the
  // tile that holds the site at the current zoom level.
  GeoCoordinate MapCentre() const {
    const TileId tile = TileId::CoordinateToTileId(Site, Manager->ZoomLvl);
    return MapPositionController(MapTile::GetMercatorBounds(tile).Center, Manager->ZoomLvl, Map())
        .GetCurrentGeoCoordinates();
  }

  // Initialised before the constructor's body, which already loads the options.
  const std::shared_ptr<ApplicationOptionsManager> Options =
      std::make_shared<ApplicationOptionsManager>(std::make_shared<OptionsInMemory>());
  Ref<PositionAccuracyManager> Accuracy;
  Ref<MobileCalibrationManager> Manager;
  // Empty until a calibration finishes, then holds the latest result.
  std::optional<CalibrationResult> Result;
};

}  // namespace plom
