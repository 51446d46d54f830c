#include "HeightCorrectors.h"
#include "SceneExtensions.h"
#include "VectorExtensions.h"
#include "WalkRig.h"

namespace plom {
namespace {

// All in metres, heights above the street.

// Something that stands on the street or is dug into it; of several the last one counts.
struct Block {
  float West, South, East, North, Height;
};

// Where he goes next, and how high he holds the phone above the floor below it.
struct Look {
  float East, North, Height = 1.5f;
};

struct Site : Component, ISpatialIntersectionDetector {
  std::vector<Block> Blocks;
  float Street = 0;
  float Found = 100;  // about where he begins; beyond, tracking finds nothing but what is dug into the street
  float Basket = 0;   // carries him; none where it is 0
  float Slope = 0;    // metres up for each to the north

  float HeightAt(const Vector3& place) const {
    constexpr float SIDE = 0.6f;  // of the basket, to each side
    if (Basket > 0 && glm::distance(SkipY(place), SkipY(MainCamera().Position())) < SIDE) return Basket;
    float height = 0;
    for (const Block& block : Blocks)
      if (block.West < place.x && place.x < block.East && block.South < place.z && place.z < block.North)
        height = block.Height;
    return height + Slope * place.z;
  }
  std::optional<Vector3> GetIntersection(const Vector3& origin, const Vector3&) const override {
    const float height = HeightAt(origin);
    const bool isFound = height < 0 || glm::distance(SkipY(origin), {-7, 0, -3}) < Found;
    return isFound && height + Street < origin.y ? std::optional(Vector3(origin.x, height + Street, origin.z))
                                                 : std::nullopt;
  }
  void StopIntersectionVisualization() override {}
  void StartIntersectionVisualization() override {}
};

class MeasuredGroundTest : public WalkTest {
 protected:
  MeasuredGroundTest() : Place(&Owner->Object().Add<Site>()) { Begin({}); }

  // With a walk on the open street, on which the scene stands.
  void Begin(std::vector<Block> blocks) {
    Place->Blocks = std::move(blocks);
    PlaceScene(Place->Street);
    Corrector.emplace(&*Place, &*Location, &*Scene);
    Corrector->Calibrated();
    Hold({-9, -3});
    Go({-6, -3});
  }
  void PlaceScene(float ground) {
    Location->SetUserHeight(-ground);  // without terrain it lies so far below the scene's root
    Ground = ground;
  }
  // As the application does.
  void Calibrate() {
    const auto height = Corrector->MeasureHeight();
    const float above = height && height->IsPlausible() ? height->AboveGround : UNMEASURED;
    PlaceScene(Eye->Position().y - above);
    Corrector->Calibrated();
  }
  void Hold(const Look& look) {
    Eye->SetPosition({look.East, 0, look.North});
    Eye->Translate(UP * (Place->HeightAt(Eye->Position()) + Place->Street + look.Height));
    Last = look;
    if (const auto height = Corrector->MeasureHeight()) Ground = Eye->Position().y - height->AboveGround;
    Highest = std::max(Highest, Ground);
    Lowest = std::min(Lowest, Ground);
  }
  // A look each second.
  void Go(const Look& next) {
    constexpr float SPEED = 0.8f;
    const Look from = Last;
    const float metres = std::hypot(next.East - from.East, next.North - from.North);
    const int looks = std::max(1, static_cast<int>(std::ceil(metres / SPEED)));
    for (int i = 1; i <= looks; ++i) {
      const float share = static_cast<float>(i) / static_cast<float>(looks);
      Hold({std::lerp(from.East, next.East, share), std::lerp(from.North, next.North, share), next.Height});
    }
  }
  void Go(const std::vector<Look>& way) {
    for (const Look& next : way) Go(next);
  }

  static constexpr float UNMEASURED = 1.2f;  // the user's height until somebody tells it

