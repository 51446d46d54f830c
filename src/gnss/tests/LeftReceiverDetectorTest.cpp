#include "LeftReceiverDetector.h"

#include <gtest/gtest.h>

#include "GnssRig.h"
#include "GpsUtils.h"

namespace plom {
namespace {

// Phone and receiver go north along a street, ten fixes a second.
class LeftReceiverDetectorTest : public ::testing::Test {
 protected:
  void Go(double phonesMetres, double receiversMetres) {
    constexpr double PERIOD = 0.1;  // seconds
    const int fixes =
        static_cast<int>(std::max({std::abs(phonesMetres), std::abs(receiversMetres), 1.0}) / (Speed * PERIOD));
    for (int i = 0; i < fixes; ++i) {
      Phone += phonesMetres / fixes;
      Receiver += receiversMetres / fixes;
      const double noise = Accuracy * (i % 2 == 0 ? 1 : -1);
      const Geodetic place = GpsUtils::EnuToGeodetic({0, Receiver + noise, 0}, 51, 1, 0);
      GnssData fix = Fix(place.Latitude, place.Longitude, Accuracy);
      fix.MeasuredAt = Seconds += PERIOD;
      Watch.UpdatePosition(fix);
      Watch.Update({fix, {.Position = {0, 0, Phone}}}, TrackedSince);
    }
  }

  // In a car, whose seats do not move. It starts and stops gently. Returns true if the receiver was missed on the way.
  bool Drive(double metres) {
    bool wasMissed = false;
    for (double driven = 0.5; driven < metres; ++driven) {
      Speed = std::min(10.0, std::sqrt(2 * std::min(driven, metres - driven)));
      Go(0, 1);
      wasMissed |= Watch.IsLeftBehind();
    }
    Speed = 1.3;
    return wasMissed;
  }

