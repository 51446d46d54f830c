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
    controller.PositionIndicator = AddLamp();
    controller.DirectionIndicator = AddLamp();
    controller.HeightIndicator = Height = AddLamp();
    controller.Initialize(Wrapper);
  }
  Ref<CorrectionIndicator> AddLamp() {
    auto& image = AddImage(*Canvas, "lamp");
    auto& lamp = image.Object().Add<CorrectionIndicator>();
    lamp.Indicator = &image;
    return &lamp;
  }

  const std::shared_ptr<IdleCorrectors> Source = std::make_shared<IdleCorrectors>();
  LocationCorrectorsOrchestratorWrapper Wrapper{Source};
  Ref<SceneObject> Canvas;
  Ref<CorrectionIndicator> Height;
};

TEST_F(CorrectionIndicatorsTest, TheHeightsLampShinesForASecondInTheColourOfItsFirstSource) {
  const auto& controller = *Canvas->Get<CorrectionIndicatorsController>();
  int corrections = 0;
  const auto listening = Wrapper.OnCorrection.Subscribe([&] { ++corrections; });
  Source->OnArHeightCorrected.Invoke(1.5f);
  Rig.Wait(0.5);
  Source->OnGnssHeightCorrected.Invoke();
  EXPECT_EQ(Height->Indicator->Tint(), controller.ArHeightIndicationColor);
  Rig.Wait(0.6);
  EXPECT_EQ(Height->Indicator->Tint(), Height->DefaultColor);
  Source->OnGnssHeightCorrected.Invoke();
  EXPECT_EQ(Height->Indicator->Tint(), controller.GnssHeightIndicationColor);
  EXPECT_EQ(corrections, 3);

  Canvas->SetActive(false);
  EXPECT_EQ(Height->Indicator->Tint(), Height->DefaultColor);
}

}  // namespace
}  // namespace plom
