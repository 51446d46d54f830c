#include "AntennaOffsetDetector.h"
#include "Camera.h"
#include "GnssDataExtensions.h"
#include "GnssRig.h"
#include "GpsUtils.h"
#include "NtpProvider.h"
#include "PhoneLocator.h"
#include "PlomGeoidUndulationDetector.h"
#include "TestAr.h"
#include "TestRoot.h"
#include "TimeMachine.h"
#include "TrackingWatch.h"

namespace plom {
namespace {

constexpr double METRE_IN_DEGREES = 1 / 111249.0;  // approximate degrees of latitude near 51.5°

UtcTime ParseTime(const char* text) { return *ParseIsoTime(text); }

TEST(FixTime, UsesDateNearestToNow) {
  const std::vector<std::tuple<const char*, int, const char*>> cases{
      {"2024-03-10T00:30:00Z", 23 * 60 + 45, "2024-03-09T23:45:00Z"},
      {"2024-03-10T23:30:00Z", 10, "2024-03-11T00:10:00Z"},
      {"2024-03-10T12:00:00Z", 12 * 60 + 40, "2024-03-10T12:40:00Z"},
      {"2024-03-10T12:00:00Z", 9 * 60, "2024-03-10T09:00:00Z"},
      {"2024-03-10T01:00:00Z", 22 * 60, "2024-03-09T22:00:00Z"}};
  for (const auto& [currentTime, minutesOfDay, expectedFixTime] : cases)
    EXPECT_EQ(FormFixTime(ParseTime(currentTime), std::chrono::minutes(minutesOfDay)), ParseTime(expectedFixTime));
}

struct TestPoseBuffer : IUserPositionAndRotationBuffer {
  void StartBuffering() override {}
  void StopBuffering() override {}
  const std::deque<PoseSample>& GetBuffer() const override { return Poses; }
  PoseSample GetCurrentValue() const override { return CurrentPose; }
  std::deque<PoseSample> Poses;
  PoseSample CurrentPose;
};

class PhoneLocatorTest : public GnssTest {
 protected:
  PhoneLocatorTest() : SceneRoot(&SceneObject::Create("Root")->Add<TestRoot>()) {}
  Ref<TestRoot> SceneRoot;
};

TEST_F(PhoneLocatorTest, TimeMachineInterpolatesPoses) {
  const auto poseBuffer = std::make_shared<TestPoseBuffer>();
  const TimeMachine timeMachine(poseBuffer);
  const UtcTime startTime = ParseTime("2024-05-01T10:00:10Z");
  const auto timeAfterStart = [&](int milliseconds) { return startTime + std::chrono::milliseconds(milliseconds); };
  EXPECT_FALSE(timeMachine.GetPositionAndRotationAtTime(startTime));
  poseBuffer->Poses = {{startTime, {{0, 0, 0}, {0, 350, 10}}}, {timeAfterStart(100), {{1, 0, 0}, {0, 10, 350}}}};
  poseBuffer->CurrentPose = {timeAfterStart(150), {{2, 0, 0}, {0, 10, 350}}};
  EXPECT_NEAR(timeMachine.GetPositionAndRotationAtTime(timeAfterStart(40))->Position.x, 0.4, 1e-6);
  EXPECT_EQ(timeMachine.GetPositionAndRotationAtTime(timeAfterStart(50))->Rotation, Vector3(0, 360, 0));
  EXPECT_NEAR(timeMachine.GetPositionAndRotationAtTime(timeAfterStart(125))->Position.x, 1.5, 1e-6);
  EXPECT_EQ(timeMachine.GetPositionAndRotationAtTime(startTime)->Position.x, 0);
  EXPECT_EQ(timeMachine.GetPositionAndRotationAtTime(timeAfterStart(150))->Position.x, 2);
  for (int outsideMilliseconds : {-1, 151})
    EXPECT_FALSE(timeMachine.GetPositionAndRotationAtTime(timeAfterStart(outsideMilliseconds)));
}

TEST_F(PhoneLocatorTest, StoresPosesForFifteenSeconds) {
  SceneObject::Create("DynamicObjects");
  const auto camera = SceneObject::Create("Camera");
  camera->SetTag("MainCamera");
  camera->Add<Camera>();
  CurrentPhone().Ar = std::make_shared<TestAr>();
  camera->Add<TrackingWatch>();
  auto& ntpProvider = camera->Add<TestNtpProvider>();
  ntpProvider.ClockSecondsBehind = 2;
  UserPositionAndRotationBuffer poseBuffer(&ntpProvider);
  poseBuffer.StartBuffering();
  EXPECT_TRUE(poseBuffer.GetBuffer().empty());
  for (int i = 0; i < 600; ++i) {
    camera->Translate({0.1f, 0, 0});
    Rig.RunFrames();
  }
  ASSERT_EQ(poseBuffer.GetBuffer().size(), 150u);
  const auto& [oldest, newest] = std::pair(poseBuffer.GetBuffer().front(), poseBuffer.GetBuffer().back());
  EXPECT_NEAR(SecondsBetween(oldest.first, newest.first), 14.9, 0.1);
  EXPECT_NEAR(SecondsBetween(Rig.Clock().UtcNow(), newest.first), 2, 0.11);
  EXPECT_NEAR(newest.second.Position.x, 60, 0.5);

  ntpProvider.ClockSecondsBehind = -1;  // the server has responded: the stored times must change by three seconds, too
  Rig.RunFrames(4);
  const std::deque<PoseSample>& samples = poseBuffer.GetBuffer();
  EXPECT_TRUE(std::ranges::is_sorted(samples, {}, &PoseSample::first));
  EXPECT_NEAR(SecondsBetween(samples.front().first, samples.back().first), 14.9, 0.1);
  ntpProvider.ClockSecondsBehind = 2;
  Rig.RunFrames(4);
  poseBuffer.StopBuffering();
  poseBuffer.StopBuffering();
  const UtcTime lastSampleTime = samples.back().first;
  Rig.Wait(0.4);
  EXPECT_EQ(samples.back().first, lastSampleTime);
  EXPECT_EQ(EstimateFixTime(CreateFix(51, 1), ntpProvider), Rig.Clock().UtcNow() + std::chrono::seconds(2));
}

// FixAges: how old the fixes seem to be by the phone's clock. The time server has not responded yet, so the smallest
// age shows if the clock is ahead.
TEST_F(PhoneLocatorTest, CorrectsPhoneClockAheadOfReceiver) {
  const struct {
    std::vector<double> FixAges;
    double ExpectedSecondsAhead;
  } cases[]{{{5.2, 5.4, 9}, 5}, {{5.2, 2.9, 5.4}, 0}, {{0.2}, 0}, {{-18}, 0}};
  for (const auto& [fixAges, expectedSecondsAhead] : cases) {
    NtpProvider& ntpProvider = SceneObject::Create("Time")->Add<NtpProvider>();
    const UtcTime arrivalTime = Rig.Clock().UtcNow();
    GnssData fix = CreateFix(51, 1);
    for (const double age : fixAges) {
      const UtcTime fixTime = AddSeconds(arrivalTime, -age);
      fix.CreationTimeUtc = arrivalTime;
      fix.MetaInfo.Gga.FixTime = fixTime - std::chrono::floor<std::chrono::days>(fixTime);
      ntpProvider.OnFix(fix);
    }
    EXPECT_NEAR(SecondsBetween(ntpProvider.ToNetworkTime(arrivalTime), arrivalTime), expectedSecondsAhead, 0.01)
        << fixAges.front();
  }
}

TEST_F(PhoneLocatorTest, SubtractsAntennaOffset) {
  AntennaOffsetDetector antennaOffsetDetector;
  const GeoCoordinate antennaLocation(51.5, -0.12, 10);
  antennaOffsetDetector.UpdateAntennaConfiguration(AntennaPlacement::Pole, {0, 2, 1});
  const GeoCoordinate phoneIfFacingNorth = antennaOffsetDetector.ApplyOffset(antennaLocation, 0);
  EXPECT_NEAR(phoneIfFacingNorth.Latitude - antennaLocation.Latitude, -METRE_IN_DEGREES, METRE_IN_DEGREES * 0.01);
  EXPECT_EQ(phoneIfFacingNorth.Altitude, 8);
  const GeoCoordinate phoneIfFacingEast = antennaOffsetDetector.ApplyOffset(antennaLocation.IgnoreAltitude(), 90);
  EXPECT_NEAR(phoneIfFacingEast.Latitude, antennaLocation.Latitude, METRE_IN_DEGREES * 0.01);
  EXPECT_LT(phoneIfFacingEast.Longitude, antennaLocation.Longitude - METRE_IN_DEGREES);
  EXPECT_FALSE(phoneIfFacingEast.HasAltitude);
  const Vector2d antennaPoint = antennaOffsetDetector.ApplyOffsetToTheDevice({5, 6, 7}, 0);
  EXPECT_EQ(std::tuple(antennaPoint.x, antennaPoint.y, antennaPoint.Altitude), std::tuple(5, 7, 9));
}

// Since the fix, the user has walked 3 m east and turned from north to east. The receiver is a metre in front of the
// user. The scene's heading is not set yet.
TEST_F(PhoneLocatorTest, LocatesPhoneWithoutSceneHeading) {
  const auto camera = SceneObject::Create("Camera");
  camera->SetTag("MainCamera");
  camera->Add<Camera>();
  const auto antennaOffsetDetector = std::make_shared<AntennaOffsetDetector>();
  antennaOffsetDetector->UpdateAntennaConfiguration(AntennaPlacement::Pole, {0, 0, 1});
  const auto poseBuffer = std::make_shared<TestPoseBuffer>();
  CurrentPhone().Ar = std::make_shared<TestAr>();
  camera->Add<TrackingWatch>();
  auto& phoneLocator = camera->Add<PhoneLocator>();
  phoneLocator.Init(&camera->Add<TestNtpProvider>(), std::make_shared<TimeMachine>(poseBuffer), antennaOffsetDetector);
  SceneRoot->Object().SetEuler({0, 200, 0});
  const UtcTime now = CurrentClock().UtcNow(), fixTime = now - std::chrono::seconds(1);
  GnssData fix = CreateFix(51.5, -0.12);
  fix.MetaInfo.Gga.FixTime = fixTime - std::chrono::floor<std::chrono::days>(fixTime);
  for (const float northHeading : {0.0f, 70.0f}) {  // direction of north in the world
    const Vector3 eastDirection = FromEuler({0, northHeading, 0}) * RIGHT;
    poseBuffer->Poses = {{fixTime, {Vector3(0), {0, northHeading, 0}, northHeading}}};
    camera->SetPosition(eastDirection * 3.0f);
    camera->SetEuler({0, northHeading + 90, 0});
    poseBuffer->CurrentPose = {now, {camera->Position(), camera->Euler(), camera->Heading()}};
    const GeoCoordinate phoneLocation = phoneLocator.LocatePhone(fix, 90);
    const Enu phoneOffset =
        GpsUtils::GeodeticToEnu(phoneLocation.Latitude, phoneLocation.Longitude, 0, fix.Latitude, fix.Longitude, 0);
    EXPECT_NEAR(phoneOffset.East, 3, 0.01) << northHeading;
    EXPECT_NEAR(phoneOffset.North, -1, 0.01) << northHeading;
    SceneRoot->Object().SetEuler({0, northHeading, 0});
    const GeoCoordinate antennaLocation = phoneLocator.LocateAntenna(fix, 90);
    const Enu antennaMovement =
        GpsUtils::GeodeticToEnu(antennaLocation.Latitude, antennaLocation.Longitude, 0, fix.Latitude, fix.Longitude, 0);
    EXPECT_NEAR(antennaMovement.East, 4, 0.01) << northHeading;
    EXPECT_NEAR(antennaMovement.North, -1, 0.01) << northHeading;
  }
  fix.MetaInfo.Gga.FixTime.reset();  // without a timestamp, the current heading is used
  const GeoCoordinate phoneLocation = phoneLocator.LocatePhone(fix, 90);
  const Enu phoneOffset =
      GpsUtils::GeodeticToEnu(phoneLocation.Latitude, phoneLocation.Longitude, 0, fix.Latitude, fix.Longitude, 0);
  EXPECT_NEAR(phoneOffset.East, -1, 0.01);
  EXPECT_NEAR(phoneOffset.North, 0, 0.01);
}

struct TestLandscapeApi : ILandscapeApiFacade {
  RoutineOf<float> GetGeoidUndulationAtPoint(const GeoCoordinate&) const override {
    return Respond(++RequestCount, ResponseSeconds, FailsAlways);
  }
  static RoutineOf<float> Respond(int requestNumber, double responseSeconds, bool fails) {
    co_yield Seconds{responseSeconds};
    if (fails) throw std::runtime_error("no answer");
    co_yield static_cast<float>(requestNumber);
  }
  RoutineOf<float> GetOrthometricHeightAtPoint(const std::string&, const GeoCoordinate&,
                                               std::optional<Guid>) const override {
    return {};
  }
  RoutineOf<float> GetEllipsoidalHeightAtPoint(const std::string&, const GeoCoordinate&,
                                               std::optional<Guid>) const override {
    return {};
  }
  RoutineOf<ElevationData> GetElevationDataForBBox(double, double, double, double, int, ElevationType) const override {
    return {};
  }
  RoutineOf<EllipsoidData> GetTileData(const std::string&, TileDataType, std::optional<Guid>,
                                       const std::string&) const override {
    return {};
  }
  mutable int RequestCount = 0;
  double ResponseSeconds = 0.1;
  bool FailsAlways = false;
};

TEST_F(PhoneLocatorTest, RequestsGeoidHeightOncePerPlace) {
  const auto landscapeApi = std::make_shared<TestLandscapeApi>();
  PlomGeoidUndulationDetector undulationDetector(landscapeApi, &*RoutineHost);
  const auto getUndulation = [&](double metresNorth) {
    return ResultOf<double>(undulationDetector.DetectUndulation({51.5 + metresNorth * 1e-5, 0}));
  };
  landscapeApi->ResponseSeconds = 3;  // the caller waits only for a second, but the result is stored when it arrives
  EXPECT_EQ(getUndulation(0), 0);
  Rig.Wait(2.4);
  EXPECT_EQ(getUndulation(5), 1);

  const double startedAt = Rig.Clock().MonotonicSeconds();
  EXPECT_EQ(getUndulation(20), 1);
  EXPECT_LT(Rig.Clock().MonotonicSeconds(), startedAt + 0.1);
  Rig.Wait(3.4);
  EXPECT_EQ(getUndulation(20), 2);

  landscapeApi->FailsAlways = true;  // no network
  landscapeApi->ResponseSeconds = 0.1;
  for (int metres = 100; metres < 200; metres += 20) {
    EXPECT_EQ(getUndulation(metres), 2);
    Rig.Wait(0.4);
  }
  EXPECT_EQ(Rig.LogCount("no answer"), 1);
  landscapeApi->FailsAlways = false;
  EXPECT_EQ(getUndulation(180), 2);
  EXPECT_EQ(landscapeApi->RequestCount, 7);  // after a failure, requests for the same place are paused
  Rig.Wait(10, 1);
  getUndulation(180);
  Rig.Wait(0.4);
  EXPECT_EQ(getUndulation(180), 8);

  SignInWith("");  // no requests after signing out
  EXPECT_EQ(getUndulation(900), 8);
  EXPECT_EQ(landscapeApi->RequestCount, 8);
}

}  // namespace
}  // namespace plom
