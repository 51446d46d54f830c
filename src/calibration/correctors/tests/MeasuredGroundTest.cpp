#include "HeightCorrectors.h"
#include "SceneExtensions.h"
#include "VectorExtensions.h"
#include "WalkRig.h"

namespace plom {
namespace {

// All values are in metres. Heights are above the street.

// An object on the street, or a hole in it. If blocks overlap, the last one counts.
struct Block {
  float West, South, East, North, Height;
};

// The user's next position, and the phone's height above the floor there.
struct Waypoint {
  float East, North, Height = 1.5f;
};

struct Site : Component, ISpatialIntersectionDetector {
  std::vector<Block> Blocks;
  float StreetHeight = 0;
  float StreetDetectionRange = 100;  // distance from the start; tracking finds holes at any distance
  float PlatformHeight = 0;          // of the platform that carries the user. 0: there is none
  float StreetSlope = 0;             // metres up per metre to the north

  float HeightAt(const Vector3& place) const {
    constexpr float PLATFORM_HALF_WIDTH = 0.6f;
    if (PlatformHeight > 0 && glm::distance(SkipY(place), SkipY(MainCamera().Position())) < PLATFORM_HALF_WIDTH)
      return PlatformHeight;
    float height = 0;
    for (const Block& block : Blocks)
      if (block.West < place.x && place.x < block.East && block.South < place.z && place.z < block.North)
        height = block.Height;
    return height + StreetSlope * place.z;
  }
  std::optional<Vector3> GetIntersection(const Vector3& origin, const Vector3&) const override {
    const float height = HeightAt(origin);
    const bool isFound = height < 0 || glm::distance(SkipY(origin), {-7, 0, -3}) < StreetDetectionRange;
    return isFound && height + StreetHeight < origin.y
               ? std::optional(Vector3(origin.x, height + StreetHeight, origin.z))
               : std::nullopt;
  }
  void StopIntersectionVisualization() override {}
  void StartIntersectionVisualization() override {}
};

class MeasuredGroundTest : public WalkTest {
 protected:
  MeasuredGroundTest() : Surroundings(&RoutineHost->Object().Add<Site>()) { StartOnStreet({}); }

  // Begins with a walk on the open street, where the scene's height is right.
  void StartOnStreet(std::vector<Block> blocks) {
    Surroundings->Blocks = std::move(blocks);
    SetSceneGround(Surroundings->StreetHeight);
    Corrector.emplace(&*Surroundings, &*Location, &*Scene);
    Corrector->OnCalibrated();
    MeasureAt({-9, -3});
    WalkTo({-6, -3});
  }
  void SetSceneGround(float groundHeight) {
    Location->SetUserHeight(-groundHeight);  // without terrain, the ground is this far below the scene's root
    GroundHeight = groundHeight;
  }
  // Calibrates with the measured height of the phone if it is plausible, otherwise with a default height.
  void Calibrate() {
    const auto measuredHeight = Corrector->MeasurePhoneHeight();
    const float phoneHeight =
        measuredHeight && measuredHeight->IsPlausible() ? measuredHeight->AboveGround : DEFAULT_PHONE_HEIGHT;
    SetSceneGround(CameraObject->Position().y - phoneHeight);
    Corrector->OnCalibrated();
  }
  void MeasureAt(const Waypoint& waypoint) {
    CameraObject->SetPosition({waypoint.East, 0, waypoint.North});
    CameraObject->Translate(
        UP * (Surroundings->HeightAt(CameraObject->Position()) + Surroundings->StreetHeight + waypoint.Height));
    LastWaypoint = waypoint;
    if (const auto measuredHeight = Corrector->MeasurePhoneHeight())
      GroundHeight = CameraObject->Position().y - measuredHeight->AboveGround;
    HighestGround = std::max(HighestGround, GroundHeight);
    LowestGround = std::min(LowestGround, GroundHeight);
  }
  // Walks to the waypoint, and measures the ground once a second.
  void WalkTo(const Waypoint& nextWaypoint) {
    constexpr float WALKING_SPEED = 0.8f;
    const Waypoint startWaypoint = LastWaypoint;
    const float metres = std::hypot(nextWaypoint.East - startWaypoint.East, nextWaypoint.North - startWaypoint.North);
    const int measurementCount = std::max(1, static_cast<int>(std::ceil(metres / WALKING_SPEED)));
    for (int i = 1; i <= measurementCount; ++i) {
      const float pathShare = static_cast<float>(i) / static_cast<float>(measurementCount);
      MeasureAt({std::lerp(startWaypoint.East, nextWaypoint.East, pathShare),
                 std::lerp(startWaypoint.North, nextWaypoint.North, pathShare), nextWaypoint.Height});
    }
  }
  void WalkTo(const std::vector<Waypoint>& path) {
    for (const Waypoint& nextWaypoint : path) WalkTo(nextWaypoint);
  }

