/*
 * Tests the loading of a panorama with a simulated server, and the height slider with its label.
 * The first test loads three times with the same material: with success, with a refusal, and with
 * two failures before the pictures arrive. Its steps depend on each other, since the later loads
 * are compared with the texture of the first. The second test checks the layout and the reported
 * change.
 */
#include "StreetViewPanorama.h"

#include "Localisation.h"
#include "PlomTest.h"
#include "Refusal.h"
#include "StreetViewScreens.h"
#include "TestNotificationManager.h"

namespace plom {
namespace {

// Simulates the server's responses. The pictures are smaller than requested.
struct TestPictureProvider : IStreetViewProvider {
  mutable std::vector<std::string> Requests;
  std::size_t AllowedRequestCount = 6;  // further requests are refused
  mutable int PendingFailureCount = 0;  // requests that will fail before the next picture

  // Records the request at the time of the call. The failure itself is thrown inside the coroutine
  // CreateResponse(), so it reaches the loader through the task, as a real one would.
  RoutineOf<std::shared_ptr<Image>> GetStreetViewImage(GeoCoordinate, int width, int height, double heading,
                                                       double pitch, double fov) const override {
    Requests.push_back(Format("{0}x{1} {2} {3} {4}", width, height, heading, pitch, fov));
    // Failures come first, and they count as requests too. Status 0 makes the loader retry, 403 is
    // a refusal. The counter falls below 0 during normal loads, which does no harm, because the
    // test sets it again before it needs failures.
    return CreateResponse(PendingFailureCount-- > 0 ? 0 : Requests.size() <= AllowedRequestCount ? 200 : 403);
  }
  static RoutineOf<std::shared_ptr<Image>> CreateResponse(int status) {
    if (status != 200) throw UnexpectedStatus("There is no picture.", status);
    co_yield std::make_shared<Image>(2, 3, WHITE);
  }
};

// Also checks the directions of the requested pictures, and the retries after failed requests.
TEST_F(PlomTest, KeepsOldPanoramaIfPictureIsMissing) {
  const auto pictureProvider = std::make_shared<TestPictureProvider>();
  const auto panoramaMaterial = std::make_shared<Material>("Panorama");
  const CubemapStreetViewVisualizer visualizer(pictureProvider, panoramaMaterial, 640);
  EXPECT_FALSE(Run(visualizer.CreateStreetViewVisualization({51.5, -0.1}, 300)).IsFaulted());
  EXPECT_EQ(pictureProvider->Requests,
            (std::vector<std::string>{"640x640 300 0 90", "640x640 390 0 90", "640x640 480 0 90", "640x640 570 0 90",
                                      "640x640 300 90 90", "640x640 300 -90 90"}));
  const TexturePtr oldTexture = panoramaMaterial->GetTexture("_Cube");
  EXPECT_TRUE(oldTexture);

  pictureProvider->Requests.clear();
  // Three pictures arrive, and the fourth request is refused. Exactly four requests show that a
  // refusal is not retried.
  pictureProvider->AllowedRequestCount = 3;
  EXPECT_TRUE(Run(visualizer.CreateStreetViewVisualization({51.5, -0.1}, 0)).IsFaulted());
  EXPECT_EQ(pictureProvider->Requests.size(), 4u);
  EXPECT_EQ(panoramaMaterial->GetTexture("_Cube"), oldTexture);

  pictureProvider->Requests.clear();
  pictureProvider->PendingFailureCount = 2;
  // Two failures and six pictures make eight requests. With fewer, the last pictures would be
  // refused.
  pictureProvider->AllowedRequestCount = 8;
  const auto& notifications = RoutineHost->Object().Add<TestNotificationManager>();
  auto loaderToken = std::make_shared<int>();
  // The test gives its own reference away below, so the weak pointer expires as soon as the
  // routine releases the token.
  const std::weak_ptr<int> weakLoaderToken = loaderToken;
  const Task<> loadingTask(visualizer.CreateStreetViewVisualization({51.5, -0.1}, 0, std::move(loaderToken)));
  // Starts the load without waiting for its end, so that the state between the failures and the
  // success can be checked.
  RunCoroutine(loadingTask, *RoutineHost);
  Wait(5);
  EXPECT_TRUE(weakLoaderToken.expired());
  EXPECT_EQ(notifications.Texts, std::vector{Localise("StreetView/late")});
  EXPECT_FALSE(loadingTask.IsCompleted());
  Wait(30);
  EXPECT_TRUE(loadingTask.IsCompleted() && !loadingTask.IsFaulted());
  EXPECT_NE(panoramaMaterial->GetTexture("_Cube"), oldTexture);
}

// The widgets must not cover the middle of the screen, where the distance of the object under the cursor is displayed.
TEST_F(PlomTest, HeightSliderLeavesScreenCentreFree) {
  const auto sliderScreen = Instantiate(BuildStreetViewHeightAdjustment, "Height");
  auto& heightController = *sliderScreen->Get<StreetViewHeightAdjustmentController>();
  std::vector<float> reportedAdjustments;
  heightController.OnHeightAdjustmentDone.AddListener(
      &*RoutineHost, [&](float centimetres) { reportedAdjustments.push_back(centimetres); });
  heightController.Initialize(250, MeasurementSystem::Metric);
  PaintCanvases();
  const Rectangle sliderArea = RectOf(heightController.HeightSlider->Object()).ScreenRectangle(),
                  labelArea = RectOf(heightController.HeightLabel->Object()).ScreenRectangle();
  // Screen coordinates grow upwards, so the label lies below the slider, and the slider ends at
  // least 60 below the centre.
  EXPECT_LT(labelArea.Maximum.y, sliderArea.Minimum.y);
  EXPECT_LT(sliderArea.Maximum.y, ScreenSize().y / 2 - 60);
  // The list must hold one entry, 260 - 250 = 10. This also shows that Initialize() reported
  // nothing.
  heightController.HeightSlider->SetSliderValue(260);
  EXPECT_EQ(reportedAdjustments, std::vector{10.0f});
  EXPECT_EQ(heightController.HeightLabel->Text(), "260CM");
}

}  // namespace
}  // namespace plom
