/*
 * Runs each location detector to its end and compares the reported position or failure as text.
 * RunDetection listens to both events and joins what they report, so a second report would show up
 * in the text. The combined detector gets two fake detectors. The others work with a simulated
 * receiver, the default Wi-Fi scanner or a test server, and a fake loader checks that they close
 * the overlay again.
 */
#include "../../calibration/correctors/tests/WalkRig.h"
#include "OrganisationTest.h"
#include "StartLocationDetectors.h"

namespace plom {
namespace {

// OpenCount returns to 0 only if each ShowLoader has its HideLoader. ShowCount never falls, so it
// tells how often the overlay was shown.
struct FakeLoader : Component, ILoaderController {
  int OpenCount = 0, ShowCount = 0;
  void ShowLoader() override { ++OpenCount, ++ShowCount; }
  void HideLoader() override { --OpenCount; }
  void ResetLoaderAfterTimeout() override {}
};

// A detector that raises its event one second after its routine has ended.
struct LateDetector : Component, ILocationDetector {
  std::optional<DetectedLocation> FoundLocation;
  Routine StartDetection(std::string) override {
    // The routine ends before the answer comes, so a caller that waits only for the routine would
    // miss it.
    StartTimer("Answer", 1, [this] {
      FoundLocation ? OnLocationDetected.Invoke(*FoundLocation)
                    : OnDetectionFailure.Invoke(ErrorReason("nothing here"));
    });
    co_return;
  }
};

class StartLocationTest : public WalkTest {
 protected:
  // Returns latitude and accuracy, such as "51.5 ±3", or the reason of a failure.
  std::string RunDetection(ILocationDetector& detector) {
    std::string outcome;
    const auto locationSubscription = detector.OnLocationDetected.Subscribe([&](const DetectedLocation& location) {
      // A location without an accuracy appears as ±-1.
      outcome += Format("{0} ±{1}", location.Coordinate.Latitude, location.Accuracy.value_or(-1));
    });
    const auto failureSubscription =
        detector.OnDetectionFailure.Subscribe([&](const ErrorReason& reason) { outcome += reason.ErrorMessage; });
    Run(detector.StartDetection("acme"));
    EXPECT_EQ(Loader->OpenCount, 0);
    return outcome;
  }
  const Ref<FakeLoader> Loader = &RoutineHost->Object().Add<FakeLoader>();
};

TEST_F(StartLocationTest, UsesDefaultLocationIfFixIsInaccurate) {
  // The scene owns the component, so the shared pointer gets a deleter that does nothing.
  // Otherwise the detector would be deleted twice.
  const auto gnssDetector = std::shared_ptr<LateDetector>(&RoutineHost->Object().Add<LateDetector>(), [](auto*) {});
  struct DefaultDetector : ILocationDetector {
    Routine StartDetection(std::string) override {
      // Unlike LateDetector, this one reports while its routine still runs, so the combined
      // detector has to cope with both orders.
      OnLocationDetected.Invoke({GeoCoordinate(40, 0), 18, 190});
      co_return;
    }
  };
  CombinedLocationDetector combinedDetector(gnssDetector, std::make_shared<DefaultDetector>());
  const auto locationWithAccuracy = [](std::optional<double> accuracy) {
    return DetectedLocation{GeoCoordinate(51.5, 0), 18, accuracy};
  };
  // The limit itself counts as accurate: 200 keeps the first position, and 200.5 does not. A
  // position without an accuracy is also replaced.
  for (const auto& [gnssResult, expectedOutcome] : std::vector<std::pair<std::optional<DetectedLocation>, const char*>>{
           {locationWithAccuracy(200), "51.5 ±200"},
           {locationWithAccuracy(200.5), "40 ±190"},
           {locationWithAccuracy(3), "51.5 ±3"},
           {{}, "40 ±190"},  // no fix: the fix of the previous case must not be used
           {locationWithAccuracy({}), "40 ±190"}}) {
    gnssDetector->FoundLocation = gnssResult;
    EXPECT_EQ(RunDetection(combinedDetector), expectedOutcome);
  }
}

TEST_F(StartLocationTest, DetectorsReportPositionOrFailure) {
  GnssLocationDetector gnssDetector(&*Loader);
  // The receiver has no fix yet.
  EXPECT_EQ(RunDetection(gnssDetector), "Gnss data isn't valid");
  Gnss->Fix = Receiver::FixAt({51.5, 0.5}, CurrentClock().UtcNow(), 8);
  EXPECT_EQ(RunDetection(gnssDetector), "51.5 ±8");
  Gnss->Fix.MetaInfo.IsTrusted = false;
  // An untrusted fix keeps its position, but a fixed stub replaces its accuracy of 8.
  EXPECT_EQ(RunDetection(gnssDetector), Format("51.5 ±{0}", double(GnssMetaInfo::HORIZONTAL_ACCURACY_STUB)));
  WiFiLocationDetector wiFiDetector(&*Loader);
  // The default scanner finds no access points, which must end as a failure.
  EXPECT_EQ(RunDetection(wiFiDetector), "No points found");
  EXPECT_EQ(DefaultLocationDetector::GetAccuracyFromZoom(18), 190);
  // One zoom level less doubles the width. The result is 381 and not 380, because fractions of a
  // metre are cut off only at the end.
  EXPECT_EQ(DefaultLocationDetector::GetAccuracyFromZoom(17), 381);
  // Three GNSS detections and one by Wi-Fi each show the overlay once.
  EXPECT_EQ(Loader->ShowCount, 4);
}

using DefaultLocationTest = WithOrganisation<StartLocationTest>;

TEST_F(DefaultLocationTest, FindsPositionWhereCompanyMapOpens) {
  DefaultLocationDetector detector(&*Loader);
  EXPECT_EQ(RunDetection(detector),
            Format("{0} ±{1}", Site.Latitude, DefaultLocationDetector::GetAccuracyFromZoom(Company->DefaultZoom)));
  // From here on the server answers the company's path with an error. The detection must then give
  // a reason and no position, which the ± would reveal.
  Server.AddFault({.Path = "acme", .Status = 500});
  const std::string failureText = RunDetection(detector);
  EXPECT_FALSE(failureText.empty() || failureText.find("±") != std::string::npos) << failureText;
}

}  // namespace
}  // namespace plom
