/*
 * Runs coroutines on a component and checks when they start, resume, fail and stop. Each coroutine
 * leaves a trace, such as an entry in Steps or a counter, and the tests compare this trace after
 * advancing frames with the test rig. StartRoutine() runs a routine up to its first wait before it
 * returns, so a trace can exist before any frame has run. Yielding another routine or a handle
 * suspends the caller until that routine has ended, and an exception travels the same way back.
 * One test calls Step() itself instead of using frames.
 */
#include <gtest/gtest.h>

#include "Scene.h"
#include "TestRig.h"

namespace plom {
namespace {

struct TestComponent : Component {};

using Steps = std::vector<std::string>;

Routine InnerRoutine(Steps* steps) {
  steps->push_back("inner");
  co_yield NextFrame{};
  steps->push_back("inner ends");
}

Routine OuterRoutine(Steps* steps) {
  steps->push_back("outer");
  co_yield InnerRoutine(steps);
  steps->push_back("outer resumes");
  co_yield Seconds{1};
  steps->push_back("a second later");
  co_yield EndOfFrame{};
  steps->push_back("end of frame");
}

// Counts each level after the level below it has ended, so depth 900 gives 901: one for each depth
// from 900 down to 0.
Routine CountNestedRoutines(int depth, int* endedCount) {
  if (depth == 0) co_yield NextFrame{};
  if (depth > 0) co_yield CountNestedRoutines(depth - 1, endedCount);
  ++*endedCount;
}

Routine StepForever(int* stepCount) {
  while (true) {
    ++*stepCount;
    co_yield NextFrame{};
  }
}

// Waits first, so that the exception is thrown while a frame runs and not inside StartRoutine().
Routine FailNextFrame() {
  co_yield NextFrame{};
  throw std::runtime_error("inner failure");
}

Routine FailAtDepth(int depth) {
  // The exception ends the routine here at depth 0, so the recursion never goes on to depth -1.
  if (depth == 0) co_yield FailNextFrame();
  co_yield FailAtDepth(depth - 1);
}

Routine CatchFailure(std::string* caughtMessage) {
  try {
    co_yield FailNextFrame();
  } catch (const std::exception& error) {
    *caughtMessage = error.what();
  }
  // This second failure is outside the try block. It leaves the outermost routine, which is why
  // the test finds one log entry although two exceptions were thrown.
  co_yield FailNextFrame();
}

class RoutineTest : public ::testing::Test {
 protected:
  // Declared first, so that the rig is constructed before the object and destroyed after it.
  TestRig Rig;
  Ref<SceneObject> Object = SceneObject::Create("host");
  TestComponent& RoutineOwner = Object->Add<TestComponent>();
};

TEST_F(RoutineTest, RoutineResumesWhenWaitIsOver) {
  Steps steps;
  const RoutineHandle outerRoutine = RoutineOwner.StartRoutine(OuterRoutine(&steps));
  EXPECT_EQ(steps, (Steps{"outer", "inner"}));
  Rig.RunFrames();
  EXPECT_EQ(steps.back(), "outer resumes");  // in the frame in which the inner routine ends
  Rig.RunFrames(28);
  // Still the four steps from before: the wait of one second ends only within the next three
  // frames.
  EXPECT_EQ(steps.size(), 4u);
  Rig.RunFrames(3);
  EXPECT_EQ(steps.back(), "end of frame");
  EXPECT_FALSE(outerRoutine.IsRunning());
}

Routine WaitAtDepth(int depth) {
  if (depth == 0) {
    co_yield Seconds{1000};
  } else {
    // The local variable keeps a Routine alive in each suspended level, so stopping the chain has
    // to release 50000 nested levels.
    Routine innerRoutine = WaitAtDepth(depth - 1);
    co_yield innerRoutine;
  }
}

Routine WaitForRoutine(RoutineHandle awaitedRoutine) { co_yield awaitedRoutine; }

TEST_F(RoutineTest, StopsLongChainWithoutStackOverflow) {
  constexpr int CHAIN_LENGTH = 50000;
  const RoutineHandle deepRoutine = RoutineOwner.StartRoutine(WaitAtDepth(CHAIN_LENGTH));
  // 50001 routines at 1000 per frame need 51 frames.
  Rig.RunFrames(CHAIN_LENGTH / 1000 + 1);
  RoutineHandle lastRoutine = deepRoutine;
  // Adds a second kind of chain, in which each routine waits for the handle of the one started
  // before it.
  for (int i = 0; i < CHAIN_LENGTH; ++i) lastRoutine = RoutineOwner.StartRoutine(WaitForRoutine(lastRoutine));
  EXPECT_TRUE(lastRoutine.IsRunning());
  // The temporary copy refers to the same routine as deepRoutine, which is const. Stopping it must
  // also end all routines that wait for it, directly or through others.
  RoutineHandle(deepRoutine).Stop();
  EXPECT_FALSE(lastRoutine.IsRunning());
}

TEST_F(RoutineTest, RunsDeeplyNestedRoutines) {
  int endedRoutineCount = 0;
  // 901 levels stay below the limit of 1000, so all of them can end in one frame.
  RoutineOwner.StartRoutine(CountNestedRoutines(900, &endedRoutineCount));
  Rig.RunFrames();
  EXPECT_EQ(endedRoutineCount, 901);
  endedRoutineCount = 0;
  RoutineOwner.StartRoutine(CountNestedRoutines(50000, &endedRoutineCount));
  Rig.RunFrames(200);  // many frames, because a routine can resume only 1000 times in a frame
  EXPECT_EQ(endedRoutineCount, 50001);
  EXPECT_GT(Rig.LogCount("resumed 1000 times"), 0);
}

TEST_F(RoutineTest, PassesExceptionsToWaitingRoutine) {
  std::string caughtMessage;
  RoutineOwner.StartRoutine(CatchFailure(&caughtMessage));
  Rig.RunFrames(5);
  EXPECT_EQ(caughtMessage, "inner failure");
  EXPECT_EQ(Rig.LogCount("inner failure"), 1);

  // Without this, the entry from the first part would be counted again below.
  Rig.ClearLog();
  RoutineOwner.StartRoutine(FailAtDepth(3000));  // the exception needs several frames to reach the outermost routine
  Rig.RunFrames(10);
  EXPECT_EQ(Rig.LogCount("inner failure"), 1);

  // Takes the pointer as a parameter instead of capturing it. A coroutine copies its parameters
  // into its own frame, but captures stay in the lambda object, which may be gone when the routine
  // resumes.
  const auto pollFailingCondition = [](std::string* caughtMessage) -> Routine {
    try {
      // The return type must be written out, because a body that only throws would be deduced as
      // void.
      co_yield Until{[]() -> bool { throw std::runtime_error("broken condition"); }};
    } catch (const std::exception& error) {
      *caughtMessage = error.what();
    }
  };
  RoutineOwner.StartRoutine(pollFailingCondition(&caughtMessage));
  Rig.RunFrames();
  EXPECT_EQ(caughtMessage, "broken condition");
}

Routine ReportOutcome(RoutineHandle awaitedRoutine, Steps* steps) {
  // A shared_ptr calls its deleter even for a null pointer. So "left" is added when the
  // coroutine's frame is freed, whether the routine ran to its end or was stopped while suspended.
  const std::shared_ptr<void> exitGuard(nullptr, [steps](void*) { steps->push_back("left"); });
  try {
    co_yield awaitedRoutine;
    steps->push_back("resumed");
  } catch (const std::exception& error) {
    steps->push_back(error.what());
  }
}

TEST_F(RoutineTest, WaitsForStartedRoutine) {
  Steps steps;
  auto& otherComponent = SceneObject::Create("other")->Add<TestComponent>();
  otherComponent.StartRoutine(ReportOutcome(RoutineOwner.StartRoutine(InnerRoutine(&steps)), &steps));
  Rig.RunFrames();
  EXPECT_EQ(steps, (Steps{"inner", "inner ends", "resumed", "left"}));

  steps.clear();
  otherComponent.StartRoutine(ReportOutcome(RoutineOwner.StartRoutine(FailNextFrame()), &steps));
  Rig.RunFrames();
  EXPECT_EQ(steps, (Steps{"inner failure", "left"}));
  // Not logged, because the waiting routine received the exception.
  EXPECT_EQ(Rig.LogCount("inner failure"), 0);

  steps.clear();
  otherComponent.StartRoutine(ReportOutcome(RoutineOwner.StartRoutine(FailNextFrame()), &steps));
  otherComponent.StopAllRoutines();
  Rig.RunFrames();
  EXPECT_EQ(steps, Steps{"left"});
  EXPECT_EQ(Rig.LogCount("inner failure"), 1);  // logged, because the waiting routine has been stopped

  steps.clear();
  Routine awaitedRoutine = InnerRoutine(&steps);
  RoutineHandle startedRoutine = RoutineOwner.StartRoutine(awaitedRoutine);
  // A routine that has already been started cannot be started again, even through another copy.
  EXPECT_THROW(otherComponent.StartRoutine(awaitedRoutine), std::logic_error);
  const RoutineHandle waitingRoutine = otherComponent.StartRoutine(ReportOutcome(startedRoutine, &steps));
  startedRoutine.Stop();
  EXPECT_EQ(steps, (Steps{"inner", "left"}));  // the waiting routine is freed, but never resumed
  EXPECT_TRUE(awaitedRoutine.HasEnded());      // although this copy of the routine still exists
  EXPECT_FALSE(waitingRoutine.IsRunning());
}

TEST_F(RoutineTest, WaitsForJobAndIgnoresNanDelay) {
  int stepCount = 0;
  const auto waitForJob = [](int* stepCount) -> Routine {
    const auto job = std::make_shared<Job<int>>();
    // The lambda holds its own shared_ptr, so the job outlives whichever side finishes first.
    RunInThreadPool([job] { job->Complete(7); });
    co_yield job;
    *stepCount += job->Result();
    // Every ordered comparison with NaN is false, so a plain check for "time reached" would wait
    // forever. The routine must continue instead, which raises the count from 7 to 8.
    co_yield Seconds{std::nan("")};
    ++*stepCount;
  };
  RoutineOwner.StartRoutine(waitForJob(&stepCount));
  // The thread pool finishes at an unknown time, so a fixed number of frames would make the test
  // unreliable.
  EXPECT_TRUE(Rig.RunUntil([&] { return stepCount == 8; }));
}

TEST_F(RoutineTest, RoutinesResumeInStartOrder) {
  bool isFlagSet = false, wasFlagSeen = false;
  const auto setFlag = [](bool* flag) -> Routine {
    co_yield NextFrame{};
    *flag = true;
  };
  const auto waitForFlag = [](const bool* flag, bool* wasFlagSeen) -> Routine {
    co_yield Until{[flag] { return *flag; }};
    *wasFlagSeen = true;
  };
  RoutineOwner.StartRoutine(setFlag(&isFlagSet));
  // Started after setFlag, so its condition is checked after the flag is set in the same frame. In
  // the opposite order, it would see the flag one frame later.
  RoutineOwner.StartRoutine(waitForFlag(&isFlagSet, &wasFlagSeen));
  int stepCount = 0;  // steps of the routine that startInNextFrame starts
  const auto startInNextFrame = [](TestComponent* owner, int* stepCount) -> Routine {
    co_yield NextFrame{};
    owner->StartRoutine(StepForever(stepCount));
  };
  RoutineOwner.StartRoutine(startInNextFrame(&RoutineOwner, &stepCount));
  Rig.RunFrames();
  EXPECT_TRUE(wasFlagSeen);
  // Only the step made by StartRoutine() itself: a routine started during a frame is not resumed
  // again in that frame.
  EXPECT_EQ(stepCount, 1);
  Rig.RunFrames();
  EXPECT_EQ(stepCount, 2);
}

// For example, a routine with a result of type double must not yield an int, because the caller reads a double.
static_assert(IsAllowedYield<double, double> && IsAllowedYield<Seconds, double> && !IsAllowedYield<int, double>);
// nullptr converts to a shared_ptr, but a yielded value is stored with its own type, so reading it
// as a shared_ptr would fail.
static_assert(!IsAllowedYield<std::nullptr_t, std::shared_ptr<int>>);

TEST_F(RoutineTest, RoutineCanBeSteppedManually) {
  const auto yieldTwoValues = []() -> Routine {
    co_yield 1;
    co_yield std::string("two");
  };
  Routine routine = yieldTwoValues();
  // Creating a routine runs none of its code.
  EXPECT_FALSE(routine.LastValue().has_value());
  EXPECT_TRUE(routine.Step());
  EXPECT_EQ(std::any_cast<int>(routine.LastValue()), 1);
  EXPECT_TRUE(routine.Step());
  // Step() returns false once the routine has ended, and the last value remains readable.
  EXPECT_FALSE(routine.Step());
  EXPECT_EQ(std::any_cast<std::string>(routine.LastValue()), "two");
}

// Stops itself while StartRoutine() is still running its first step. This step is completed, but
// the routine must not be resumed afterwards.
Routine StopAllInFirstStep(TestComponent* owner, int* stepCount) {
  owner->StopAllRoutines();
  ++*stepCount;
  co_yield NextFrame{};
  ++*stepCount;
}

Routine StopAllInSecondStep(TestComponent* owner, int* stepCount) {
  ++*stepCount;
  co_yield NextFrame{};
  owner->StopAllRoutines();
  ++*stepCount;  // a routine can finish the step in which it is stopped
  co_yield NextFrame{};
  ++*stepCount;
}

Routine DestroyOwner(Ref<SceneObject> object, Steps* steps) {
  steps->push_back("destroys");
  Destroy(object);
  co_yield InnerRoutine(steps);
}

Routine WaitForOwnerDestruction(Ref<SceneObject> object, Steps* steps) {
  co_yield DestroyOwner(object, steps);
  steps->push_back("resumes");
}

// A routine destroys its owner, then yields another routine. The yielded routine must not start, because it would use
// destroyed objects.
TEST_F(RoutineTest, RoutineStartsNothingAfterDestroyingOwner) {
  Steps steps;
  RoutineOwner.StartRoutine(WaitForOwnerDestruction(Object, &steps));
  Rig.RunFrames(3);
  // Neither "inner" nor "resumes" may appear: the yielded routine does not start, and the outer
  // one is stopped with the owner.
  EXPECT_EQ(steps, Steps{"destroys"});
}

TEST_F(RoutineTest, RoutineStopsWithItsOwner) {
  int stepCount = 0;
  RoutineOwner.StartRoutine(StopAllInSecondStep(&RoutineOwner, &stepCount));
  Rig.RunFrames(5);
  // One step at the start and one in the first frame. The third increment is never reached.
  EXPECT_EQ(stepCount, 2);
  RoutineOwner.StartRoutine(StopAllInFirstStep(&RoutineOwner, &stepCount));
  Rig.RunFrames(3);
  EXPECT_EQ(stepCount, 3);

  int foreverStepCount = 0;
  RoutineOwner.SetEnabled(false);  // this stops only the frame hooks
  RoutineOwner.StartRoutine(StepForever(&foreverStepCount));
  Rig.RunFrames(3);
  // One step at the start and three in the frames, although the component is disabled.
  EXPECT_EQ(foreverStepCount, 4);
  Object->SetActive(false);
  Object->SetActive(true);
  Rig.RunFrames(3);
  // Deactivating the object has stopped the routine for good, and reactivating it does not restart
  // it.
  EXPECT_EQ(foreverStepCount, 4);
  Object->SetActive(false);
  RoutineOwner.StartRoutine(StepForever(&foreverStepCount));  // runs one step, because the object is inactive
  Object->SetActive(true);
  Rig.RunFrames(3);
  EXPECT_EQ(foreverStepCount, 5);
  RoutineOwner.StartRoutine(StepForever(&foreverStepCount));
  DestroyNow(Object);
  Rig.RunFrames(3);
  EXPECT_EQ(foreverStepCount, 6);
}

}  // namespace
}  // namespace plom
