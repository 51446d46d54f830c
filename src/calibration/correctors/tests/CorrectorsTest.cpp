#include "GnssDataExtensions.h"
#include "LocationCorrectorsOrchestrator.h"
#include "SceneExtensions.h"
#include "VectorExtensions.h"
#include "WalkRig.h"

namespace plom {
namespace {

// Surfaces that tracking has found: the floor below the camera, and the street around it.
struct Floor : Component, ISpatialIntersectionDetector {
  std::optional<float> Height = 0.0f, Street;
  float Reach = 100;  // radius of the floor around the camera, in metres
  std::optional<Vector3> GetIntersection(const Vector3& origin, const Vector3&) const override {
    const auto found = glm::distance(SkipY(origin), SkipY(MainCamera().Position())) < Reach ? Height : Street;
    return found && *found < origin.y ? std::optional(Vector3(origin.x, *found, origin.z)) : std::nullopt;
  }
  void StopIntersectionVisualization() override {}
  void StartIntersectionVisualization() override {}
};
// A scene with flat terrain, at the height of the landscape root.
struct FlatScene : SceneManager {
  using SceneManager::SceneManager;
  float ApplyMeasuredGround(float metresBelowCamera) override { return GetVerticalDrift(metresBelowCamera); }
  float GetVerticalDrift(float expectedHeightMetres) const override {
    return MainCamera().Position().y - expectedHeightMetres - GetLandscapeRelatedRootContainer().Position().y;
  }
};

class CorrectorsTest : public WalkTest {
 protected:
  // The scene's origin is far away and far north, so its axes differ from the user's.
  CorrectorsTest() {
    Location->UpdateOriginLocation(GeoCoordinate(69.65, 18.96));
    Scene->RotateSceneRootAround(Vector3(0), UP, 30);
    CameraObject->SetPosition({2000, 1.5f, 300});
  }
  void Move(double seconds, float metresASecond) {
    for (; seconds > 0; seconds -= Rig.FRAME_SECONDS) {
      CameraObject->Translate(RIGHT * metresASecond * static_cast<float>(Rig.FRAME_SECONDS));
      Rig.RunFrames();
    }
  }
  // A fix that is this far north of the user's position in the scene.
  GnssData FixOff(double metres, std::optional<double> altitude = {}) const {
    const GeoCoordinate user = Location->GetUserLocation();
    const Geodetic place = GpsUtils::EnuToGeodetic({0, metres, 0}, user.Latitude, user.Longitude, 0);
    return Receiver::FixAt({place.Latitude, place.Longitude, altitude}, CurrentClock().UtcNow());
  }
  static constexpr float WALKING = 1.3f;  // metres per second
};

TEST_F(CorrectorsTest, CorrectsPositionUnlessErrorIsSmall) {
  const int radius = Scene->GetPlacemarksLoadingRadius();
  for (const auto& [speed, error, isCorrected] : std::initializer_list<std::tuple<float, double, bool>>{
           {0, 0.03, false}, {0, 0.05, true}, {WALKING, 0.05, false}, {WALKING, 0.12, true}, {0, radius + 1, true}}) {
    SCOPED_TRACE(Format("{0} m at {1} m/s", error, speed));
    PositionCorrector corrector(Machine, &*Location, &*Scene, &*Time);
    int corrections = 0, confirmations = 0;
    std::optional<GeoCoordinate> reloadAt;
    const auto counting = corrector.PositionCorrected.Subscribe([&] { ++corrections; });
    const auto confirming = corrector.PositionMeasured.Subscribe([&] { ++confirmations; });
    const auto reloading =
        corrector.ReloadSceneRequested.Subscribe([&](const GeoCoordinate& place) { reloadAt = place; });
    Move(1.5, speed);
    const GnssData fix = FixOff(error);
    const Vector3 rootPosition = Scene->GetSceneRootPosition();
    corrector.Correct(fix, 1, true, PositionCorrectionMode::Hybrid);
    EXPECT_EQ(corrections, isCorrected);
    if (error > radius) {
      ASSERT_TRUE(reloadAt);
      EXPECT_LT(GeoCoordinate::Distance(*reloadAt, ToGeoCoordinate(fix)), 1e-3);
    }
    EXPECT_EQ(confirmations, !reloadAt);  // the far scene must be reloaded first
    const bool isMoved = isCorrected && !reloadAt;
    EXPECT_EQ(Scene->GetSceneRootPosition() != rootPosition, isMoved);
    if (isMoved) {
      EXPECT_LT(GeoCoordinate::Distance(Location->GetUserLocation(), ToGeoCoordinate(fix)), 1e-3);
    }
  }
}

TEST_F(CorrectorsTest, ReceiverMovesCameraWhileTrackingIsLost) {
  const auto session = SceneObject::Create("Session");
  CameraObject->SetParent(&*session);
  PositionCorrector corrector(Machine, &*Location, &*Scene, &*Time);
  Move(1.5, 0);
  const Vector3 rootPosition = Scene->GetSceneRootPosition();
  const GnssData fix = FixOff(4);
  const auto error = [&] { return GeoCoordinate::Distance(Location->GetUserLocation(), ToGeoCoordinate(fix)); };
  auto& ar = dynamic_cast<TestAr&>(*CurrentPhone().Ar);
  ar.TrackingState = ArTrackingState::SessionInitializing;
  Rig.RunFrames(2);
  corrector.Correct(fix, 1, true, PositionCorrectionMode::Hybrid);
  EXPECT_LT(error(), 1e-3);
  CameraObject->Translate(session->Position());  // tracking has measured the path
  ar.TrackingState = ArTrackingState::SessionTracking;
  Rig.RunFrames(2);
  EXPECT_LT(error(), 1e-3);
  EXPECT_EQ(session->Position(), Vector3(0));
  EXPECT_EQ(Scene->GetSceneRootPosition(), rootPosition);
}

TEST_F(CorrectorsTest, UsesPoleDirectionAtTimeOfFix) {
  Antenna->UpdateAntennaConfiguration(AntennaPlacement::Pole, {0, 0, 1});
  PositionCorrector corrector(Machine, &*Location, &*Scene, &*Time);
  int corrections = 0;
  const auto counting = corrector.PositionCorrected.Subscribe([&] { ++corrections; });
  Move(1.5, 0);
  const GeoCoordinate user = Location->GetUserLocation();
  const double ahead = glm::radians(Location->GetUserRotation());
  const Geodetic antenna =
      GpsUtils::EnuToGeodetic({std::sin(ahead), std::cos(ahead), 0}, user.Latitude, user.Longitude, 0);
  const GnssData fix = Receiver::FixAt({antenna.Latitude, antenna.Longitude}, CurrentClock().UtcNow());
  Rig.RunFrames(4);
  CameraObject->SetEuler({0, CameraObject->Euler().y + 90, 0});
  Rig.Wait(0.3);
  corrector.Correct(fix, 1, true, PositionCorrectionMode::Hybrid);  // the fix arrives late
  EXPECT_EQ(corrections, 0);
}

TEST_F(CorrectorsTest, CorrectionModeDecidesWhenCorrectionIsDue) {
  using enum PositionCorrectionMode;
  const struct {
    PositionCorrectionMode Mode;
    float Speed;
    double Seconds;  // since the last correction
    bool IsDue;
  } cases[]{{Hybrid, WALKING, 0.5, false}, {Hybrid, WALKING, 1.2, true},  {Hybrid, 0, 0.2, true},
            {Hybrid, 5, 0.5, false},       {Always, WALKING, 0.5, false}, {Always, WALKING, 1.2, true},
            {Always, 5, 0.5, true},        {Stay, WALKING, 1.2, false},   {Stay, 0, 1.2, true}};
  for (const auto& [mode, speed, seconds, isDue] : cases) {
    SCOPED_TRACE(Format("{0}, {1} m/s, {2} s", mode, speed, seconds));
    PositionCorrector corrector(Machine, &*Location, &*Scene, &*Time);
    int corrections = 0;
    const auto counting = corrector.PositionCorrected.Subscribe([&] { ++corrections; });
    Move(1.5, speed);
    corrector.Correct(FixOff(1), 1, true, Always);
    Move(seconds, speed);
    corrector.Correct(FixOff(1), 1, true, mode);
    EXPECT_EQ(corrections, isDue ? 2 : 1);
  }
}

// Under trees, fixes may be poor. If a receiver reports no accuracy, it may be accurate, so its fixes are always used.
TEST_F(CorrectorsTest, IgnoresPoorFixAfterBetterOne) {
  const struct {
    const char* What;
    double Error, Accuracy;  // of the second fix, in metres
    float MovedByHand;
    bool IsEstimated, IsCorrected;
  } cases[]{{"poor", 0.9, 0.3, 0, false, false},
            {"contradicts the scene", 1.3, 0.3, 0, false, true},
            {"accurate", 0.3, 0.1, 0, false, true},
            {"scene was moved by the user", 0, 0.3, 0.9f, false, true},
            {"accuracy is estimated", 0.9, 4, 0, true, true}};
  for (const auto& [what, error, accuracy, movedByHand, isEstimated, isCorrected] : cases) {
    SCOPED_TRACE(what);
    PositionCorrector corrector(Machine, &*Location, &*Scene, &*Time);
    int corrections = 0;
    const auto correct = [&](double metres, double accuracy) {
      Move(1.5, 0);
      GnssData fix = FixOff(metres);
      fix.MetaInfo.HorizontalAccuracy = accuracy;
      fix.MetaInfo.IsEstimatedAccuracy = isEstimated;
      corrector.Correct(fix, 1, true, PositionCorrectionMode::Always);
    };
    correct(1, isEstimated ? 3.5 : 0.02);
    const GeoCoordinate user = Location->GetUserLocation();
    Scene->TranslateSceneRoot(RIGHT * movedByHand, true);
    const auto counting = corrector.PositionCorrected.Subscribe([&] { ++corrections; });
    correct(movedByHand > 0 ? GeoCoordinate::Distance(user, Location->GetUserLocation()) : error, accuracy);
    EXPECT_EQ(corrections, isCorrected);
  }
}

TEST_F(CorrectorsTest, ReceiverHeightMovesEllipsoidalObjects) {
  GnssHeightCorrector corrector(Machine, &*Location, &*Scene, &*Time);
  int corrections = 0;
  const auto counting = corrector.HeightCorrected.Subscribe([&] { ++corrections; });
  const auto height = [&] { return Scene->GetEllipsoidalHeightOfThePoint(CameraObject->Position(), -1); };
  const struct {
    std::optional<double> Error;
    double Accuracy;
    bool IsLifted;
  } cases[]{
      {{}, 0.02, false}, {0.03, 0.02, false}, {0.05, 0.02, true}, {-46, 0.02, true}, {1.5, 0.5, false}};  // poor fix
  for (const auto& [error, accuracy, isLifted] : cases) {
    Move(1.5, 0);
    const double heightBefore = height();
    GnssData fix = FixOff(0, error ? std::optional(heightBefore + *error) : std::nullopt);
    fix.MetaInfo.VerticalAccuracy = accuracy;
    corrector.Correct(fix, 1, true, PositionCorrectionMode::Always);
    EXPECT_EQ(std::exchange(corrections, 0), isLifted);
    EXPECT_NEAR(height(), isLifted ? *fix.Altitude : heightBefore, 1e-4);
  }
}

TEST_F(CorrectorsTest, MeasuredFloorCorrectsSceneHeight) {
  const auto scene = Ref<FlatScene>(&Owner->Object().Add<FlatScene>(nullptr));
  const auto floor = Ref<Floor>(&Owner->Object().Add<Floor>());
  ArHeightCorrector corrector(&*floor, &*Location, &*scene);
  std::vector<float> heights;
  const auto listening = corrector.HeightCorrected.Subscribe([&](float height) { heights.push_back(height); });
  const auto terrain = [&] { return scene->GetLandscapeRelatedRootContainer().Position().y; };

  floor->Height.reset();
  corrector.Correct();
  floor->Height = 0.04f;  // too small to be corrected
  for (int i = 0; i < 3; ++i) corrector.Correct();
  EXPECT_EQ(Rig.LogCount("AR height detected, height is 1.46"), 1);
  Rig.Wait(0.7);
  EXPECT_NEAR(Location->GetUserHeight(), 1.46f, 1e-4f);
  EXPECT_EQ(terrain(), 0);

  floor->Height = 0.3f;
  corrector.Correct();
  Rig.RunFrames(2);
  EXPECT_GT(terrain(), 0);
  EXPECT_LT(terrain(), 0.3f);
  EXPECT_TRUE(heights.empty());
  floor->Height = 0.45f;
  corrector.Correct();  // ignored, as the user has not walked on
  EXPECT_NEAR(Location->GetUserHeight(), 1.2f, 1e-4f);
  CameraObject->Translate(RIGHT * 2.1f);
  corrector.Correct();  // called while the scene is still moving
  Rig.Wait(0.7);
  EXPECT_NEAR(terrain(), 0.45f, 1e-4f);
  ASSERT_EQ(heights.size(), 1u);
  EXPECT_NEAR(heights[0], 1.05f, 1e-4f);
}

TEST_F(CorrectorsTest, TrenchOrTableIsNotTheGround) {
  const auto scene = Ref<FlatScene>(&Owner->Object().Add<FlatScene>(nullptr));
  const auto floor = Ref<Floor>(&Owner->Object().Add<Floor>());
  ArHeightCorrector corrector(&*floor, &*Location, &*scene);
  constexpr float NARROW = 1, WIDE = 100;  // metres
  const struct {
    const char* What;
    float Distance, Phone, Floor, Reach;  // metres; Phone and Floor are above the street
    std::optional<float> Street;          // empty if tracking has not found it
    float Terrain;
  } steps[]{{"on the street", 2, 1.5f, 0, WIDE, 0, 0},
            {"along a trench", 6, 1.5f, -1.2f, NARROW, 0, 0},
            {"farther along it", 6, 1.5f, -1.2f, NARROW, 0, 0},
            {"in it", 0, 0.3f, -1.2f, NARROW, 0, 0},
            {"crouching", 0, -0.7f, -1.2f, NARROW, 0, 0},
            {"out of it, where the street rises", 1, 1.8f, 0.3f, WIDE, 0.3f, 0.3f},
            {"over a table", 2, 1.7f, 1.05f, NARROW, 0.3f, 0.3f},
            {"up some stairs", 1, 2.7f, 1.2f, WIDE, 0.3f, 1.2f},
            {"at their foot", 1, 1.8f, 0.3f, WIDE, 0.3f, 0.3f},
            {"into a van", 1, 2.8f, 1.3f, NARROW, {}, 0.3f},
            {"out of it, where little is known", 1, 1.8f, 0.3f, NARROW, {}, 0.3f}};
  for (const auto& step : steps) {
    SCOPED_TRACE(step.What);
    CameraObject->SetPosition({CameraObject->Position().x + step.Distance, step.Phone, CameraObject->Position().z});
    floor->Height = step.Floor;
    floor->Reach = step.Reach;
    floor->Street = step.Street;
    corrector.Correct();
    Rig.RunFrames(20);
    EXPECT_NEAR(scene->GetLandscapeRelatedRootContainer().Position().y, step.Terrain, 1e-4f);
  }
}

// The user unlocks the phone in a trench. Tracking has a new origin, and has to find the street again.
TEST_F(CorrectorsTest, FindsStreetAfterUnlockingInTrench) {
  const auto scene = Ref<FlatScene>(&Owner->Object().Add<FlatScene>(nullptr));
  const auto floor = Ref<Floor>(&Owner->Object().Add<Floor>());
  ArHeightCorrector corrector(&*floor, &*Location, &*scene);
  corrector.Correct();
  corrector.Reset();
  floor->Reach = 1;
  floor->Height = 1.47f;
  corrector.Correct();  // the user has put the phone down
  EXPECT_NEAR(Location->GetUserHeight(), 1.5f, 1e-4f);
  CameraObject->SetPosition({CameraObject->Position().x, 3, CameraObject->Position().z});
  floor->Height = 2;
  for (const auto& [street, height] : {std::pair(std::optional<float>(), 1.0f), {3.2f, -0.2f}}) {
    floor->Street = street;
    corrector.Correct();
    Rig.RunFrames(20);
    EXPECT_NEAR(CameraObject->Position().y - scene->GetLandscapeRelatedRootContainer().Position().y, height, 1e-4f);
    EXPECT_NEAR(Location->GetUserHeight(), height, 1e-4f);
  }
  EXPECT_NEAR(corrector.MeasureHeight()->AboveFloor, 1, 1e-4f);
}

// The user has climbed into a trench since the calibration. With a new origin, the trench's floor counts as the ground.
TEST_F(CorrectorsTest, SceneHeightIsInvalidAfterNewOrigin) {
  const auto floor = Ref<Floor>(&Owner->Object().Add<Floor>());
  const auto correctors =
      CorrectorsOrchestratorFactory::Create(&*Gnss, Machine, Antenna, &*Location, &*Scene, &*Time, &*floor);
  Location->SetUserHeight(0);
  CameraObject->SetPosition({0, 0.3f, 0});
  floor->Height = -1.2f;
  floor->Reach = 1;
  const auto& tracking = SingletonOf<TrackingWatch>();
  correctors->Calibrated();
  for (const auto& [news, height] :
       {std::pair(&tracking.RelocalisationFailed, 0.3f), {&tracking.OriginChanged, 1.5f}}) {
    news->Invoke();
    EXPECT_NEAR(correctors->MeasureHeight()->AboveGround, height, 1e-4f);
  }
}

// The camera suddenly moves sideways: tracking corrects its map, or the user jumps. This must not rotate the scene.
TEST_F(CorrectorsTest, TrackingJumpsDoNotRotateScene) {
  constexpr double FRAME_SECONDS = 1.0 / 15;
  const auto correctors = CorrectorsOrchestratorFactory::Create(&*Gnss, Machine, Antenna, &*Location, &*Scene, &*Time,
                                                                &Owner->Object().GetOrAdd<Floor>());
  int corrections = 0;
  const auto listening = correctors->OnDirectionCorrected.Subscribe([&](double, const GnssData&) { ++corrections; });
  correctors->Start();
  correctors->Resume();
  const std::string straight = "walk 20 17.32 10 60\n";
  const std::string withJump = "walk 7 6.06 3.5 60\nwalk 7.2 7.08 3.74 60\nwalk 22.2 23.97 13.49 60\n";
  for (const std::string& walk : {straight, withJump}) {
    SCOPED_TRACE(walk);
    corrections = 0;
    Begin("site 51.5 -0.12 40\nwalk 0 0 0 60\n" + walk + "gnss \"Rover\" 0.01 0.3 1\n");
    Rig.Wait(7, FRAME_SECONDS);
    if (walk == straight) CameraObject->Get<Tracking>()->Ar->Jump({0.3f, 0, 0.3f});
    for (double seconds = 9; seconds > 0; seconds -= FRAME_SECONDS) {
      Rig.RunFrames(1, FRAME_SECONDS);
      ASSERT_LT(std::abs(HeadingError()), 1);
    }
    EXPECT_GT(corrections, 2);
  }
}

TEST_F(CorrectorsTest, MeasuresGroundAtOnceAfterPoleIsRemoved) {
  const auto scene = Ref<FlatScene>(&Owner->Object().Add<FlatScene>(nullptr));
  const auto floor = Ref<Floor>(&Owner->Object().Add<Floor>());
  Gnss->Mode = GnssMode::Internal;
  const auto correctors =
      CorrectorsOrchestratorFactory::Create(&*Gnss, Machine, Antenna, &*Location, &*scene, &*Time, &*floor);
  correctors->Start();
  correctors->Resume();
  const struct {
    const char* What;
    bool IsMeasured;
    float Floor, Terrain;  // metres
  } steps[]{{"at first", true, 0.3f, 0.3f},
            {"before the user has walked on", true, 0.5f, 0.3f},
            {"on a pole", false, 0.6f, 0.3f},
            {"after it", true, 0.6f, 0.6f}};
  for (const auto& step : steps) {
    SCOPED_TRACE(step.What);
    if (correctors->IsArHeightCorrectionEnabled() != step.IsMeasured)
      correctors->OnAutoVerticalDriftAdjustmentEnabledChanged(step.IsMeasured);
    floor->Height = step.Floor;
    Rig.Wait(2.5);
    EXPECT_NEAR(scene->GetLandscapeRelatedRootContainer().Position().y, step.Terrain, 1e-4f);
  }
}

// Counts the corrections during six seconds of a walk. The scene is rotated, and tracking drifts.
TEST_F(CorrectorsTest, CallsOnlyEnabledCorrectors) {
  struct Counts {
    int Position = 0, Direction = 0, Height = 0;
    bool HasMeasuredFloor = false;
  };
  const auto walk = [&](const std::function<void(LocationCorrectorsOrchestrator&, DebugState&)>& prepare) {
    Gnss->Mode = GnssMode::ExternalOnly;
    Gnss->Status = GnssStatus::ConnectedExternal;
    Location->SetUserHeight(1);
    const auto correctors = CorrectorsOrchestratorFactory::Create(&*Gnss, Machine, Antenna, &*Location, &*Scene, &*Time,
                                                                  &Owner->Object().GetOrAdd<Floor>());
    Counts counts;
    const std::vector<Subscription> listening{
        correctors->OnPositionCorrected.Subscribe([&] { ++counts.Position; }),
        correctors->OnDirectionCorrected.Subscribe([&](double, const GnssData&) { ++counts.Direction; }),
        correctors->OnGnssHeightCorrected.Subscribe([&] { ++counts.Height; })};
    const auto state = std::make_shared<DebugState>();
    correctors->ChangeState(state);
    correctors->InitHeightCorrectionState(true, true);
    correctors->Start();
    correctors->Resume();
    prepare(*correctors, *state);
    Begin("site 51.5 -0.12 40\nwalk 0 0 0 90\nwalk 20 26 0 90\nar-drift 0.3 0 0.1\ngnss \"Rover\" 0.01 0.2 10\n");
    Scene->RotateSceneRootAround(CameraObject->Position(), UP, 8);
    Rig.Wait(6);
    counts.HasMeasuredFloor = Location->GetUserHeight() != 1;
    return counts;
  };

  const Counts usualCounts = walk([](auto&, auto&) {});
  EXPECT_GE(usualCounts.Position, 3);  // a rotation may have corrected the position, too
  EXPECT_LE(usualCounts.Position, 6);
  EXPECT_GE(usualCounts.Direction, 1);
  EXPECT_GE(usualCounts.Height, 4);
  EXPECT_TRUE(usualCounts.HasMeasuredFloor);

  const Counts paused = walk([](auto& correctors, auto&) { correctors.Pause(); });
  EXPECT_EQ(paused.Position + paused.Direction + paused.Height, 0);
  EXPECT_FALSE(paused.HasMeasuredFloor);

  for (const auto& [mode, status] : {std::pair(GnssMode::Internal, GnssStatus::ConnectedInternal),
                                     std::pair(GnssMode::ExternalOnly, GnssStatus::Disconnected)}) {
    const Counts caseCounts = walk([&, mode = mode, status = status](auto&, auto&) {
      Gnss->Mode = mode;
      Gnss->Status = status;
    });
    EXPECT_EQ(caseCounts.Position + caseCounts.Direction + caseCounts.Height, 0);
    EXPECT_TRUE(caseCounts.HasMeasuredFloor);
  }

  const Counts chosenCounts = walk([](auto& correctors, DebugState& state) {
    correctors.InitHeightCorrectionState(false, false);
    state.PositionCorrectionTimingSeconds = 0;  // 0: corrects with each fix
    state.IsDirectionCorrectionEnabled = false;
  });
  EXPECT_GT(chosenCounts.Position, 10);
  EXPECT_EQ(chosenCounts.Direction + chosenCounts.Height, 0);
  EXPECT_FALSE(chosenCounts.HasMeasuredFloor);
}

// A receiver that does not move may report its position only once. The next correction must use this fix.
TEST_F(CorrectorsTest, UsesFixesBetweenTwoCorrections) {
  const auto correctors = CorrectorsOrchestratorFactory::Create(&*Gnss, Machine, Antenna, &*Location, &*Scene, &*Time,
                                                                &Owner->Object().GetOrAdd<Floor>());
  correctors->Start();
  correctors->Resume();
  const auto correctsAfterReceiving = [&](double metres) {
    Gnss->Fix = FixOff(metres);
    const GeoCoordinate place = ToGeoCoordinate(Gnss->Fix).IgnoreAltitude();
    Move(3, 0);
    return GeoCoordinate::Distance(Location->GetUserLocation().IgnoreAltitude(), place) < 0.02;
  };
  Gnss->Status = GnssStatus::Disconnected;
  Move(3.3, 0);
  Gnss->Status = GnssStatus::ConnectedExternal;
  EXPECT_TRUE(correctsAfterReceiving(10));

  // After a jump or a new origin, the next fix is used even at the same position.
  const GeoCoordinate place = ToGeoCoordinate(Gnss->Fix);
  const auto error = [&] { return GeoCoordinate::Distance(Location->GetUserLocation(), place); };
  for (const float metres : {0.4f, 5.0f}) {
    CameraObject->Translate({metres, 0, 0});
    Move(2, 0);
    EXPECT_NEAR(error(), metres, 0.1);
    if (metres > 1) CurrentPhone().Ar->OriginChanged.Invoke();
    Move(1.1, 0);  // so that the next fix is measured after the jump
    Gnss->Fix = Receiver::FixAt(place, CurrentClock().UtcNow());
    Move(3, 0);
    EXPECT_LT(error(), 0.02);
  }

  // The user walks on below a bridge, and returns from another screen. The last fix must not be used again.
  const Vector3 scene = Scene->GetSceneRootPosition();
  for (const double seconds : {8, 12}) {
    Move(seconds, WALKING);
    correctors->Pause();
    correctors->Resume();
    Move(2, 0);
    EXPECT_EQ(Scene->GetSceneRootPosition(), scene) << seconds;
  }
}

}  // namespace
}  // namespace plom