  const Ref<Site> Place;
  std::optional<ArHeightCorrector> Corrector;
  Look Last{};
  float Ground = 0, Highest = 0, Lowest = 0;  // as it was measured
};

constexpr float UNEVEN = 0.1f;

// To the east, each 0.3 m long and 0.2 m high or less, and then a floor.
std::vector<Block> Steps(float height, float halfWidth, float highest = 0.2f) {
  constexpr float LENGTH = 0.3f, END = 40;
  const int count = static_cast<int>(std::ceil(std::abs(height) / highest));
  std::vector<Block> steps;
  for (int i = 0; i < count; ++i)
    steps.push_back({LENGTH * static_cast<float>(i), -halfWidth, END, halfWidth,
                     height * static_cast<float>(i + 1) / static_cast<float>(count)});
  return steps;
}

TEST_F(MeasuredGroundTest, HoweverHeGetsIntoATrenchTheStreetIsTheGround) {
  for (const float depth : {0.3f, 0.45f, 1.2f, 3.6f}) {
    const std::vector<Block> trench{{0, -0.5f, 40, 0.5f, -depth}};
    const struct {
      const char* What;
      std::vector<Block> Site;
      std::vector<Look> Way;
    } cases[]{{"looks down from its edge", trench, {{-1, 0}, {1, 0, depth + 1.5f}, {20, 0, depth + 1.5f}, {20, 2}}},
              {"climbs down", trench, {{-1, 0}, {1, 0, depth + 1.5f}, {1, 0}, {1, 0, 0.3f}, {20, 0}, {20, 2}}},
              {"takes steps", Steps(-depth, 0.5f), {{-1, 0}, {12, 0}, {12, 0, 0.3f}, {-1, 0}}},
              {"takes a ramp", Steps(-depth, 0.5f, 0.06f), {{-1, 0}, {25, 0}, {-1, 0}}}};
    for (const auto& [what, site, way] : cases) {
      SCOPED_TRACE(Format("{0} m deep: {1}", depth, what));
      Highest = Lowest = 0;
      Begin(site);
      Go(way);
      EXPECT_GT(Lowest, -UNEVEN - 0.01f);
      EXPECT_LT(Highest, 0.01f);
      EXPECT_NEAR(Ground, 0, 0.01f);
    }
  }
}

// The phone hangs from his hand on the way, or is locked, and he may lift it over the trench. By then the scene stands
// a little wrong, or anywhere. On dark asphalt nothing was found before, or nothing is since.
TEST_F(MeasuredGroundTest, HoweverHeLiftsHisPhoneAtATrenchTheStreetIsTheGround) {
  enum Way { WithTracking, ByGuess, Locked };
  constexpr float MOST = 0.31f;  // where nobody has measured how he holds the phone
  for (const float depth : {0.9f, 1.2f, 2.0f})
    for (const Way way : {WithTracking, ByGuess, Locked})
      for (const float east : {-1.0f, 0.5f})
        for (const float lifted : {0.7f, 1.5f})
          for (const float found : {0.0f, 8.0f, 100.0f}) {
            SCOPED_TRACE(Format("{0} m deep, way {1}, lifted at {2} m from {3} m, street found for {4} m", depth,
                                static_cast<int>(way), east, lifted, found));
            Place->Street = 0;
            Place->Found = found;
            Begin({{0, -0.5f, 40, 0.5f, -depth}});
            if (way == ByGuess) {
              Corrector->ResetGround();
              Place->Street = 0.2f;
            } else if (way == Locked) {
              Corrector->Reset();
              Place->Street = 0.7f;
            }
            const float below = east > 0 ? depth : 0;
            Go({{east, 0, below + lifted}, {east, 0, below + 1.5f}});
            if (way == Locked) Calibrate();
            Highest = Lowest = Place->Street;
            Go({{0.5f, 0, depth + 1.5f},
                {1, 0},
                {5, 0},
                {5, 0, 0.4f},
                {7, 0},
                {7, 0, depth + 1.5f},
                {7, 1.5f},
                {7, 3}});
            EXPECT_GT(Lowest, Place->Street - MOST);
            EXPECT_LT(Highest, Place->Street + MOST);
          }
}

TEST_F(MeasuredGroundTest, TheGroundIsWhatMostRoundHimSharesOrWhereHeCanWalkOn) {
  const auto cars = [](float height) {
    return std::vector<Block>{{-2.5f, 0.5f, 2, 2.4f, height}, {-2.5f, -2.4f, 2, -0.5f, height}};
  };
  std::vector<Block> cellar = Steps(-2.7f, 0.6f);
  cellar.push_back({4, -9, 40, 9, -2.7f});
  constexpr float STREET = 0;
  const struct {
    const char* What;
    std::vector<Block> Site;
    std::vector<Look> Way;
    float Ground;  // in the end
  } cases[]{{"in a pit", {{-1.5f, -1.5f, 1.5f, 1.5f, -1.5f}}, {{-1.2f, 0}, {0, 0}, {1.2f, 1.2f}, {1.2f, -1}}, STREET},
            {"between parked cars", cars(1.5f), {{-4, 0}, {0, 0}, {0, 0}}, STREET},
            {"the phone over a bonnet", cars(1), {{-4, 0}, {0, 0}, {0, 0.7f, 0.5f}, {0, 0.7f, 0.5f}}, STREET},
            {"over a hedge", {{0, -20, 1, 20, 1}}, {{-0.4f, 0}, {0.3f, 0, 0.6f}, {0.3f, 5, 0.6f}}, STREET},
            {"in a wall's corner", {{0, -9, 9, 9, 2}, {-9, 0, 9, 9, 2}}, {{-0.4f, -0.4f}, {-0.4f, -0.4f}}, STREET},
            {"on a bridge", {{0, -20, 15, 20, -3}, {0, -1, 15, 1, 0}}, {{-1, 0}, {14, 0}}, STREET},
            {"along a terrace's edge", {{-20, 0.5f, 40, 20, -1.5f}}, {{-1, 0}, {14, 0}}, STREET},
            {"up wide stairs", Steps(3.4f, 4), {{-1, 0}, {2.9f, 0}}, 2},
            {"on the terrace above", Steps(3.4f, 4), {{-1, 0}, {10, 0}}, 3.4f},
            {"up a ramp", Steps(1, 1.2f, 0.02f), {{-1, 0}, {14, 0}}, 0.94f},
            {"in a cellar", cellar, {{-1, 0}, {12, 0}}, -2.7f},
            {"in a wide pit's corner", Steps(-1.5f, 2.5f, 0.07f), {{-1, 0}, {14, 0}, {14, 2.2f}}, -1.5f},
            {"out of it by a ladder",
             Steps(-1.5f, 2.5f, 0.07f),
             {{-1, 0}, {14, 0}, {14, 2.2f}, {14, 2.3f, 2.8f}, {14, 2.9f}},
             STREET}};
  for (const auto& [what, site, way, ground] : cases) {
    SCOPED_TRACE(what);
    Begin(site);
    Go(way);
    EXPECT_NEAR(Ground, ground, 0.05f);
  }
}

TEST_F(MeasuredGroundTest, WhoIsLiftedLeavesTheGroundBelow) {
  for (const float top : {1.0f, 8.0f}) {  // a stepladder, a lift's basket
    Begin({});
    for (float height = 0.25f; height <= top; height += 0.25f) {
      Place->Basket = height;
      Go({Last.East + 0.1f, Last.North});
      EXPECT_NEAR(Ground, 0, UNEVEN) << height;
    }
    Place->Basket = 0;
  }
}

// Tracking finds no asphalt when it is wet, but the soil of a trench.
TEST_F(MeasuredGroundTest, WhereNothingElseIsFoundTheGroundStaysUntilHeHasGoneFarOnAnotherFloor) {
  Place->Found = 4;
  Begin({{30, -0.5f, 60, 0.5f, -1.2f}});
  Go({{29, 0}, {31, 0, 2.7f}, {31, 0}, {31, 0, 0.4f}, {38, 0}});
  EXPECT_NEAR(Ground, 0, 0.01f);
  Corrector->Jump(UP * 0.3f);  // tracking has set its map right
  Place->Street = 0.3f;
  Go({39, 0});
  EXPECT_NEAR(Ground, 0.3f, 0.01f);
  Go({42, 0});
  EXPECT_NEAR(Ground, -0.9f, 0.01f);
}

// From the trench's floor only the lowest part of a step behind him is seen, and no asphalt.
TEST_F(MeasuredGroundTest, TheOnlyStepThatIsFoundIsNotTheStreet) {
  Begin({{0, -0.5f, 40, 0.5f, -1.2f}, {0, -0.5f, 0.4f, 0.5f, -0.15f}});
  Place->Found = 7;
  Go({{-0.5f, 0}, {1, 0, 2.7f}, {1, 0}, {2.2f, 0}, {5, 0}});
  EXPECT_NEAR(Lowest, 0, 0.01f);
  EXPECT_NEAR(Ground, 0, 0.01f);
}

// As for some seconds after each calibration.
TEST_F(MeasuredGroundTest, WithoutTerrainASteepStreetIsTheGroundOfATrenchAcrossIt) {
  Place->Slope = 0.3f;
  Begin({{0, -0.5f, 40, 0.5f, -1.2f}});
  Go({{-1, 0}, {3, 0, 2.7f}, {3, 0}, {3, 0, 0.5f}, {6, 0}});
  EXPECT_NEAR(Ground, 0, 0.1f);
}

TEST_F(MeasuredGroundTest, OnceTrackingHasBegunAnewHisFloorIsTheGroundUntilMostIsKnownOrHeHasCalibrated) {
  const std::vector<Block> trench{{0, -0.5f, 60, 0.5f, -1.2f}};
  for (const bool isCalibrated : {false, true}) {
    Begin(trench);
    Place->Found = 3;
    Corrector->Reset();
    if (isCalibrated) Corrector->Calibrated();
    Hold({-4.1f, -3});  // where three places are known
    Go({3, 0});
    EXPECT_NEAR(Ground, isCalibrated ? 0 : -1.2f, 0.01f);
    Place->Found = 100;
    Go({3, 0});
    EXPECT_NEAR(Ground, 0, 0.01f);
  }
}

}  // namespace
}  // namespace plom