  LeftReceiverDetector Watch;
  double Phone = 0, Receiver = 0, Accuracy = 0.02, TrackedSince = 1;
  double Seconds = 0, Speed = 1.3;  // metres a second
};

TEST_F(LeftReceiverDetectorTest, DetectsReceiverThatWasLeftBehind) {
  Go(50, 50);
  Go(4.5, 0);  // he works beside it
  EXPECT_FALSE(Watch.IsLeftBehind());
  Go(1, 0);
  EXPECT_TRUE(Watch.IsLeftBehind());
  Go(20, 0);
  Go(-24, 0);
  EXPECT_TRUE(Watch.IsLeftBehind());  // 1.5 m away
  Go(-1, 0);
  EXPECT_FALSE(Watch.IsLeftBehind());
  Go(-30, -30);
  EXPECT_FALSE(Watch.IsLeftBehind());
}

TEST_F(LeftReceiverDetectorTest, IsWithUserAfterMovingTogether) {
  Go(20, 0);
  Go(0, 4);  // a colleague moves it
  EXPECT_TRUE(Watch.IsLeftBehind());
  Go(0, 16);  // and brings it
  Go(3, 3);
  EXPECT_FALSE(Watch.IsLeftBehind());

  Go(20, 0);
  TrackedSince = 2;  // what lies between is not known
  Go(-10, 0);
  EXPECT_TRUE(Watch.IsLeftBehind());
  EXPECT_FALSE(Watch.LastSampleWithUser(TrackedSince));
  Go(-10, 0);
  Go(3, 3);
  EXPECT_FALSE(Watch.IsLeftBehind());
}

// It lay in the van, and he comes back to that with the phone in his pocket.
TEST_F(LeftReceiverDetectorTest, IsWithUserBeyondRangeOfConnection) {
  for (const bool hasGap : {true, false}) {
    SCOPED_TRACE(hasGap);
    Go(50, 50);
    Go(20, 0);
    EXPECT_TRUE(Watch.IsLeftBehind());
    if (hasGap) ++TrackedSince;
    Drive(60);
    EXPECT_TRUE(Watch.IsLeftBehind());
    Drive(240);
    EXPECT_FALSE(Watch.IsLeftBehind());
    Go(10, 0);
    EXPECT_TRUE(Watch.IsLeftBehind());
    EXPECT_TRUE(Watch.LastSampleWithUser(TrackedSince));
    Go(-10, 0);
  }
}

// He has unlocked the phone: the receiver may lie in the van, or stand beside him on its pole.
TEST_F(LeftReceiverDetectorTest, MayBeLeftAfterTrackingWasInterrupted) {
  Go(50, 50);
  EXPECT_FALSE(Watch.MayBeLeftBehind());
  ++TrackedSince;
  Go(2.5, 0);
  EXPECT_TRUE(Watch.MayBeLeftBehind());
  Go(1, 0);
  EXPECT_TRUE(Watch.IsLeftBehind());
  Go(-3.5, 0);  // it may still lie far from there
  EXPECT_TRUE(Watch.IsLeftBehind());
  EXPECT_FALSE(Watch.LastSampleWithUser(TrackedSince));
  Go(2, 2);
  EXPECT_FALSE(Watch.MayBeLeftBehind() || Watch.IsLeftBehind());

  ++TrackedSince;
  Go(0, 6);  // in a colleague's hand
  EXPECT_TRUE(Watch.IsLeftBehind());
  Go(2, 2);

  ++TrackedSince;
  Drive(80);  // he sits in a car, or sees it drive away
  EXPECT_TRUE(Watch.MayBeLeftBehind());
  Drive(80);
  EXPECT_FALSE(Watch.MayBeLeftBehind() || Watch.IsLeftBehind());
}

// Where the user is without it stays known. Steps of both at the same time are chance.
TEST_F(LeftReceiverDetectorTest, IsLeftIfColleagueWalksAwayWithIt) {
  Go(20, 20);
  Go(0, 4.5);  // round the user
  EXPECT_FALSE(Watch.IsLeftBehind());
  Go(0, 15);
  EXPECT_TRUE(Watch.IsLeftBehind());
  for (const double way : {8, -8, 8}) {
    Go(way, way);
    Go(0, 3);
    EXPECT_TRUE(Watch.IsLeftBehind());
  }
  ASSERT_TRUE(Watch.LastSampleWithUser(TrackedSince));
  EXPECT_NEAR(Watch.LastSampleWithUser(TrackedSince)->Phone.Position.z, 20, 1.5);
  Go(Receiver - Phone, 0);
  Go(2, 2);
  EXPECT_FALSE(Watch.IsLeftBehind());
}

TEST_F(LeftReceiverDetectorTest, IsLeftIfColleagueTakesItFromCar) {
  Go(20, 20);
  Drive(45);
  Go(0, 0);
  Seconds += 5;
  Go(0, 7);
  EXPECT_TRUE(Watch.IsLeftBehind());
}

// He comes from under trees.
TEST_F(LeftReceiverDetectorTest, DetectsDistanceOnceFixesAreAccurate) {
  Accuracy = 3;
  Go(40, 40);
  Accuracy = 0.02;
  Go(0, 9);
  EXPECT_TRUE(Watch.IsLeftBehind());
}

// Its battery was empty, and he has walked on since.
TEST_F(LeftReceiverDetectorTest, DetectsDistanceAfterFixesResume) {
  Go(20, 20);
  for (const auto& [behind, isLeft] : {std::pair(2, false), std::pair(10, true)}) {
    Phone += 40;
    Receiver += 40 - behind;
    Seconds += 60;
    Go(0, 0);
    EXPECT_EQ(Watch.IsLeftBehind(), isLeft);
  }
}

// It has just been switched on, and finds its place within seconds.
TEST_F(LeftReceiverDetectorTest, IgnoresErrorsOfFirstFixes) {
  Accuracy = 3;
  Go(0, -7);
  Accuracy = 0.02;
  Go(0, 0);
  EXPECT_FALSE(Watch.IsLeftBehind());
  Go(6, 0);
  EXPECT_TRUE(Watch.IsLeftBehind());
}

// He has unlocked the phone under trees.
TEST_F(LeftReceiverDetectorTest, AccurateFixesNeedOnlyShortStepTogether) {
  Accuracy = 3;
  Go(5, 5);
  EXPECT_TRUE(Watch.MayBeLeftBehind());
  Accuracy = 0.02;
  Go(2, 2);
  EXPECT_FALSE(Watch.MayBeLeftBehind());
  Go(6, 0);
  EXPECT_TRUE(Watch.IsLeftBehind());
}

// The van starts gently, and at the end rolls into a parking space.
TEST_F(LeftReceiverDetectorTest, IsWithUserInVehicle) {
  Go(20, 20);
  EXPECT_FALSE(Drive(45));
  Go(0, 8);
  EXPECT_FALSE(Watch.IsLeftBehind());
}

TEST_F(LeftReceiverDetectorTest, IsWithUserAtAnyAccuracy) {
  for (const double accuracy : {0.02, 0.5, 3.0}) {
    SCOPED_TRACE(accuracy);
    Accuracy = accuracy;
    for (const double way : {3, 40, -20, 8}) {
      Go(way, way);
      EXPECT_FALSE(Watch.IsLeftBehind());
    }
    for (const double way : {45, 500}) {
      Drive(way);
      EXPECT_FALSE(Watch.IsLeftBehind());
    }
    Go(6, 6);
    EXPECT_FALSE(Watch.IsLeftBehind());
    Go(50, 0);
    EXPECT_TRUE(Watch.IsLeftBehind());
    Go(-50, 0);
  }
}

}  // namespace
}  // namespace plom
