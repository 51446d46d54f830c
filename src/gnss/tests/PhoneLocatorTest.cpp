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

constexpr double METRE = 1 / 111249.0;  // approximate degrees of latitude near 51.5°

UtcTime At(const char* text) { return *ParseIsoTime(text); }

TEST(FixTime, IsOnNearestDay) {
  const std::vector<std::tuple<const char*, int, const char*>> cases{
      {"2024-03-10T00:30:00Z", 23 * 60 + 45, "2024-03-09T23:45:00Z"},
      {"2024-03-10T23:30:00Z", 10, "2024-03-11T00:10:00Z"},
      {"2024-03-10T12:00:00Z", 12 * 60 + 40, "2024-03-10T12:40:00Z"},
      {"2024-03-10T12:00:00Z", 9 * 60, "2024-03-10T09:00:00Z"},
      {"2024-03-10T01:00:00Z", 22 * 60, "2024-03-09T22:00:00Z"}};
  for (const auto& [now, minutes, expected] : cases)
    EXPECT_EQ(FormFixTime(At(now), std::chrono::minutes(minutes)), At(expected));
}

struct TestPoseBuffer : IUserPositionAndRotationBuffer {
  void StartBuffering() override {}
  void StopBuffering() override {}
  const std::deque<PoseSample>& GetBuffer() const override { return Poses; }
  PoseSample GetCurrentValue() const override { return Now; }
  std::deque<PoseSample> Poses;
  PoseSample Now;
};

class PhoneLocatorTest : public GnssTest {
 protected:
  PhoneLocatorTest() : SceneRoot(&SceneObject::Create("Root")->Add<TestRoot>()) {}
  Ref<TestRoot> SceneRoot;
};

TEST_F(PhoneLocatorTest, TimeMachineInterpolatesPoses) {
  const auto samples = std::make_shared<TestPoseBuffer>();
  const TimeMachine machine(samples);
  const UtcTime start = At("2024-05-01T10:00:10Z");
  const auto timeAfter = [&](int milliseconds) { return start + std::chrono::milliseconds(milliseconds); };
  EXPECT_FALSE(machine.GetPositionAndRotationAtTime(start));
  samples->Poses = {{start, {{0, 0, 0}, {0, 350, 10}}}, {timeAfter(100), {{1, 0, 0}, {0, 10, 350}}}};
  samples->Now = {timeAfter(150), {{2, 0, 0}, {0, 10, 350}}};
  EXPECT_NEAR(machine.GetPositionAndRotationAtTime(timeAfter(40))->Position.x, 0.4, 1e-6);
  EXPECT_EQ(machine.GetPositionAndRotationAtTime(timeAfter(50))->Rotation, Vector3(0, 360, 0));
  EXPECT_NEAR(machine.GetPositionAndRotationAtTime(timeAfter(125))->Position.x, 1.5, 1e-6);
  EXPECT_EQ(machine.GetPositionAndRotationAtTime(start)->Position.x, 0);
  EXPECT_EQ(machine.GetPositionAndRotationAtTime(timeAfter(150))->Position.x, 2);
  for (int outside : {-1, 151}) EXPECT_FALSE(machine.GetPositionAndRotationAtTime(timeAfter(outside)));
}

TEST_F(PhoneLocatorTest, StoresPosesForFifteenSeconds) {
  SceneObject::Create("DynamicObjects");
  const auto camera = SceneObject::Create("Camera");
  camera->SetTag("MainCamera");
  camera->Add<Camera>();
  CurrentPhone().Ar = std::make_shared<TestAr>();
  camera->Add<TrackingWatch>();
  auto& time = camera->Add<TestNtpProvider>();
  time.SecondsBehind = 2;
  UserPositionAndRotationBuffer buffer(&time);
  buffer.StartBuffering();
  EXPECT_TRUE(buffer.GetBuffer().empty());
  for (int i = 0; i < 600; ++i) {
    camera->Translate({0.1f, 0, 0});
    Rig.RunFrames();
  }
  ASSERT_EQ(buffer.GetBuffer().size(), 150u);
  const auto& [oldest, newest] = std::pair(buffer.GetBuffer().front(), buffer.GetBuffer().back());
  EXPECT_NEAR(SecondsBetween(oldest.first, newest.first), 14.9, 0.1);
  EXPECT_NEAR(SecondsBetween(Rig.Clock().UtcNow(), newest.first), 2, 0.11);
  EXPECT_NEAR(newest.second.Position.x, 60, 0.5);

  time.SecondsBehind = -1;  // the server has responded: the stored times change by three seconds, too
  Rig.RunFrames(4);
  const std::deque<PoseSample>& samples = buffer.GetBuffer();
  EXPECT_TRUE(std::ranges::is_sorted(samples, {}, &PoseSample::first));
  EXPECT_NEAR(SecondsBetween(samples.front().first, samples.back().first), 14.9, 0.1);
  time.SecondsBehind = 2;
  Rig.RunFrames(4);
  buffer.StopBuffering();
  buffer.StopBuffering();
  const UtcTime last = samples.back().first;
  Rig.Wait(0.4);
  EXPECT_EQ(samples.back().first, last);
  EXPECT_EQ(EstimateFixTime(Fix(51, 1), time), Rig.Clock().UtcNow() + std::chrono::seconds(2));
}

