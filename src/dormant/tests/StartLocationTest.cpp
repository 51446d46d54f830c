#include "../../calibration/correctors/tests/WalkRig.h"
#include "OrganisationTest.h"
#include "StartLocationDetectors.h"

namespace plom {
namespace {

struct Loader : Component, ILoaderController {
  int OpenCount = 0, ShowCount = 0;
  void ShowLoader() override { ++OpenCount, ++ShowCount; }
  void HideLoader() override { --OpenCount; }
  void ResetLoaderAfterTimeout() override {}
};

// A detector that raises its event one second after its routine has ended.
struct LateDetector : Component, ILocationDetector {
  std::optional<DetectedLocation> Result;
  Routine StartDetection(std::string) override {
    StartTimer("Answer", 1, [this] {
      Result ? OnLocationDetected.Invoke(*Result) : OnDetectionFailure.Invoke(ErrorReason("nothing here"));
    });
    co_return;
  }
};

class StartLocationTest : public WalkTest {
 protected:
  // Returns latitude and accuracy, such as "51.5 ±3", or the reason of a failure.
  std::string Detect(ILocationDetector& detector) {
    std::string outcome;
    const auto locationSubscription = detector.OnLocationDetected.Subscribe([&](const DetectedLocation& location) {
      outcome += Format("{0} ±{1}", location.Coordinate.Latitude, location.Accuracy.value_or(-1));
    });
    const auto failureSubscription =
        detector.OnDetectionFailure.Subscribe([&](const ErrorReason& reason) { outcome += reason.ErrorMessage; });
    Run(detector.StartDetection("acme"));
    EXPECT_EQ(Overlay->OpenCount, 0);
    return outcome;
  }
  const Ref<Loader> Overlay = &Owner->Object().Add<Loader>();
};

TEST_F(StartLocationTest, UsesDefaultIfTheFixIsInaccurate) {
  const auto first = std::shared_ptr<LateDetector>(&Owner->Object().Add<LateDetector>(), [](auto*) {});
  struct Default : ILocationDetector {
    Routine StartDetection(std::string) override {
      OnLocationDetected.Invoke({GeoCoordinate(40, 0), 18, 190});
      co_return;
    }
  };
  CombinedLocationDetector detector(first, std::make_shared<Default>());
  const auto locationWith = [](std::optional<double> accuracy) {
    return DetectedLocation{GeoCoordinate(51.5, 0), 18, accuracy};
  };
  for (const auto& [result, outcome] : std::vector<std::pair<std::optional<DetectedLocation>, const char*>>{
           {locationWith(200), "51.5 ±200"},
           {locationWith(200.5), "40 ±190"},
           {locationWith(3), "51.5 ±3"},
           {{}, "40 ±190"},  // must not use the position of the case above
           {locationWith({}), "40 ±190"}}) {
    first->Result = result;
    EXPECT_EQ(Detect(detector), outcome);
  }
}

TEST_F(StartLocationTest, EachDetectorReportsItsResult) {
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
  EXPECT_EQ(Overlay->ShowCount, 4);
}

using DefaultLocationTest = WithOrganisation<StartLocationTest>;

TEST_F(DefaultLocationTest, IsWhereTheCompanyMapOpens) {
  DefaultLocationDetector detector(&*Overlay);
  EXPECT_EQ(Detect(detector),
            Format("{0} ±{1}", Site.Latitude, DefaultLocationDetector::GetAccuracyFromZoom(Company->DefaultZoom)));
  Server.Fail({.Path = "acme", .Status = 500});
  const std::string failure = Detect(detector);
  EXPECT_FALSE(failure.empty() || failure.find("±") != std::string::npos) << failure;
}

}  // namespace
}  // namespace plom
