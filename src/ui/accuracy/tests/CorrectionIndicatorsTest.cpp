/*
 * Raises correction events on a fake and checks the colour of the height lamp over time. The
 * events pass from FakeCorrectors through the wrapper to the controller, which lights the
 * indicators.
 */
#include "CorrectionIndicators.h"
#include "PlomTest.h"
#include "Widgets.h"

namespace plom {
namespace {

struct FakeCorrectors : ILocationCorrectorsOrchestrator {
  void Start() override {}
  void Stop() override {}
  void Resume() override {}
  void Pause() override {}
  void ChangeState(std::shared_ptr<const DebugState>) override {}
  void InitHeightCorrectionState(bool, bool) override {}
  bool IsArHeightCorrectionEnabled() const override { return false; }
  void OnAutoVerticalDriftAdjustmentEnabledChanged(bool) override {}
  void OnIsGnssElevationEnabledChanged(bool) override {}
};

class CorrectionIndicatorsTest : public PlomTest {
 protected:
  CorrectionIndicatorsTest() {
    CanvasObject = SceneObject::Create("Canvas");
    CanvasObject->Add<plom::Canvas>();
    auto& indicators = CanvasObject->Add<CorrectionIndicatorsController>();
    indicators.PositionIndicator = AddIndicator();
    indicators.DirectionIndicator = AddIndicator();
    // Keeps a second reference, because the tests look only at the height lamp.
    indicators.HeightIndicator = HeightIndicator = AddIndicator();
    indicators.Initialize(CorrectionEvents);
  }
  Ref<CorrectionIndicator> AddIndicator() {
    auto& image = AddImage(*CanvasObject, "lamp");
    auto& indicator = image.Object().Add<CorrectionIndicator>();
    indicator.LampImage = &image;
    return &indicator;
  }

  // Must be declared before CorrectionEvents, which is initialised with it: members are
  // initialised in the order of their declaration.
  const std::shared_ptr<FakeCorrectors> Correctors = std::make_shared<FakeCorrectors>();
  LocationCorrectorsOrchestratorWrapper CorrectionEvents{Correctors};
  Ref<SceneObject> CanvasObject;
  Ref<CorrectionIndicator> HeightIndicator;
};

// An indicator lights up for one second. Another correction during this time does not change its colour.
TEST_F(CorrectionIndicatorsTest, NewCorrectionKeepsColourOfLitIndicator) {
  const auto& indicators = *CanvasObject->Get<CorrectionIndicatorsController>();
  int correctionCount = 0;
  const auto subscription = CorrectionEvents.OnCorrection.Subscribe([&] { ++correctionCount; });
  Correctors->OnArHeightCorrected.Invoke(1.5f);
  Rig.Wait(0.5);
  Correctors->OnGnssHeightCorrected.Invoke();
  EXPECT_EQ(HeightIndicator->LampImage->Tint(), indicators.ArHeightIndicationColor);
  // 1.1 s have now passed since the first correction. The lamp is already off, so the correction
  // at 0.5 s did not extend its second; otherwise it would stay lit until 1.5 s.
  Rig.Wait(0.6);
  EXPECT_EQ(HeightIndicator->LampImage->Tint(), HeightIndicator->DefaultColor);
  Correctors->OnGnssHeightCorrected.Invoke();
  EXPECT_EQ(HeightIndicator->LampImage->Tint(), indicators.GnssHeightIndicationColor);
  // The ignored correction at 0.5 s counts as well: the wrapper reports each correction, whether
  // or not a lamp changes.
  EXPECT_EQ(correctionCount, 3);

  // The lamp was lit just before. Deactivating the canvas must reset it at once, without waiting
  // for the end of the second.
  CanvasObject->SetActive(false);
  EXPECT_EQ(HeightIndicator->LampImage->Tint(), HeightIndicator->DefaultColor);
}

}  // namespace
}  // namespace plom