// Ages: how old fixes seem to be by the phone's clock, before the time server has responded. The smallest age counts.
TEST_F(PhoneLocatorTest, FixesCorrectClockThatIsAhead) {
  const struct {
    std::vector<double> Ages;
    double SecondsAhead;
  } cases[]{{{5.2, 5.4, 9}, 5}, {{5.2, 2.9, 5.4}, 0}, {{0.2}, 0}, {{-18}, 0}};
  for (const auto& [ages, ahead] : cases) {
    NtpProvider& time = SceneObject::Create("Time")->Add<NtpProvider>();
    const UtcTime arrival = Rig.Clock().UtcNow();
    GnssData fix = Fix(51, 1);
    for (const double age : ages) {
      const UtcTime taken = AddSeconds(arrival, -age);
      fix.CreationTimeUtc = arrival;
      fix.MetaInfo.Gga.FixTime = taken - std::chrono::floor<std::chrono::days>(taken);
      time.OnFix(fix);
    }
    EXPECT_NEAR(SecondsBetween(time.ToNetworkTime(arrival), arrival), ahead, 0.01) << ages.front();
  }
}

TEST_F(PhoneLocatorTest, SubtractsAntennaOffset) {
  AntennaOffsetDetector detector;
  const GeoCoordinate antenna(51.5, -0.12, 10);
  detector.UpdateAntennaConfiguration(AntennaPlacement::Pole, {0, 2, 1});
  const GeoCoordinate facingNorth = detector.ApplyOffset(antenna, 0);
  EXPECT_NEAR(facingNorth.Latitude - antenna.Latitude, -METRE, METRE * 0.01);
  EXPECT_EQ(facingNorth.Altitude, 8);
  const GeoCoordinate facingEast = detector.ApplyOffset(antenna.IgnoreAltitude(), 90);
  EXPECT_NEAR(facingEast.Latitude, antenna.Latitude, METRE * 0.01);
  EXPECT_LT(facingEast.Longitude, antenna.Longitude - METRE);
  EXPECT_FALSE(facingEast.HasAltitude);
  const Vector2d point = detector.ApplyOffsetToTheDevice({5, 6, 7}, 0);
  EXPECT_EQ(std::tuple(point.x, point.y, point.Altitude), std::tuple(5, 7, 9));
}

