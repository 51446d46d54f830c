#include "CorrectionIndicators.h"
#include "PlomTest.h"
#include "Widgets.h"

namespace plom {
namespace {

struct IdleCorrectors : ILocationCorrectorsOrchestrator {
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
    Canvas = SceneObject::Create("Canvas");
    Canvas->Add<plom::Canvas>();
    auto& controller = Canvas->Add<CorrectionIndicatorsController>();
    controller.PositionIndicator = AddIndicator();
    controller.DirectionIndicator = AddIndicator();
    controller.HeightIndicator = Height = AddIndicator();
    controller.Initialize(Wrapper);
  }
  Ref<CorrectionIndicator> AddIndicator() {
    auto& image = AddImage(*Canvas, "lamp");
    auto& indicator = image.Object().Add<CorrectionIndicator>();
    indicator.Indicator = &image;
    return &indicator;
  }

  const std::shared_ptr<IdleCorrectors> Correctors = std::make_shared<IdleCorrectors>();
  LocationCorrectorsOrchestratorWrapper Wrapper{Correctors};
  Ref<SceneObject> Canvas;
  Ref<CorrectionIndicator> Height;
};

// An indicator lights up for one second. Another correction during this time does not change its colour.
TEST_F(CorrectionIndicatorsTest, HeightIndicatorKeepsItsFirstColour) {
  const auto& controller = *Canvas->Get<CorrectionIndicatorsController>();
  int corrections = 0;
  const auto subscription = Wrapper.OnCorrection.Subscribe([&] { ++corrections; });
  Correctors->OnArHeightCorrected.Invoke(1.5f);
  Rig.Wait(0.5);
  Correctors->OnGnssHeightCorrected.Invoke();
  EXPECT_EQ(Height->Indicator->Tint(), controller.ArHeightIndicationColor);
  Rig.Wait(0.6);
  EXPECT_EQ(Height->Indicator->Tint(), Height->DefaultColor);
  Correctors->OnGnssHeightCorrected.Invoke();
  EXPECT_EQ(Height->Indicator->Tint(), controller.GnssHeightIndicationColor);
  EXPECT_EQ(corrections, 3);

  Canvas->SetActive(false);
  EXPECT_EQ(Height->Indicator->Tint(), Height->DefaultColor);
}

}  // namespace
}  // namespace plom
