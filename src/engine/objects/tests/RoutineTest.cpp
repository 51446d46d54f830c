#include <gtest/gtest.h>

#include "Scene.h"
#include "TestRig.h"

namespace plom {
namespace {

struct Host : Component {};

using Steps = std::vector<std::string>;

Routine Inner(Steps* steps) {
  steps->push_back("inner");
  co_yield NextFrame{};
  steps->push_back("inner ends");
}

Routine Outer(Steps* steps) {
  steps->push_back("outer");
  co_yield Inner(steps);
  steps->push_back("outer goes on");
  co_yield Seconds{1};
  steps->push_back("a second later");
  co_yield EndOfFrame{};
  steps->push_back("end of frame");
}

Routine Deep(int depth, int* reached) {
  if (depth == 0) co_yield NextFrame{};
  if (depth > 0) co_yield Deep(depth - 1, reached);
  ++*reached;
}

Routine Failing() {
  co_yield NextFrame{};
  throw std::runtime_error("inner failure");
}

Routine Catching(std::string* caught) {
  try {
    co_yield Failing();
  } catch (const std::exception& error) {
    *caught = error.what();
  }
  co_yield Failing();
}

class RoutineTest : public ::testing::Test {
 protected:
  TestRig Rig;
  Ref<SceneObject> Object = SceneObject::Create("host");
  Host& Owner = Object->Add<Host>();
};

TEST_F(RoutineTest, WaitsForWhatItYields) {
  Steps steps;
  const RoutineHandle handle = Owner.StartRoutine(Outer(&steps));
  EXPECT_EQ(steps, (Steps{"outer", "inner"}));
  Rig.RunFrames();
  EXPECT_EQ(steps.back(), "outer goes on");  // in the same step in which the inner one ends
  Rig.RunFrames(28);
  EXPECT_EQ(steps.size(), 4u);
  Rig.RunFrames(3);
  EXPECT_EQ(steps.back(), "end of frame");
  EXPECT_FALSE(handle.IsRunning());
}

TEST_F(RoutineTest, NestsDeeplyWithoutFramesOrRecursion) {
  int reached = 0;
  Owner.StartRoutine(Deep(900, &reached));
  Rig.RunFrames();
  EXPECT_EQ(reached, 901);
  reached = 0;
  Owner.StartRoutine(Deep(50000, &reached));
  Rig.RunFrames(200);  // a thousand resumptions a frame
  EXPECT_EQ(reached, 50001);
  EXPECT_GT(Rig.Logged("resumed 1000 times"), 0);
}

TEST_F(RoutineTest, FailuresReachWhoWaitsElseTheLog) {
  std::string caught;
  Owner.StartRoutine(Catching(&caught));
  Rig.RunFrames(5);
  EXPECT_EQ(caught, "inner failure");
  EXPECT_EQ(Rig.Logged("inner failure"), 1);
}

TEST_F(RoutineTest, IsAValueUntilItIsStarted) {
  const auto numbers = []() -> Routine {
    co_yield 1;
    co_yield std::string("two");
  };
  Routine routine = numbers();
  EXPECT_FALSE(routine.Current().has_value());
  EXPECT_TRUE(routine.Step());
  EXPECT_EQ(std::any_cast<int>(routine.Current()), 1);
  EXPECT_TRUE(routine.Step());
  EXPECT_FALSE(routine.Step());
  EXPECT_EQ(std::any_cast<std::string>(routine.Current()), "two");
}

Routine StopsAll(Host* host, int* steps) {
  ++*steps;
  co_yield NextFrame{};
  host->StopAllRoutines();
  ++*steps;  // the running step finishes
  co_yield NextFrame{};
  ++*steps;
}

TEST_F(RoutineTest, EndsWithItsHost) {
  int steps = 0;
  Owner.StartRoutine(StopsAll(&Owner, &steps));
  Rig.RunFrames(5);
  EXPECT_EQ(steps, 2);

  const auto count = [](int* counter) -> Routine {
    while (true) {
      ++*counter;
      co_yield NextFrame{};
    }
  };
  int counter = 0;
  Owner.SetEnabled(false);  // frame hooks only
  Owner.StartRoutine(count(&counter));
  Rig.RunFrames(3);
  EXPECT_EQ(counter, 4);
  Object->SetActive(false);
  Object->SetActive(true);
  Rig.RunFrames(3);
  EXPECT_EQ(counter, 4);
  Object->SetActive(false);
  Owner.StartRoutine(count(&counter));  // one step, no more
  Object->SetActive(true);
  Rig.RunFrames(3);
  EXPECT_EQ(counter, 5);
  Owner.StartRoutine(count(&counter));
  DestroyNow(Object);
  Rig.RunFrames(3);
  EXPECT_EQ(counter, 6);
}

}  // namespace
}  // namespace plom
