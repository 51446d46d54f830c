#include "../../calibration/correctors/tests/WalkRig.h"
#include "OrganisationTest.h"
#include "StartLocationDetectors.h"

namespace plom {
namespace {

struct Loader : Component, ILoaderController {
  int Busy = 0, Shown = 0;
  void ShowLoader() override { ++Busy, ++Shown; }
  void HideLoader() override { --Busy; }
  void ResetLoaderAfterTimeout() override {}
};

// Answers a while after its routine has ended.
struct LateDetector : Component, ILocationDetector {
  std::optional<DetectedLocation> Answer;
  Routine StartDetection(std::string) override {
    StartTimer("Answer", 1, [this] {
      Answer ? OnLocationDetected.Invoke(*Answer) : OnDetectionFailure.Invoke(ErrorReason("nothing here"));
    });
    co_return;
  }
};

class StartLocationTest : public WalkTest {
 protected:
  // "51.5 ±3" or the reason of a failure.
  std::string Detect(ILocationDetector& detector) {
    std::string outcome;
    const auto finding = detector.OnLocationDetected.Subscribe([&](const DetectedLocation& location) {
      outcome += Format("{0} ±{1}", location.Coordinate.Latitude, location.Accuracy.value_or(-1));
    });
    const auto failing =
        detector.OnDetectionFailure.Subscribe([&](const ErrorReason& reason) { outcome += reason.ErrorMessage; });
    Run(detector.StartDetection("acme"));
    EXPECT_EQ(Overlay->Busy, 0);
    return outcome;
  }
  const Ref<Loader> Overlay = &Owner->Object().Add<Loader>();
};

TEST_F(StartLocationTest, ACoarsePlaceGivesWayToTheDefault) {
  const auto first = std::shared_ptr<LateDetector>(&Owner->Object().Add<LateDetector>(), [](auto*) {});
  struct Default : ILocationDetector {
    Routine StartDetection(std::string) override {
      OnLocationDetected.Invoke({GeoCoordinate(40, 0), 18, 190});
      co_return;
    }
  };
  CombinedLocationDetector detector(first, std::make_shared<Default>());
  const auto at = [](std::optional<double> accuracy) { return DetectedLocation{GeoCoordinate(51.5, 0), 18, accuracy}; };
  for (const auto& [answer, outcome] : std::vector<std::pair<std::optional<DetectedLocation>, const char*>>{
           {at(200), "51.5 ±200"},
           {at(200.5), "40 ±190"},
           {at(3), "51.5 ±3"},
           {{}, "40 ±190"},  // the place of the run before is gone
           {at({}), "40 ±190"}}) {
    first->Answer = answer;
    EXPECT_EQ(Detect(detector), outcome);
  }
}

TEST_F(StartLocationTest, EachSourceTellsWhatItFinds) {
  GnssLocationDetector byFix(&*Overlay);
  EXPECT_EQ(Detect(byFix), "Gnss data isn't valid");
  Gnss->Fix = Receiver::FixAt({51.5, 0.5}, CurrentClock().UtcNow(), 8);
  EXPECT_EQ(Detect(byFix), "51.5 ±8");
  Gnss->Fix.MetaInfo.IsTrusted = false;
  EXPECT_EQ(Detect(byFix), Format("51.5 ±{0}", double(GnssMetaInfo::HORIZONTAL_ACCURACY_STUB)));
  WiFiLocationDetector byWiFi(&*Overlay);
  EXPECT_EQ(Detect(byWiFi), "No points found");
  EXPECT_EQ(DefaultLocationDetector::GetAccuracyFromZoom(18), 190);
  EXPECT_EQ(DefaultLocationDetector::GetAccuracyFromZoom(17), 381);
  EXPECT_EQ(Overlay->Shown, 4);
}

using DefaultPlaceTest = WithOrganisation<StartLocationTest>;

TEST_F(DefaultPlaceTest, IsWhereTheCompanysMapOpens) {
  DefaultLocationDetector detector(&*Overlay);
  EXPECT_EQ(Detect(detector),
            Format("{0} ±{1}", Site.Latitude, DefaultLocationDetector::GetAccuracyFromZoom(Company->DefaultZoom)));
  Server.Fail({.Path = "acme", .Status = 500});
  const std::string failure = Detect(detector);
  EXPECT_FALSE(failure.empty() || failure.find("±") != std::string::npos) << failure;
}

}  // namespace
}  // namespace plom