  static constexpr float DEFAULT_PHONE_HEIGHT = 1.2f;  // used if the height cannot be measured

  const Ref<Site> Surroundings;
  std::optional<ArHeightCorrector> Corrector;
  Waypoint LastWaypoint{};
  float GroundHeight = 0, HighestGround = 0, LowestGround = 0;  // as measured
};

constexpr float TOLERANCE = 0.1f;

// Returns stairs that lead to the east, up or down to this height. Each step is 0.3 m long and up to maxStepHeight
// high. Behind the last step is a floor.
std::vector<Block> BuildSteps(float height, float halfWidth, float maxStepHeight = 0.2f) {
  constexpr float STEP_LENGTH = 0.3f, EAST_END = 40;
  const int stepCount = static_cast<int>(std::ceil(std::abs(height) / maxStepHeight));
  std::vector<Block> steps;
  for (int i = 0; i < stepCount; ++i)
    steps.push_back({STEP_LENGTH * static_cast<float>(i), -halfWidth, EAST_END, halfWidth,
                     height * static_cast<float>(i + 1) / static_cast<float>(stepCount)});
  return steps;
}

TEST_F(MeasuredGroundTest, StreetStaysGroundIfUserEntersTrench) {
  for (const float trenchDepth : {0.3f, 0.45f, 1.2f, 3.6f}) {
    const std::vector<Block> trench{{0, -0.5f, 40, 0.5f, -trenchDepth}};
    const struct {
      const char* CaseName;
      std::vector<Block> Blocks;
      std::vector<Waypoint> Path;
    } cases[]{{"looks down from its edge",
               trench,
               {{-1, 0}, {1, 0, trenchDepth + 1.5f}, {20, 0, trenchDepth + 1.5f}, {20, 2}}},
              {"climbs down", trench, {{-1, 0}, {1, 0, trenchDepth + 1.5f}, {1, 0}, {1, 0, 0.3f}, {20, 0}, {20, 2}}},
              {"takes steps", BuildSteps(-trenchDepth, 0.5f), {{-1, 0}, {12, 0}, {12, 0, 0.3f}, {-1, 0}}},
              {"takes a ramp", BuildSteps(-trenchDepth, 0.5f, 0.06f), {{-1, 0}, {25, 0}, {-1, 0}}}};
    for (const auto& [caseName, blocks, path] : cases) {
      SCOPED_TRACE(Format("{0} m deep: {1}", trenchDepth, caseName));
      HighestGround = LowestGround = 0;
      StartOnStreet(blocks);
      WalkTo(path);
      EXPECT_GT(LowestGround, -TOLERANCE - 0.01f);
      EXPECT_LT(HighestGround, 0.01f);
      EXPECT_NEAR(GroundHeight, 0, 0.01f);
    }
  }
}

// On the way to a trench, the user lets the phone hang. Then the user lifts the phone, beside the trench or above it.
// The street must stay the ground in each combination of these cases:
// - Tracking works, fails to relocalise, or has a new origin because the phone was locked.
// - Tracking finds the whole street, only the part near the start, or no part.
TEST_F(MeasuredGroundTest, StreetStaysGroundIfUserLiftsPhone) {
  enum TrackingCase { TrackingWorks, RelocalisationFails, PhoneIsLocked };
  constexpr float MAX_HEIGHT_ERROR = 0.31f;  // metres; the user may hold the phone higher or lower than assumed
  for (const float trenchDepth : {0.9f, 1.2f, 2.0f})
    for (const TrackingCase trackingCase : {TrackingWorks, RelocalisationFails, PhoneIsLocked})
      for (const float metresEastOfEdge : {-1.0f, 0.5f})
        for (const float phoneHeightBeforeLift : {0.7f, 1.5f})
          for (const float streetDetectionRange : {0.0f, 8.0f, 100.0f}) {
            SCOPED_TRACE(Format("{0} m deep, tracking case {1}, lifted at {2} m from {3} m, street found for {4} m",
                                trenchDepth, static_cast<int>(trackingCase), metresEastOfEdge, phoneHeightBeforeLift,
                                streetDetectionRange));
            Surroundings->StreetHeight = 0;
            Surroundings->StreetDetectionRange = streetDetectionRange;
            StartOnStreet({{0, -0.5f, 40, 0.5f, -trenchDepth}});
            if (trackingCase == RelocalisationFails) {
              Corrector->ResetGround();
              Surroundings->StreetHeight = 0.2f;
            } else if (trackingCase == PhoneIsLocked) {
              Corrector->Reset();
              Surroundings->StreetHeight = 0.7f;
            }
            const float floorDepth = metresEastOfEdge > 0 ? trenchDepth : 0;
            WalkTo(
                {{metresEastOfEdge, 0, floorDepth + phoneHeightBeforeLift}, {metresEastOfEdge, 0, floorDepth + 1.5f}});
            if (trackingCase == PhoneIsLocked) Calibrate();
            HighestGround = LowestGround = Surroundings->StreetHeight;
            WalkTo({{0.5f, 0, trenchDepth + 1.5f},
                    {1, 0},
                    {5, 0},
                    {5, 0, 0.4f},
                    {7, 0},
                    {7, 0, trenchDepth + 1.5f},
                    {7, 1.5f},
                    {7, 3}});
            EXPECT_GT(LowestGround, Surroundings->StreetHeight - MAX_HEIGHT_ERROR);
            EXPECT_LT(HighestGround, Surroundings->StreetHeight + MAX_HEIGHT_ERROR);
          }
}

TEST_F(MeasuredGroundTest, FindsGroundAtDifferentSites) {
  const auto parkedCars = [](float height) {
    return std::vector<Block>{{-2.5f, 0.5f, 2, 2.4f, height}, {-2.5f, -2.4f, 2, -0.5f, height}};
  };
  std::vector<Block> cellar = BuildSteps(-2.7f, 0.6f);
  cellar.push_back({4, -9, 40, 9, -2.7f});
  constexpr float STREET_HEIGHT = 0;
  const struct {
    const char* CaseName;
    std::vector<Block> Blocks;
    std::vector<Waypoint> Path;
    float GroundHeight;  // height of the ground at the end
  } cases[]{
      {"in a pit", {{-1.5f, -1.5f, 1.5f, 1.5f, -1.5f}}, {{-1.2f, 0}, {0, 0}, {1.2f, 1.2f}, {1.2f, -1}}, STREET_HEIGHT},
      {"between parked cars", parkedCars(1.5f), {{-4, 0}, {0, 0}, {0, 0}}, STREET_HEIGHT},
      {"the phone over a bonnet", parkedCars(1), {{-4, 0}, {0, 0}, {0, 0.7f, 0.5f}, {0, 0.7f, 0.5f}}, STREET_HEIGHT},
      {"over a hedge", {{0, -20, 1, 20, 1}}, {{-0.4f, 0}, {0.3f, 0, 0.6f}, {0.3f, 5, 0.6f}}, STREET_HEIGHT},
      {"over a hedge, after kneeling",
       {{0, -20, 1, 20, 1}},
       {{-0.4f, 0}, {-0.4f, 0, 0.5f}, {0.3f, 0, 0.6f}, {0.3f, 5, 0.6f}},
       STREET_HEIGHT},
      {"in a wall's corner", {{0, -9, 9, 9, 2}, {-9, 0, 9, 9, 2}}, {{-0.4f, -0.4f}, {-0.4f, -0.4f}}, STREET_HEIGHT},
      {"on a bridge", {{0, -20, 15, 20, -3}, {0, -1, 15, 1, 0}}, {{-1, 0}, {14, 0}}, STREET_HEIGHT},
      {"along a terrace's edge", {{-20, 0.5f, 40, 20, -1.5f}}, {{-1, 0}, {14, 0}}, STREET_HEIGHT},
      {"up wide stairs", BuildSteps(3.4f, 4), {{-1, 0}, {2.9f, 0}}, 2},
      {"on the terrace above", BuildSteps(3.4f, 4), {{-1, 0}, {10, 0}}, 3.4f},
      {"up a ramp", BuildSteps(1, 1.2f, 0.02f), {{-1, 0}, {14, 0}}, 0.94f},
      {"in a cellar", cellar, {{-1, 0}, {12, 0}}, -2.7f},
      {"in a wide pit's corner", BuildSteps(-1.5f, 2.5f, 0.07f), {{-1, 0}, {14, 0}, {14, 2.2f}}, -1.5f},
      {"out of it by a ladder",
       BuildSteps(-1.5f, 2.5f, 0.07f),
       {{-1, 0}, {14, 0}, {14, 2.2f}, {14, 2.3f, 2.8f}, {14, 2.9f}},
       STREET_HEIGHT}};
  for (const auto& [caseName, blocks, path, expectedHeight] : cases) {
    SCOPED_TRACE(caseName);
    StartOnStreet(blocks);
    WalkTo(path);
    EXPECT_NEAR(GroundHeight, expectedHeight, 0.05f);
  }
}

TEST_F(MeasuredGroundTest, LiftingPlatformIsNotTheGround) {
  for (const float maxPlatformHeight : {1.0f, 8.0f}) {  // heights of a stepladder and a lifting platform
    StartOnStreet({});
    for (float platformHeight = 0.25f; platformHeight <= maxPlatformHeight; platformHeight += 0.25f) {
      Surroundings->PlatformHeight = platformHeight;
      WalkTo({LastWaypoint.East + 0.1f, LastWaypoint.North});
      EXPECT_NEAR(GroundHeight, 0, TOLERANCE) << platformHeight;
    }
    Surroundings->PlatformHeight = 0;
  }
}

// On wet asphalt, tracking finds no surface, only the floor of a trench. After a walk of ten metres in the trench, its
// floor counts as the ground.
TEST_F(MeasuredGroundTest, TrenchFloorBecomesGroundAfterTenMetres) {
  Surroundings->StreetDetectionRange = 4;
  StartOnStreet({{30, -0.5f, 60, 0.5f, -1.2f}});
  WalkTo({{29, 0}, {31, 0, 2.7f}, {31, 0}, {31, 0, 0.4f}, {38, 0}});
  EXPECT_NEAR(GroundHeight, 0, 0.01f);
  Corrector->OnTrackingJumped(UP * 0.3f);  // tracking has corrected its map
  Surroundings->StreetHeight = 0.3f;
  WalkTo({39, 0});
  EXPECT_NEAR(GroundHeight, 0.3f, 0.01f);
  WalkTo({42, 0});
  EXPECT_NEAR(GroundHeight, -0.9f, 0.01f);
}

// The ramp is so flat that the floor sinks by less than ten centimetres from one measurement to the next.
TEST_F(MeasuredGroundTest, FlatRampIntoTrenchIsNotTheGround) {
  StartOnStreet(BuildSteps(-0.8f, 0.5f, 0.03f));
  Surroundings->StreetDetectionRange = 4;
  WalkTo({{-1, 0}, {7, 0}});
  EXPECT_NEAR(GroundHeight, 0, 0.01f);
}

// From the trench, tracking finds no asphalt, only a low step behind the user. This step must not count as the street.
TEST_F(MeasuredGroundTest, SingleStepIsNotTheStreet) {
  StartOnStreet({{0, -0.5f, 40, 0.5f, -1.2f}, {0, -0.5f, 0.4f, 0.5f, -0.15f}});
  Surroundings->StreetDetectionRange = 7;
  WalkTo({{-0.5f, 0}, {1, 0, 2.7f}, {1, 0}, {2.2f, 0}, {5, 0}});
  EXPECT_NEAR(LowestGround, 0, 0.01f);
  EXPECT_NEAR(GroundHeight, 0, 0.01f);
}

// For some seconds after each calibration, there is no terrain. The ground must be found without terrain.
TEST_F(MeasuredGroundTest, FindsSteepStreetWithoutTerrain) {
  Surroundings->StreetSlope = 0.3f;
  StartOnStreet({{0, -0.5f, 40, 0.5f, -1.2f}});
  WalkTo({{-1, 0}, {3, 0, 2.7f}, {3, 0}, {3, 0, 0.5f}, {6, 0}});
  EXPECT_NEAR(GroundHeight, 0, 0.1f);
}

// With a new origin, any floor counts as the ground until most surfaces around the user are found, or until the user
// calibrates.
TEST_F(MeasuredGroundTest, AnyFloorIsGroundAfterNewOrigin) {
  const std::vector<Block> trench{{0, -0.5f, 60, 0.5f, -1.2f}};
  for (const bool isCalibrated : {false, true}) {
    StartOnStreet(trench);
    Surroundings->StreetDetectionRange = 3;
    Corrector->Reset();
    if (isCalibrated) Corrector->OnCalibrated();
    MeasureAt({-4.1f, -3});  // finds a surface in only three of eight directions, which is no majority
    WalkTo({3, 0});
    EXPECT_NEAR(GroundHeight, isCalibrated ? 0 : -1.2f, 0.01f);
    Surroundings->StreetDetectionRange = 100;
    WalkTo({3, 0});
    EXPECT_NEAR(GroundHeight, 0, 0.01f);
  }
}

}  // namespace
}  // namespace plom