// Since the fix, the user has walked 3 m east and turned from north to east. The receiver is a metre in front of the
// user. The scene's heading is not set yet.
TEST_F(PhoneLocatorTest, LocatesPhoneWithoutSceneHeading) {
  const auto camera = SceneObject::Create("Camera");
  camera->SetTag("MainCamera");
  camera->Add<Camera>();
  const auto antenna = std::make_shared<AntennaOffsetDetector>();
  antenna->UpdateAntennaConfiguration(AntennaPlacement::Pole, {0, 0, 1});
  const auto samples = std::make_shared<TestPoseBuffer>();
  CurrentPhone().Ar = std::make_shared<TestAr>();
  camera->Add<TrackingWatch>();
  auto& locator = camera->Add<PhoneLocator>();
  locator.Init(&camera->Add<TestNtpProvider>(), std::make_shared<TimeMachine>(samples), antenna);
  SceneRoot->Object().SetEuler({0, 200, 0});
  const UtcTime now = CurrentClock().UtcNow(), fixTime = now - std::chrono::seconds(1);
  GnssData fix = Fix(51.5, -0.12);
  fix.MetaInfo.Gga.FixTime = fixTime - std::chrono::floor<std::chrono::days>(fixTime);
  for (const float north : {0.0f, 70.0f}) {  // direction of north in the world
    const Vector3 east = FromEuler({0, north, 0}) * RIGHT;
    samples->Poses = {{fixTime, {Vector3(0), {0, north, 0}, north}}};
    camera->SetPosition(east * 3.0f);
    camera->SetEuler({0, north + 90, 0});
    samples->Now = {now, {camera->Position(), camera->Euler(), camera->Heading()}};
    const GeoCoordinate phone = locator.LocatePhone(fix, 90);
    const Enu offset = GpsUtils::GeodeticToEnu(phone.Latitude, phone.Longitude, 0, fix.Latitude, fix.Longitude, 0);
    EXPECT_NEAR(offset.East, 3, 0.01) << north;
    EXPECT_NEAR(offset.North, -1, 0.01) << north;
    SceneRoot->Object().SetEuler({0, north, 0});
    const GeoCoordinate there = locator.LocateAntenna(fix, 90);
    const Enu carried = GpsUtils::GeodeticToEnu(there.Latitude, there.Longitude, 0, fix.Latitude, fix.Longitude, 0);
    EXPECT_NEAR(carried.East, 4, 0.01) << north;
    EXPECT_NEAR(carried.North, -1, 0.01) << north;
  }
  fix.MetaInfo.Gga.FixTime.reset();  // without a timestamp, the current heading is used
  const GeoCoordinate phone = locator.LocatePhone(fix, 90);
  const Enu offset = GpsUtils::GeodeticToEnu(phone.Latitude, phone.Longitude, 0, fix.Latitude, fix.Longitude, 0);
  EXPECT_NEAR(offset.East, -1, 0.01);
  EXPECT_NEAR(offset.North, 0, 0.01);
}

struct Landscape : ILandscapeApiFacade {
  RoutineOf<float> GetGeoidUndulationAtPoint(const GeoCoordinate&) const override {
    return Answer(++Requests, Delay, Fails);
  }
  static RoutineOf<float> Answer(int request, double delay, bool fails) {
    co_yield Seconds{delay};
    if (fails) throw std::runtime_error("no answer");
    co_yield static_cast<float>(request);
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
  mutable int Requests = 0;
  double Delay = 0.1;
  bool Fails = false;
};

TEST_F(PhoneLocatorTest, RequestsGeoidHeightOncePerPlace) {
  const auto landscape = std::make_shared<Landscape>();
  PlomGeoidUndulationDetector detector(landscape, &*Owner);
  const auto getUndulation = [&](double metresNorth) {
    return ResultOf<double>(detector.DetectUndulation({51.5 + metresNorth * 1e-5, 0}));
  };
  landscape->Delay = 3;  // the caller waits only for a second, but the result is stored when it arrives
  EXPECT_EQ(getUndulation(0), 0);
  Rig.Wait(2.4);
  EXPECT_EQ(getUndulation(5), 1);

  const double start = Rig.Clock().MonotonicSeconds();
  EXPECT_EQ(getUndulation(20), 1);
  EXPECT_LT(Rig.Clock().MonotonicSeconds(), start + 0.1);
  Rig.Wait(3.4);
  EXPECT_EQ(getUndulation(20), 2);

  landscape->Fails = true;  // no network
  landscape->Delay = 0.1;
  for (int metres = 100; metres < 200; metres += 20) {
    EXPECT_EQ(getUndulation(metres), 2);
    Rig.Wait(0.4);
  }
  EXPECT_EQ(Rig.LogCount("no answer"), 1);
  landscape->Fails = false;
  EXPECT_EQ(getUndulation(180), 2);
  EXPECT_EQ(landscape->Requests, 7);  // after a failure, requests for the same place are paused
  Rig.Wait(10, 1);
  getUndulation(180);
  Rig.Wait(0.4);
  EXPECT_EQ(getUndulation(180), 8);

  SignInWith("");  // no requests after signing out
  EXPECT_EQ(getUndulation(900), 8);
  EXPECT_EQ(landscape->Requests, 8);
}

}  // namespace
}  // namespace plom
