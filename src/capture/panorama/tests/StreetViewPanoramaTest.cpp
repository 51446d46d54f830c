#include "StreetViewPanorama.h"

#include "Localisation.h"
#include "PlomTest.h"
#include "Refusal.h"
#include "StreetViewScreens.h"
#include "TestNotificationManager.h"

namespace plom {
namespace {

// Its pictures are smaller than what was asked for.
struct Street : IStreetViewProvider {
  mutable std::vector<std::string> Asked;
  std::size_t Pictures = 6;
  mutable int Silences = 0;  // before the next picture

  RoutineOf<std::shared_ptr<Image>> GetStreetViewImage(GeoCoordinate, int width, int height, double heading,
                                                       double pitch, double fov) const override {
    Asked.push_back(Format("{0}x{1} {2} {3} {4}", width, height, heading, pitch, fov));
    return Answer(Silences-- > 0 ? 0 : Asked.size() <= Pictures ? 200 : 403);
  }
  static RoutineOf<std::shared_ptr<Image>> Answer(int status) {
    if (status != 200) throw UnexpectedStatus("There is no picture.", status);
    co_yield std::make_shared<Image>(2, 3, WHITE);
  }
};

TEST_F(PlomTest, APanoramaHasSixPicturesOrStaysAsItWas) {
  const auto street = std::make_shared<Street>();
  const auto material = std::make_shared<Material>("Panorama");
  const CubemapStreetViewVisualizer visualizer(street, material, 640);
  EXPECT_FALSE(Run(visualizer.CreateStreetViewVisualization({51.5, -0.1}, 300)).IsFaulted());
  EXPECT_EQ(street->Asked, (std::vector<std::string>{"640x640 300 0 90", "640x640 390 0 90", "640x640 480 0 90",
                                                     "640x640 570 0 90", "640x640 300 90 90", "640x640 300 -90 90"}));
  const TexturePtr cube = material->GetTexture("_Cube");
  EXPECT_TRUE(cube);

  street->Asked.clear();
  street->Pictures = 3;
  EXPECT_TRUE(Run(visualizer.CreateStreetViewVisualization({51.5, -0.1}, 0)).IsFaulted());
  EXPECT_EQ(street->Asked.size(), 4u);
  EXPECT_EQ(material->GetTexture("_Cube"), cube);

  street->Asked.clear();
  street->Silences = 2;
  street->Pictures = 8;
  const auto& notices = Owner->Object().Add<TestNotificationManager>();
  auto sign = std::make_shared<int>();
  const std::weak_ptr<int> shown = sign;
  const Task<> late(visualizer.CreateStreetViewVisualization({51.5, -0.1}, 0, std::move(sign)));
  RunCoroutine(late, *Owner);
  Wait(5);
  EXPECT_TRUE(shown.expired());
  EXPECT_EQ(notices.Texts, std::vector{Localise("StreetView/late")});
  EXPECT_FALSE(late.IsCompleted());
  Wait(30);
  EXPECT_TRUE(late.IsCompleted() && !late.IsFaulted());
  EXPECT_NE(material->GetTexture("_Cube"), cube);
}

// How far away the thing under the cursor is stands across the middle of the screen.
TEST_F(PlomTest, TheViewersHeightIsSetBelowTheCursorsFigures) {
  const auto screen = Instantiate(BuildStreetViewHeightAdjustment, "Height");
  auto& adjustment = *screen->Get<StreetViewHeightAdjustmentController>();
  std::vector<float> changes;
  adjustment.OnHeightAdjustmentDone.AddListener(&*Owner, [&](float centimetres) { changes.push_back(centimetres); });
  adjustment.Initialize(250, MeasurementSystem::Metric);
  PaintCanvases();
  const Rectangle scale = RectOf(adjustment.HeightSlider->Object()).ScreenRectangle(),
                  label = RectOf(adjustment.HeightLabel->Object()).ScreenRectangle();
  EXPECT_LT(label.Maximum.y, scale.Minimum.y);
  EXPECT_LT(scale.Maximum.y, ScreenSize().y / 2 - 60);
  adjustment.HeightSlider->SetSliderValue(260);
  EXPECT_EQ(changes, std::vector{10.0f});
  EXPECT_EQ(adjustment.HeightLabel->Text(), "260CM");
}

}  // namespace
}  // namespace plom
