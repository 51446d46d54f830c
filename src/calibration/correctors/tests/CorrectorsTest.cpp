/*
 * Tests the position and height correctors on their own, and the orchestrator with all its
 * correctors, on simulated walks. The fixture rotates the scene and puts the user far from its
 * origin. MoveCamera() lets time pass frame by frame, and FixNorthOfUser() then makes a fix with a
 * known error. FoundSurfaces replaces the surfaces found by tracking, and FlatScene the terrain.
 * Tests of a single corrector call Correct() themselves, while tests that rely on the
 * orchestrator's timer must call Start() and Resume() first.
 */
#include "GnssDataExtensions.h"
#include "LocationCorrectorsOrchestrator.h"
#include "SceneExtensions.h"
#include "VectorExtensions.h"
#include "WalkRig.h"

namespace plom {
namespace {

// Surfaces that tracking has found: the floor below the camera, and the street around it.
struct FoundSurfaces : Component, ISpatialIntersectionDetector {
  // By default, tracking knows one wide floor at height 0 and no street, which suits tests that do
  // not care about the ground.
  std::optional<float> FloorHeight = 0.0f, StreetHeight;
  float FloorRadius = 100;  // radius of the floor around the camera, in metres
  // Ignores the direction and looks straight down. With a radius of 1 m, a ray that starts 0.5 m
  // beside the camera meets the floor, and one that starts 3 m away meets the street.
  std::optional<Vector3> GetIntersection(const Vector3& origin, const Vector3&) const override {
    const auto foundHeight =
        glm::distance(SkipY(origin), SkipY(MainCamera().Position())) < FloorRadius ? FloorHeight : StreetHeight;
    // A surface at or above the ray's origin is not hit. From a height of 0.3 m, a street at 0 is
    // found, but a street at 0.3 m is not.
    return foundHeight && *foundHeight < origin.y ? std::optional(Vector3(origin.x, *foundHeight, origin.z))
                                                  : std::nullopt;
  }
  void StopIntersectionVisualization() override {}
  void StartIntersectionVisualization() override {}
};
// A scene with flat terrain, at the height of the landscape root.
struct FlatScene : SceneManager {
  using SceneManager::SceneManager;
  float ApplyClimbAndFindDrift(float metresBelowCamera) override { return GetVerticalDrift(metresBelowCamera); }
  float GetVerticalDrift(float expectedHeightMetres) const override {
    // Positive if the terrain has to rise. With the camera at 1.5 m, the terrain at 0 and an
    // expected height of 1.2 m, the drift is 0.3 m.
    return MainCamera().Position().y - expectedHeightMetres - GetLandscapeRelatedRootContainer().Position().y;
  }
};

class CorrectorsTest : public WalkTest {
 protected:
  // The user is far from the scene's origin, in the far north. So the directions of north differ at these two places.
  CorrectorsTest() {
    Location->UpdateOriginLocation(GeoCoordinate(69.65, 18.96));
    // After this rotation, the scene's north is no longer the world's z axis, so a corrector that
    // confuses the two fails the tests.
    Scene->RotateSceneRootAround(Vector3(0), UP, 30);
    CameraObject->SetPosition({2000, 1.5f, 300});
  }
  // Moves in steps of one frame, so that the pose history shows a walk and not a jump. At 1.3 m/s,
  // 1.5 s give about 2 m. With a speed of 0, only time passes.
  void MoveCamera(double seconds, float metresPerSecond) {
    for (; seconds > 0; seconds -= Rig.FRAME_SECONDS) {
      CameraObject->Translate(RIGHT * metresPerSecond * static_cast<float>(Rig.FRAME_SECONDS));
      Rig.RunFrames();
    }
  }
  // Returns a fix that is this many metres north of the user's position in the scene.
  GnssData FixNorthOfUser(double metres, std::optional<double> altitude = {}) const {
    const GeoCoordinate userLocation = Location->GetUserLocation();
    const Geodetic fixLocation =
        GpsUtils::EnuToGeodetic({0, metres, 0}, userLocation.Latitude, userLocation.Longitude, 0);
    return Receiver::FixAt({fixLocation.Latitude, fixLocation.Longitude, altitude}, CurrentClock().UtcNow());
  }
  static constexpr float WALKING_SPEED = 1.3f;  // metres per second
};

TEST_F(CorrectorsTest, CorrectsPositionUnlessErrorIsSmall) {
  const int loadingRadius = Scene->GetPlacemarksLoadingRadius();
  // The errors lie on both sides of the thresholds: 4 cm for a user who stands, and 10 cm for one
  // who walks. The last error is just beyond the loading radius, where the scene has to be
  // reloaded instead of moved.
  for (const auto& [speed, positionError, isCorrectionExpected] :
       std::initializer_list<std::tuple<float, double, bool>>{{0, 0.03, false},
                                                              {0, 0.05, true},
                                                              {WALKING_SPEED, 0.05, false},
                                                              {WALKING_SPEED, 0.12, true},
                                                              {0, loadingRadius + 1, true}}) {
    SCOPED_TRACE(Format("{0} m at {1} m/s", positionError, speed));
    // Each case has a new corrector, so that no earlier correction can delay this one or make its
    // fix look poor.
    PositionCorrector corrector(PoseHistory, &*Location, &*Scene, &*Time);
    int correctionCount = 0, measurementCount = 0;
    std::optional<GeoCoordinate> reloadLocation;
    const auto correctionSubscription = corrector.PositionCorrected.Subscribe([&] { ++correctionCount; });
    const auto measurementSubscription = corrector.PositionMeasured.Subscribe([&] { ++measurementCount; });
    const auto reloadSubscription =
        corrector.ReloadSceneRequested.Subscribe([&](const GeoCoordinate& place) { reloadLocation = place; });
    // Must be longer than the second that MovementDetector looks back, or it would find no past
    // pose and take the user for a walking one.
    MoveCamera(1.5, speed);
    const GnssData fix = FixNorthOfUser(positionError);
    const Vector3 rootPosition = Scene->GetSceneRootPosition();
    corrector.Correct(fix, 1, true, PositionCorrectionMode::Hybrid);
    // The expected value converts to 0 or 1, so this also fails if the event is raised twice.
    EXPECT_EQ(correctionCount, isCorrectionExpected);
    if (positionError > loadingRadius) {
      ASSERT_TRUE(reloadLocation);
      // No antenna offset is set here, so the user's location must match the fix itself, within 1
      // mm.
      EXPECT_LT(GeoCoordinate::Distance(*reloadLocation, ToGeoCoordinate(fix)), 1e-3);
    }
    EXPECT_EQ(measurementCount, !reloadLocation);  // not raised if the scene must be reloaded first
    const bool isSceneMoved = isCorrectionExpected && !reloadLocation;
    EXPECT_EQ(Scene->GetSceneRootPosition() != rootPosition, isSceneMoved);
    if (isSceneMoved) {
      // The fix is north of the user, so this fails if the scene is moved along the wrong axis or
      // with the wrong sign.
      EXPECT_LT(GeoCoordinate::Distance(Location->GetUserLocation(), ToGeoCoordinate(fix)), 1e-3);
    }
  }
}

TEST_F(CorrectorsTest, FixMovesCameraWhileTrackingIsLost) {
  const auto sessionObject = SceneObject::Create("Session");
  // The correction shifts this parent and not the camera itself. So the shift can be told apart
  // from the movement that tracking reports.
  CameraObject->SetParent(&*sessionObject);
  PositionCorrector corrector(PoseHistory, &*Location, &*Scene, &*Time);
  MoveCamera(1.5, 0);
  const Vector3 rootPosition = Scene->GetSceneRootPosition();
  const GnssData fix = FixNorthOfUser(4);
  const auto positionError = [&] { return GeoCoordinate::Distance(Location->GetUserLocation(), ToGeoCoordinate(fix)); };
  auto& ar = dynamic_cast<TestAr&>(*CurrentPhone().Ar);
  ar.TrackingState = ArTrackingState::SessionInitializing;
  // Gives the tracking watch time to notice the new state before the corrector asks for it.
  Rig.RunFrames(2);
  corrector.Correct(fix, 1, true, PositionCorrectionMode::Hybrid);
  EXPECT_LT(positionError(), 1e-3);
  // The parent's position is the shift made by the correction, so tracking now reports just the
  // movement that the fix has already shown.
  CameraObject->Translate(sessionObject->Position());  // tracking works again, and reports the movement by 4 m
  ar.TrackingState = ArTrackingState::SessionTracking;
  Rig.RunFrames(2);
  EXPECT_LT(positionError(), 1e-3);
  // The shift must be taken back when tracking reports the same movement. Otherwise the 4 m would
  // count twice, and the error checked above would be about 4 m.
  EXPECT_EQ(sessionObject->Position(), Vector3(0));
  EXPECT_EQ(Scene->GetSceneRootPosition(), rootPosition);
}

TEST_F(CorrectorsTest, UsesPoleDirectionAtTimeOfFix) {
  // Puts the antenna 1 m in front of the phone, so that its place depends on the heading.
  Antenna->UpdateAntennaConfiguration(AntennaPlacement::Pole, {0, 0, 1});
  PositionCorrector corrector(PoseHistory, &*Location, &*Scene, &*Time);
  int correctionCount = 0;
  const auto correctionSubscription = corrector.PositionCorrected.Subscribe([&] { ++correctionCount; });
  MoveCamera(1.5, 0);
  const GeoCoordinate userLocation = Location->GetUserLocation();
  const double headingRadians = glm::radians(Location->GetUserRotation());
  // Builds the antenna's place from the heading: at 0 degrees it is 1 m north of the user, at 90
  // degrees 1 m east. The fix therefore agrees with the scene, and there is nothing to correct.
  const Geodetic antennaLocation = GpsUtils::EnuToGeodetic({std::sin(headingRadians), std::cos(headingRadians), 0},
                                                           userLocation.Latitude, userLocation.Longitude, 0);
  const GnssData fix = Receiver::FixAt({antennaLocation.Latitude, antennaLocation.Longitude}, CurrentClock().UtcNow());
  Rig.RunFrames(4);
  // If the corrector used the heading after this turn, it would place the user about 1.41 m away
  // from the right position, and the correction would be counted.
  CameraObject->SetEuler({0, CameraObject->Euler().y + 90, 0});
  Rig.Wait(0.3);
  corrector.Correct(fix, 1, true, PositionCorrectionMode::Hybrid);  // the phone has turned since the fix was measured
  EXPECT_EQ(correctionCount, 0);
}

TEST_F(CorrectorsTest, CorrectionModeDecidesWhenCorrectionIsDue) {
  using enum PositionCorrectionMode;
  // The timing is 1 s. Hybrid corrects a standing user after only 0.2 s, but lets a moving one
  // wait, even at 5 m/s. Always also counts the distance: 0.5 s at 5 m/s are 2.5 m, which is
  // enough, while 0.65 m at walking speed are not. Stay does not correct a walking user even after
  // 1.2 s.
  const struct {
    PositionCorrectionMode Mode;
    float Speed;
    double Seconds;  // since the last correction
    bool IsCorrectionDue;
  } cases[]{{Hybrid, WALKING_SPEED, 0.5, false},
            {Hybrid, WALKING_SPEED, 1.2, true},
            {Hybrid, 0, 0.2, true},
            {Hybrid, 5, 0.5, false},
            {Always, WALKING_SPEED, 0.5, false},
            {Always, WALKING_SPEED, 1.2, true},
            {Always, 5, 0.5, true},
            {Stay, WALKING_SPEED, 1.2, false},
            {Stay, 0, 1.2, true}};
  for (const auto& [mode, speed, seconds, isCorrectionDue] : cases) {
    SCOPED_TRACE(Format("{0}, {1} m/s, {2} s", mode, speed, seconds));
    PositionCorrector corrector(PoseHistory, &*Location, &*Scene, &*Time);
    int correctionCount = 0;
    const auto correctionSubscription = corrector.PositionCorrected.Subscribe([&] { ++correctionCount; });
    MoveCamera(1.5, speed);
    // The first correction uses Always, so that it takes place at each of the speeds and starts
    // the interval for the mode under test. The error of 1 m is far above the thresholds, so only
    // the timing decides.
    corrector.Correct(FixNorthOfUser(1), 1, true, Always);
    MoveCamera(seconds, speed);
    corrector.Correct(FixNorthOfUser(1), 1, true, mode);
    EXPECT_EQ(correctionCount, isCorrectionDue ? 2 : 1);
  }
}

// Under trees, fixes may be poor. If a receiver reports no accuracy, it may be accurate, so its fixes are always used.
TEST_F(CorrectorsTest, IgnoresPoorFixAfterBetterOne) {
  // The first fix is accurate to 0.02 m, except in the last case. A second fix accurate to 0.3 m
  // loses against it at an error of 0.9 m, but wins at 1.3 m, because the scene is then probably
  // wrong. After the user has moved the scene, the first fix no longer speaks for it.
  const struct {
    const char* CaseName;
    double Error, Accuracy;  // of the second fix, in metres
    float SceneMovementMetres;
    bool IsAccuracyEstimated, IsCorrectionExpected;
  } cases[]{{"poor", 0.9, 0.3, 0, false, false},
            {"contradicts the scene", 1.3, 0.3, 0, false, true},
            {"accurate", 0.3, 0.1, 0, false, true},
            {"scene was moved by the user", 0, 0.3, 0.9f, false, true},
            {"accuracy is estimated", 0.9, 4, 0, true, true}};
  for (const auto& [caseName, positionError, accuracy, sceneMovementMetres, isAccuracyEstimated, isCorrectionExpected] :
       cases) {
    SCOPED_TRACE(caseName);
    PositionCorrector corrector(PoseHistory, &*Location, &*Scene, &*Time);
    int correctionCount = 0;
    const auto correctByFix = [&](double metres, double accuracy) {
      MoveCamera(1.5, 0);
      GnssData fix = FixNorthOfUser(metres);
      fix.MetaInfo.HorizontalAccuracy = accuracy;
      fix.MetaInfo.IsEstimatedAccuracy = isAccuracyEstimated;
      corrector.Correct(fix, 1, true, PositionCorrectionMode::Always);
    };
    // In the last case, the second fix has a worse accuracy than the first, 4 m after 3.5 m. It is
    // used nevertheless, because the accuracies are only estimated.
    correctByFix(1, isAccuracyEstimated ? 3.5 : 0.02);
    const GeoCoordinate userLocation = Location->GetUserLocation();
    // In the other cases this is a move by zero, which must not count as a change by the user.
    // Otherwise the poor fix would be accepted.
    Scene->TranslateSceneRoot(RIGHT * sceneMovementMetres, true);
    // Subscribes after the first fix, so that only the second one is counted.
    const auto correctionSubscription = corrector.PositionCorrected.Subscribe([&] { ++correctionCount; });
    // If the scene was moved, the error of the second fix is the distance by which the user's
    // location has changed, and the Error of that case is not used.
    correctByFix(
        sceneMovementMetres > 0 ? GeoCoordinate::Distance(userLocation, Location->GetUserLocation()) : positionError,
        accuracy);
    EXPECT_EQ(correctionCount, isCorrectionExpected);
  }
}

TEST_F(CorrectorsTest, FixAltitudeCorrectsHeightsAboveEllipsoid) {
  // All cases share this corrector and depend on their order: the last fix is poor only in
  // comparison with the accurate ones before it.
  GnssHeightCorrector corrector(PoseHistory, &*Location, &*Scene, &*Time);
  int correctionCount = 0;
  const auto correctionSubscription = corrector.HeightCorrected.Subscribe([&] { ++correctionCount; });
  const auto cameraHeight = [&] { return Scene->GetEllipsoidalHeightOfThePoint(CameraObject->Position(), -1); };
  // An altitude may be missing, which must change nothing. Errors of 0.03 m and 0.05 m lie on both
  // sides of the threshold, and -46 m shows that a large error is corrected as well.
  const struct {
    std::optional<double> Error;
    double Accuracy;
    bool IsCorrectionExpected;
  } cases[]{{{}, 0.02, false},
            {0.03, 0.02, false},
            {0.05, 0.02, true},
            {-46, 0.02, true},
            {1.5, 0.5, false}};  // a poor fix after accurate ones
  for (const auto& [heightError, accuracy, isCorrectionExpected] : cases) {
    MoveCamera(1.5, 0);
    const double heightBefore = cameraHeight();
    // The fix is exactly at the user's horizontal position, so only its altitude can cause a
    // correction.
    GnssData fix = FixNorthOfUser(0, heightError ? std::optional(heightBefore + *heightError) : std::nullopt);
    fix.MetaInfo.VerticalAccuracy = accuracy;
    corrector.Correct(fix, 1, true, PositionCorrectionMode::Always);
    // Sets the counter back to 0 for the next case.
    EXPECT_EQ(std::exchange(correctionCount, 0), isCorrectionExpected);
    // The altitude is read only if a correction is expected, because the first fix has none.
    EXPECT_NEAR(cameraHeight(), isCorrectionExpected ? *fix.Altitude : heightBefore, 1e-4);
  }
}

TEST_F(CorrectorsTest, MeasuredFloorCorrectsSceneHeight) {
  const auto scene = Ref<FlatScene>(&RoutineHost->Object().Add<FlatScene>(nullptr));
  const auto surfaces = Ref<FoundSurfaces>(&RoutineHost->Object().Add<FoundSurfaces>());
  ArHeightCorrector corrector(&*surfaces, &*Location, &*scene);
  std::vector<float> correctedHeights;
  const auto subscription =
      corrector.HeightCorrected.Subscribe([&](float height) { correctedHeights.push_back(height); });
  const auto terrainHeight = [&] { return scene->GetLandscapeRelatedRootContainer().Position().y; };

  // Without a floor, Correct() must not report a height.
  surfaces->FloorHeight.reset();
  corrector.Correct();
  surfaces->FloorHeight = 0.04f;  // too small to be corrected
  // The camera is at 1.5 m, so the height above this floor is 1.46 m. Three calls with the same
  // height must log it only once.
  for (int i = 0; i < 3; ++i) corrector.Correct();
  EXPECT_EQ(Rig.LogCount("AR height detected, height is 1.46"), 1);
  // Long enough for a movement of the scene to show. The user's height is updated although the
  // terrain stays where it is.
  Rig.Wait(0.7);
  EXPECT_NEAR(Location->GetUserHeight(), 1.46f, 1e-4f);
  EXPECT_EQ(terrainHeight(), 0);

  surfaces->FloorHeight = 0.3f;
  corrector.Correct();
  // After two frames, the terrain must be on its way but not yet there: the scene moves gradually,
  // and the event is raised only at the end.
  Rig.RunFrames(2);
  EXPECT_GT(terrainHeight(), 0);
  EXPECT_LT(terrainHeight(), 0.3f);
  EXPECT_TRUE(correctedHeights.empty());
  surfaces->FloorHeight = 0.45f;
  corrector.Correct();  // changes nothing, because the user has not walked on
  // Still the height above the floor at 0.3 m. The floor at 0.45 m would give 1.05 m.
  EXPECT_NEAR(Location->GetUserHeight(), 1.2f, 1e-4f);
  // The new error is only 0.15 m, and such small errors wait until the user has walked 2 m.
  CameraObject->Translate(RIGHT * 2.1f);
  corrector.Correct();  // called while the scene is still moving
  Rig.Wait(0.7);
  EXPECT_NEAR(terrainHeight(), 0.45f, 1e-4f);
  // Two corrections have started, but the second one replaced the first before its end. So there
  // is one event, with the final height of 1.5 - 0.45 = 1.05 m.
  ASSERT_EQ(correctedHeights.size(), 1u);
  EXPECT_NEAR(correctedHeights[0], 1.05f, 1e-4f);
}

TEST_F(CorrectorsTest, TrenchOrTableIsNotTheGround) {
  const auto scene = Ref<FlatScene>(&RoutineHost->Object().Add<FlatScene>(nullptr));
  const auto surfaces = Ref<FoundSurfaces>(&RoutineHost->Object().Add<FoundSurfaces>());
  ArHeightCorrector corrector(&*surfaces, &*Location, &*scene);
  // Radii of the floor. With the narrow one, a point more than 1 m from the camera shows the
  // street, as beside a trench or a table. With the wide one, the floor is all that can be found
  // nearby.
  constexpr float NARROW_FLOOR = 1, WIDE_FLOOR = 100;  // metres
  // TerrainHeight is the expected ground, which differs from the floor if only a narrow place is
  // higher or lower. A trench floor at -1.2 m leaves the ground at 0, while a wide floor at 1.2 m
  // up the stairs becomes the ground. In the van no street is found, so the last known ground at
  // 0.3 m is kept.
  const struct {
    const char* CaseName;
    float WalkedMetres, CameraHeight, FloorHeight, FloorRadius;  // metres; heights are above the street at the start
    std::optional<float> StreetHeight;                           // empty if tracking has not found the street
    float TerrainHeight;
  } steps[]{{"on the street", 2, 1.5f, 0, WIDE_FLOOR, 0, 0},
            {"along a trench", 6, 1.5f, -1.2f, NARROW_FLOOR, 0, 0},
            {"farther along it", 6, 1.5f, -1.2f, NARROW_FLOOR, 0, 0},
            {"in it", 0, 0.3f, -1.2f, NARROW_FLOOR, 0, 0},
            {"crouching", 0, -0.7f, -1.2f, NARROW_FLOOR, 0, 0},
            {"out of it, where the street rises", 1, 1.8f, 0.3f, WIDE_FLOOR, 0.3f, 0.3f},
            {"over a table", 2, 1.7f, 1.05f, NARROW_FLOOR, 0.3f, 0.3f},
            {"up some stairs", 1, 2.7f, 1.2f, WIDE_FLOOR, 0.3f, 1.2f},
            {"at their foot", 1, 1.8f, 0.3f, WIDE_FLOOR, 0.3f, 0.3f},
            {"into a van", 1, 2.8f, 1.3f, NARROW_FLOOR, {}, 0.3f},
            {"out of it, where little is known", 1, 1.8f, 0.3f, NARROW_FLOOR, {}, 0.3f}};
  // The steps form one walk with one corrector. Each step relies on the ground found before it, so
  // they cannot be reordered or run alone.
  for (const auto& step : steps) {
    SCOPED_TRACE(step.CaseName);
    CameraObject->SetPosition(
        {CameraObject->Position().x + step.WalkedMetres, step.CameraHeight, CameraObject->Position().z});
    surfaces->FloorHeight = step.FloorHeight;
    surfaces->FloorRadius = step.FloorRadius;
    surfaces->StreetHeight = step.StreetHeight;
    corrector.Correct();
    // Lets a gradual movement of the scene end before the terrain is checked.
    Rig.RunFrames(20);
    EXPECT_NEAR(scene->GetLandscapeRelatedRootContainer().Position().y, step.TerrainHeight, 1e-4f);
  }
}

// The user unlocks the phone in a trench. Tracking has a new origin, and has to find the street again.
TEST_F(CorrectorsTest, FindsStreetIfPhoneIsUnlockedInTrench) {
  const auto scene = Ref<FlatScene>(&RoutineHost->Object().Add<FlatScene>(nullptr));
  const auto surfaces = Ref<FoundSurfaces>(&RoutineHost->Object().Add<FoundSurfaces>());
  ArHeightCorrector corrector(&*surfaces, &*Location, &*scene);
  // Finds the floor at height 0 first, so that there is a user's height of 1.5 m to keep. Reset()
  // then forgets the ground, as after a new origin.
  corrector.Correct();
  corrector.Reset();
  surfaces->FloorRadius = 1;
  // Only 3 cm below the camera. That is no height at which a user holds a phone, so the earlier
  // 1.5 m must be kept.
  surfaces->FloorHeight = 1.47f;
  corrector.Correct();  // the user has put the phone on the floor
  EXPECT_NEAR(Location->GetUserHeight(), 1.5f, 1e-4f);
  CameraObject->SetPosition({CameraObject->Position().x, 3, CameraObject->Position().z});
  surfaces->FloorHeight = 2;
  // The camera is at 3 m and the trench floor at 2 m. While no street is known, the floor is the
  // ground, which gives 1 m. When the street is found at 3.2 m, the camera is 0.2 m below it.
  for (const auto& [streetHeight, expectedHeight] : {std::pair(std::optional<float>(), 1.0f), {3.2f, -0.2f}}) {
    surfaces->StreetHeight = streetHeight;
    corrector.Correct();
    Rig.RunFrames(20);
    EXPECT_NEAR(CameraObject->Position().y - scene->GetLandscapeRelatedRootContainer().Position().y, expectedHeight,
                1e-4f);
    EXPECT_NEAR(Location->GetUserHeight(), expectedHeight, 1e-4f);
  }
  // The height above the floor is still 3 - 2 = 1 m, although the height above the ground is now
  // negative.
  EXPECT_NEAR(corrector.MeasurePhoneHeight()->AboveFloor, 1, 1e-4f);
}

// The user has climbed into a trench since the calibration. With a new origin, the trench's floor counts as the ground.
TEST_F(CorrectorsTest, TrenchFloorIsGroundAfterNewOrigin) {
  const auto surfaces = Ref<FoundSurfaces>(&RoutineHost->Object().Add<FoundSurfaces>());
  // Start() is not called, because the events and MeasurePhoneHeight() work without the timer.
  const auto correctors =
      CorrectorsOrchestratorFactory::Create(&*Gnss, PoseHistory, Antenna, &*Location, &*Scene, &*Time, &*surfaces);
  Location->SetUserHeight(0);
  CameraObject->SetPosition({0, 0.3f, 0});
  surfaces->FloorHeight = -1.2f;
  surfaces->FloorRadius = 1;
  const auto& tracking = SingletonOf<TrackingWatch>();
  correctors->OnCalibrated();
  // The order matters. A failed relocalisation must keep the ground known since the calibration,
  // 0.3 m below the camera. The new origin then drops it, and the height counts from the trench
  // floor: 0.3 + 1.2 = 1.5 m.
  for (const auto& [trackingEvent, expectedHeight] :
       {std::pair(&tracking.RelocalisationFailed, 0.3f), {&tracking.OriginChanged, 1.5f}}) {
    // Raised directly on the tracking watch, which tests the subscriptions that the constructor
    // makes.
    trackingEvent->Invoke();
    EXPECT_NEAR(correctors->MeasurePhoneHeight()->AboveGround, expectedHeight, 1e-4f);
  }
}

// The camera suddenly moves sideways: tracking corrects its map, or the user jumps. This must not rotate the scene.
TEST_F(CorrectorsTest, TrackingJumpsDoNotRotateScene) {
  constexpr double FRAME_SECONDS = 1.0 / 15;
  const auto correctors = CorrectorsOrchestratorFactory::Create(
      &*Gnss, PoseHistory, Antenna, &*Location, &*Scene, &*Time, &RoutineHost->Object().GetOrAdd<FoundSurfaces>());
  int correctionCount = 0;
  const auto subscription =
      correctors->OnDirectionCorrected.Subscribe([&](double, const GnssData&) { ++correctionCount; });
  correctors->Start();
  correctors->Resume();
  const std::string straightWalk = "walk 20 17.32 10 60\n";
  const std::string walkWithJump = "walk 7 6.06 3.5 60\nwalk 7.2 7.08 3.74 60\nwalk 22.2 23.97 13.49 60\n";
  // Both walks use the same correctors, so the second one begins with whatever the first has left
  // in them.
  for (const std::string& walk : {straightWalk, walkWithJump}) {
    SCOPED_TRACE(walk);
    correctionCount = 0;
    BeginWalk("site 51.5 -0.12 40\nwalk 0 0 0 60\n" + walk + "gnss \"Rover\" 0.01 0.3 1\n");
    Rig.Wait(7, FRAME_SECONDS);
    // Only the straight walk needs this jump, of about 0.42 m, because the other walk contains its
    // own.
    if (walk == straightWalk) CameraObject->Get<Tracking>()->Ar->JumpPositionBy({0.3f, 0, 0.3f});
    for (double seconds = 9; seconds > 0; seconds -= FRAME_SECONDS) {
      Rig.RunFrames(1, FRAME_SECONDS);
      // Checked after each frame, because a wrong rotation might be corrected again before the end
      // of the walk.
      ASSERT_LT(std::abs(HeadingError()), 1);
    }
    // Shows that the direction was really corrected during the walk. Without corrections, the
    // check of the heading would prove little.
    EXPECT_GT(correctionCount, 2);
  }
}

// Normally, a height error below 0.25 m is corrected only after a walk of 2 m. After the user has removed the pole, the
// correction must not wait for a walk.
TEST_F(CorrectorsTest, CorrectsHeightAtOnceAfterPoleIsRemoved) {
  const auto scene = Ref<FlatScene>(&RoutineHost->Object().Add<FlatScene>(nullptr));
  const auto surfaces = Ref<FoundSurfaces>(&RoutineHost->Object().Add<FoundSurfaces>());
  // Without an external receiver, no fix reaches the correctors, so only the height measured by
  // tracking can move the terrain.
  Gnss->Mode = GnssMode::Internal;
  const auto correctors =
      CorrectorsOrchestratorFactory::Create(&*Gnss, PoseHistory, Antenna, &*Location, &*scene, &*Time, &*surfaces);
  correctors->Start();
  correctors->Resume();
  // The steps build on each other. Both the second and the last one have an error of 0.5 - 0.3 =
  // 0.2 m without a walk, but only the last follows a removed pole and is corrected. On the pole,
  // even an error of 0.3 m changes nothing.
  const struct {
    const char* CaseName;
    bool IsCorrectionEnabled;
    float FloorHeight, TerrainHeight;  // metres
  } steps[]{{"at first", true, 0.3f, 0.3f},
            {"before the user has walked on", true, 0.5f, 0.3f},
            {"on a pole", false, 0.6f, 0.3f},
            {"after it", true, 0.5f, 0.5f}};
  for (const auto& step : steps) {
    SCOPED_TRACE(step.CaseName);
    // Called only on a change, because each call forces the next correction. An extra call in the
    // second step would move the terrain to 0.5 m.
    if (correctors->IsArHeightCorrectionEnabled() != step.IsCorrectionEnabled)
      correctors->OnAutoVerticalDriftAdjustmentEnabledChanged(step.IsCorrectionEnabled);
    surfaces->FloorHeight = step.FloorHeight;
    // Long enough for at least two height measurements, which are a second apart, and for the
    // movement of the scene.
    Rig.Wait(2.5);
    EXPECT_NEAR(scene->GetLandscapeRelatedRootContainer().Position().y, step.TerrainHeight, 1e-4f);
  }
}

// Counts the corrections during six seconds of a walk. The scene is rotated and tracking drifts, so that each corrector
// has something to correct.
TEST_F(CorrectorsTest, CallsOnlyEnabledCorrectors) {
  struct CorrectionCounts {
    int Position = 0, Direction = 0, Height = 0;
    bool HasMeasuredFloor = false;
  };
  const auto countDuringWalk = [&](const std::function<void(LocationCorrectorsOrchestrator&, DebugState&)>& prepare) {
    // Set again for each run, because an earlier run may have changed the mode and the status.
    Gnss->Mode = GnssMode::ExternalOnly;
    Gnss->Status = GnssStatus::ConnectedExternal;
    // A mark that a measured height replaces. If it is still 1 after the walk, Correct() has not
    // stored a height.
    Location->SetUserHeight(1);
    const auto correctors = CorrectorsOrchestratorFactory::Create(
        &*Gnss, PoseHistory, Antenna, &*Location, &*Scene, &*Time, &RoutineHost->Object().GetOrAdd<FoundSurfaces>());
    CorrectionCounts correctionCounts;
    const std::vector<Subscription> subscriptions{
        correctors->OnPositionCorrected.Subscribe([&] { ++correctionCounts.Position; }),
        correctors->OnDirectionCorrected.Subscribe([&](double, const GnssData&) { ++correctionCounts.Direction; }),
        correctors->OnGnssHeightCorrected.Subscribe([&] { ++correctionCounts.Height; })};
    // Kept mutable, so that prepare can change options after ChangeState(). The correctors read
    // them on later ticks.
    const auto debugState = std::make_shared<DebugState>();
    correctors->ChangeState(debugState);
    correctors->InitHeightCorrectionState(true, true);
    correctors->Start();
    correctors->Resume();
    // Runs after the usual setup, so that it can override each part of it, and before the walk
    // begins.
    prepare(*correctors, *debugState);
    BeginWalk("site 51.5 -0.12 40\nwalk 0 0 0 90\nwalk 20 26 0 90\nar-drift 0.3 0 0.1\ngnss \"Rover\" 0.01 0.2 10\n");
    // Turns the scene around the camera. This gives a wrong direction without changing the user's
    // position.
    Scene->RotateSceneRootAround(CameraObject->Position(), UP, 8);
    Rig.Wait(6);
    correctionCounts.HasMeasuredFloor = Location->GetUserHeight() != 1;
    return correctionCounts;
  };

  const CorrectionCounts usualCounts = countDuringWalk([](auto&, auto&) {});
  EXPECT_GE(usualCounts.Position, 3);  // may be fewer than 6, because a rotation may also correct the position
  // The default timing allows at most one correction a second, so six seconds give no more than
  // six.
  EXPECT_LE(usualCounts.Position, 6);
  EXPECT_GE(usualCounts.Direction, 1);
  EXPECT_GE(usualCounts.Height, 4);
  EXPECT_TRUE(usualCounts.HasMeasuredFloor);

  const CorrectionCounts pausedCounts = countDuringWalk([](auto& correctors, auto&) { correctors.Pause(); });
  EXPECT_EQ(pausedCounts.Position + pausedCounts.Direction + pausedCounts.Height, 0);
  EXPECT_FALSE(pausedCounts.HasMeasuredFloor);

  // Neither the phone's own receiver nor a disconnected external one may correct the scene, but
  // the floor is still measured.
  for (const auto& [mode, gnssStatus] : {std::pair(GnssMode::Internal, GnssStatus::ConnectedInternal),
                                         std::pair(GnssMode::ExternalOnly, GnssStatus::Disconnected)}) {
    const CorrectionCounts countsWithoutReceiver =
        countDuringWalk([&, mode = mode, gnssStatus = gnssStatus](auto&, auto&) {
          Gnss->Mode = mode;
          Gnss->Status = gnssStatus;
        });
    EXPECT_EQ(countsWithoutReceiver.Position + countsWithoutReceiver.Direction + countsWithoutReceiver.Height, 0);
    EXPECT_TRUE(countsWithoutReceiver.HasMeasuredFloor);
  }

  const CorrectionCounts countsWithOptions = countDuringWalk([](auto& correctors, DebugState& state) {
    // Replaces the switches set during the setup. The tracked height is then measured without
    // being stored, so the mark of 1 remains.
    correctors.InitHeightCorrectionState(false, false);
    state.PositionCorrectionTimingSeconds = 0;  // 0: corrects with each fix
    state.IsDirectionCorrectionEnabled = false;
  });
  // More than ten corrections in six seconds are possible only if the interval of one second does
  // not apply.
  EXPECT_GT(countsWithOptions.Position, 10);
  EXPECT_EQ(countsWithOptions.Direction + countsWithOptions.Height, 0);
  EXPECT_FALSE(countsWithOptions.HasMeasuredFloor);
}

// A receiver that does not move may report its position only once. The next correction must use this fix.
TEST_F(CorrectorsTest, UsesEachFixOnce) {
  const auto correctors = CorrectorsOrchestratorFactory::Create(
      &*Gnss, PoseHistory, Antenna, &*Location, &*Scene, &*Time, &RoutineHost->Object().GetOrAdd<FoundSurfaces>());
  correctors->Start();
  correctors->Resume();
  // Sets one fix and does not renew it during the three seconds, so the correctors have to keep it
  // until their interval is over.
  const auto isCorrectedByFix = [&](double metres) {
    Gnss->Fix = FixNorthOfUser(metres);
    const GeoCoordinate fixLocation = ToGeoCoordinate(Gnss->Fix).IgnoreAltitude();
    MoveCamera(3, 0);
    return GeoCoordinate::Distance(Location->GetUserLocation().IgnoreAltitude(), fixLocation) < 0.02;
  };
  Gnss->Status = GnssStatus::Disconnected;
  // While the receiver is disconnected, no fix is used, so the fix 10 m away is the first one for
  // the correctors.
  MoveCamera(3.3, 0);
  Gnss->Status = GnssStatus::ConnectedExternal;
  EXPECT_TRUE(isCorrectedByFix(10));

  // After a jump or a new origin, the next fix is used even at the same position.
  const GeoCoordinate fixLocation = ToGeoCoordinate(Gnss->Fix);
  const auto positionError = [&] { return GeoCoordinate::Distance(Location->GetUserLocation(), fixLocation); };
  // The shorter jump has to be noticed from the camera's movement alone. For the longer one, the
  // test also reports a new origin.
  for (const float metres : {0.4f, 5.0f}) {
    CameraObject->Translate({metres, 0, 0});
    MoveCamera(2, 0);
    // The old fix was measured before the jump. If it were used again, it would remove the error,
    // so the error must still have the size of the jump.
    EXPECT_NEAR(positionError(), metres, 0.1);
    if (metres > 1) CurrentPhone().Ar->OriginChanged.Invoke();
    MoveCamera(1.1, 0);  // so that the next fix is measured after the jump
    // Has the old coordinates and a new time. It is accepted only because tracking has become
    // stable again since the last used fix.
    Gnss->Fix = Receiver::FixAt(fixLocation, CurrentClock().UtcNow());
    MoveCamera(3, 0);
    EXPECT_LT(positionError(), 0.02);
  }

  // While there are no new fixes, for example below a bridge, the last fix is not used again, even after the
  // corrections were paused.
  const Vector3 scenePosition = Scene->GetSceneRootPosition();
  // The user walks about 10 m and 16 m away from the last fix, so using it again would clearly
  // move the scene.
  for (const double seconds : {8, 12}) {
    MoveCamera(seconds, WALKING_SPEED);
    correctors->Pause();
    // Resume() accepts a repeated position, but only from a newer fix. The time of this one has
    // not changed, so it must still be ignored.
    correctors->Resume();
    MoveCamera(2, 0);
    // Compares exactly, because the scene must not move at all.
    EXPECT_EQ(Scene->GetSceneRootPosition(), scenePosition) << seconds;
  }
}

}  // namespace
}  // namespace plom
