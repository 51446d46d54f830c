#include "StreetViewPanorama.h"

#include "Localisation.h"
#include "PlomTest.h"
#include "Refusal.h"
#include "StreetViewScreens.h"
#include "TestNotificationManager.h"

namespace plom {
namespace {

// Returns pictures that are smaller than requested.
struct TestProvider : IStreetViewProvider {
  mutable std::vector<std::string> Requests;
  std::size_t PictureCount = 6;
  mutable int FailureCount = 0;  // failed requests before the next picture

  RoutineOf<std::shared_ptr<Image>> GetStreetViewImage(GeoCoordinate, int width, int height, double heading,
                                                       double pitch, double fov) const override {
    Requests.push_back(Format("{0}x{1} {2} {3} {4}", width, height, heading, pitch, fov));
    return Respond(FailureCount-- > 0 ? 0 : Requests.size() <= PictureCount ? 200 : 403);
  }
  static RoutineOf<std::shared_ptr<Image>> Respond(int status) {
    if (status != 200) throw UnexpectedStatus("There is no picture.", status);
    co_yield std::make_shared<Image>(2, 3, WHITE);
  }
};

TEST_F(PlomTest, KeepsOldPanoramaIfPictureIsMissing) {
  const auto provider = std::make_shared<TestProvider>();
  const auto material = std::make_shared<Material>("Panorama");
  const CubemapStreetViewVisualizer visualizer(provider, material, 640);
  EXPECT_FALSE(Run(visualizer.CreateStreetViewVisualization({51.5, -0.1}, 300)).IsFaulted());
  EXPECT_EQ(provider->Requests,
            (std::vector<std::string>{"640x640 300 0 90", "640x640 390 0 90", "640x640 480 0 90", "640x640 570 0 90",
                                      "640x640 300 90 90", "640x640 300 -90 90"}));
  const TexturePtr cube = material->GetTexture("_Cube");
  EXPECT_TRUE(cube);

  provider->Requests.clear();
  provider->PictureCount = 3;
  EXPECT_TRUE(Run(visualizer.CreateStreetViewVisualization({51.5, -0.1}, 0)).IsFaulted());
  EXPECT_EQ(provider->Requests.size(), 4u);
  EXPECT_EQ(material->GetTexture("_Cube"), cube);

  provider->Requests.clear();
  provider->FailureCount = 2;
  provider->PictureCount = 8;
  const auto& notifications = Owner->Object().Add<TestNotificationManager>();
  auto loadingSign = std::make_shared<int>();
  const std::weak_ptr<int> weakSign = loadingSign;
  const Task<> retriedTask(visualizer.CreateStreetViewVisualization({51.5, -0.1}, 0, std::move(loadingSign)));
  RunCoroutine(retriedTask, *Owner);
  Wait(5);
  EXPECT_TRUE(weakSign.expired());
  EXPECT_EQ(notifications.Texts, std::vector{Localise("StreetView/late")});
  EXPECT_FALSE(retriedTask.IsCompleted());
  Wait(30);
  EXPECT_TRUE(retriedTask.IsCompleted() && !retriedTask.IsFaulted());
  EXPECT_NE(material->GetTexture("_Cube"), cube);
}

// The widgets must not cover the middle of the screen, where the distance of the object under the cursor is displayed.
TEST_F(PlomTest, HeightSliderDoesNotCoverDistance) {
  const auto screen = Instantiate(BuildStreetViewHeightAdjustment, "Height");
  auto& adjustment = *screen->Get<StreetViewHeightAdjustmentController>();
  std::vector<float> reportedAdjustments;
  adjustment.OnHeightAdjustmentDone.AddListener(&*Owner,
                                                [&](float centimetres) { reportedAdjustments.push_back(centimetres); });
  adjustment.Initialize(250, MeasurementSystem::Metric);
  PaintCanvases();
  const Rectangle scale = RectOf(adjustment.HeightSlider->Object()).ScreenRectangle(),
                  label = RectOf(adjustment.HeightLabel->Object()).ScreenRectangle();
  EXPECT_LT(label.Maximum.y, scale.Minimum.y);
  EXPECT_LT(scale.Maximum.y, ScreenSize().y / 2 - 60);
  adjustment.HeightSlider->SetSliderValue(260);
  EXPECT_EQ(reportedAdjustments, std::vector{10.0f});
  EXPECT_EQ(adjustment.HeightLabel->Text(), "260CM");
}

}  // namespace
}  // namespace plom
