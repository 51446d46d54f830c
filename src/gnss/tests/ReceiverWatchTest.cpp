#include "ReceiverWatch.h"

#include <gtest/gtest.h>

#include "GnssRig.h"
#include "GpsUtils.h"

namespace plom {
namespace {

// Phone and receiver go north along a street, ten fixes a second.
class ReceiverWatchTest : public ::testing::Test {
 protected:
  void Go(double phonesMetres, double receiversMetres) {
    constexpr double SPEED = 0.13;  // metres a fix
    const int fixes = static_cast<int>(std::max({std::abs(phonesMetres), std::abs(receiversMetres), 1.0}) / SPEED);
    for (int i = 0; i < fixes; ++i) {
      Phone += phonesMetres / fixes;
      Receiver += receiversMetres / fixes;
      const double noise = Accuracy * (i % 2 == 0 ? 1 : -1);
      const Geodetic place = GpsUtils::EnuToGeodetic({0, Receiver + noise, 0}, 51, 1, 0);
      const GnssData fix = Fix(place.Latitude, place.Longitude, Accuracy);
      Watch.HearPlace(fix);
      Watch.Hear({fix, {.Position = {0, 0, Phone}}}, TrackedSince);
    }
  }

  ReceiverWatch Watch;
  double Phone = 0, Receiver = 0, Accuracy = 0.02, TrackedSince = 1;
};

TEST_F(ReceiverWatchTest, IsLeftWhileItLiesStillAndThePhoneIsElsewhere) {
  Go(50, 50);
  Go(4.5, 0);  // he works beside it
  EXPECT_FALSE(Watch.IsLeft());
  Go(1, 0);
  EXPECT_TRUE(Watch.IsLeft());
  Go(20, 0);
  Go(-19, 0);
  EXPECT_TRUE(Watch.IsLeft());
  Go(-6, 0);
  EXPECT_FALSE(Watch.IsLeft());
  Go(-30, -30);
  EXPECT_FALSE(Watch.IsLeft());
}

TEST_F(ReceiverWatchTest, IsWithHimAgainOnceBothGoTheSameWay) {
  Go(20, 0);
  Go(0, 4);  // a colleague moves it
  EXPECT_TRUE(Watch.IsLeft());
  Go(0, 16);  // and brings it
  Go(3, 3);
  EXPECT_FALSE(Watch.IsLeft());

  Go(20, 0);
  TrackedSince = 2;  // what lies between is not known
  Go(-10, 0);
  EXPECT_TRUE(Watch.IsLeft());
  EXPECT_FALSE(Watch.LastTogether(TrackedSince));
  Go(-10, 0);
  Go(3, 3);
  EXPECT_FALSE(Watch.IsLeft());
}

// It lay in the van, and he comes back to that with the phone in his pocket.
TEST_F(ReceiverWatchTest, IsWithHimOnceItHasDrivenFartherThanItsLinkReaches) {
  for (const bool hasGap : {true, false}) {
    SCOPED_TRACE(hasGap);
    Go(50, 50);
    Go(20, 0);
    EXPECT_TRUE(Watch.IsLeft());
    if (hasGap) ++TrackedSince;
    Go(0, 60);
    EXPECT_TRUE(Watch.IsLeft());
    Go(0, 240);
    EXPECT_FALSE(Watch.IsLeft());
    Go(10, 0);
    EXPECT_TRUE(Watch.IsLeft());
    EXPECT_TRUE(Watch.LastTogether(TrackedSince));
    Go(-10, 0);
  }
}

// He has unlocked the phone: the receiver may lie in the van, or stand beside him on its pole.
TEST_F(ReceiverWatchTest, MayHaveBeenLeftWhileHisWayWasUnknown) {
  Go(50, 50);
  EXPECT_FALSE(Watch.MayBeLeft());
  ++TrackedSince;
  Go(2.5, 0);
  EXPECT_TRUE(Watch.MayBeLeft());
  Go(1, 0);
  EXPECT_TRUE(Watch.IsLeft());
  Go(-3.5, 0);  // it may still lie far from there
  EXPECT_TRUE(Watch.IsLeft());
  EXPECT_FALSE(Watch.LastTogether(TrackedSince));
  Go(2, 2);
  EXPECT_FALSE(Watch.MayBeLeft() || Watch.IsLeft());

  ++TrackedSince;
  Go(0, 80);  // he sits in a car, or sees it drive away
  EXPECT_TRUE(Watch.MayBeLeft());
  Go(0, 80);
  EXPECT_FALSE(Watch.MayBeLeft() || Watch.IsLeft());
}

TEST_F(ReceiverWatchTest, NobodyIsDoubtedWhoHasItWithHim) {
  for (const double accuracy : {0.02, 0.5, 3.0}) {
    SCOPED_TRACE(accuracy);
    Accuracy = accuracy;
    for (const double way : {3, 40, -20, 8}) {
      Go(way, way);
      EXPECT_FALSE(Watch.IsLeft());
    }
    Go(0, 500);  // in a car, whose seats do not move
    Go(6, 6);
    EXPECT_FALSE(Watch.IsLeft());
    Go(50, 0);
    EXPECT_TRUE(Watch.IsLeft());
    Go(-50, 0);
  }
}

}  // namespace
}  // namespace plom
