// Test fixture for the calibration on the demo organisation's site.
#pragma once

#include "ApplicationOptionsManager.h"
#include "MobileCalibrationManager.h"
#include "PositionAccuracyManager.h"
#include "SiteRig.h"

namespace plom {

struct OptionsInMemory : IApplicationOptionsStore {
  std::optional<ApplicationOptionsDto> Saved;
  void Save(const ApplicationOptionsDto& options) override { Saved = options; }
  std::optional<ApplicationOptionsDto> Load() override { return Saved; }
};

class CalibrationTest : public SiteTest {
 protected:
  CalibrationTest() {
    Run(Options->LoadOptions());
    Accuracy = &Owner->Object().Add<PositionAccuracyManager>();
    Accuracy->SetEnabled(false);  // stores what the tests set, but measures nothing
  }

  void Open(GnssMode mode = GnssMode::Internal, DirectionCalibration method = DirectionCalibration::Plom,
            bool isFirst = true) {
    ApplicationOptionsViewModel options = Options->GetOptions();
    options.GnssMode = Gnss->Mode = mode;
    options.DirectionCalibration = method;
    Options->UpdateOptions(options);
    Screen = Instantiate(BuildCalibrationScreen, "Calibration");
    Manager = Screen->Get<MobileCalibrationManager>();
    Manager->Init({.TimeMachine = Machine,
                   .AntennaOffsetDetector = Antenna,
                   .ApplicationOptionsManager = Options,
                   .DebugState = std::make_shared<DebugState>()});
    Manager->OnCalibrationFinished.AddListener(&*Owner, [this](const CalibrationResult& result) { Result = result; });
    Manager->StartCalibration(isFirst);
  }
  bool WaitForStep(CalibrationStep step) {
    return Rig.RunUntil([&] { return Manager->CurrentState() == step; }, 20);
  }
  RectTransformer& Map() const { return Manager->Controller->RectTransformer(); }
  float MapRotation() const { return Map().RotationTransform->LocalEuler().z; }
  GeoCoordinate MapCentre() const {
    const TileId tile = TileId::CoordinateToTileId(Site, Manager->ZoomLvl);
    return MapPositionController(MapTile::GetMercatorBounds(tile).Center, Manager->ZoomLvl, Map())
        .GetCurrentGeoCoordinates();
  }

  const std::shared_ptr<ApplicationOptionsManager> Options =
      std::make_shared<ApplicationOptionsManager>(std::make_shared<OptionsInMemory>());
  Ref<PositionAccuracyManager> Accuracy;
  Ref<MobileCalibrationManager> Manager;
  std::optional<CalibrationResult> Result;
};

}  // namespace plom
