#include <gtest/gtest.h>

#include "Scene.h"
#include "TestRig.h"

namespace plom {
namespace {

struct TestComponent : Component {};

using Steps = std::vector<std::string>;

Routine Inner(Steps* steps) {
  steps->push_back("inner");
  co_yield NextFrame{};
  steps->push_back("inner ends");
}

Routine Outer(Steps* steps) {
  steps->push_back("outer");
  co_yield Inner(steps);
  steps->push_back("outer resumes");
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

Routine StepForever(int* steps) {
  while (true) {
    ++*steps;
    co_yield NextFrame{};
  }
}

Routine Failing() {
  co_yield NextFrame{};
  throw std::runtime_error("inner failure");
}

Routine FailingAtDepth(int depth) {
  if (depth == 0) co_yield Failing();
  co_yield FailingAtDepth(depth - 1);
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
  TestComponent& Owner = Object->Add<TestComponent>();
};

TEST_F(RoutineTest, RoutineResumesWhenWaitIsOver) {
  Steps steps;
  const RoutineHandle handle = Owner.StartRoutine(Outer(&steps));
  EXPECT_EQ(steps, (Steps{"outer", "inner"}));
  Rig.RunFrames();
  EXPECT_EQ(steps.back(), "outer resumes");  // in the same frame in which the inner one ends
  Rig.RunFrames(28);
  EXPECT_EQ(steps.size(), 4u);
  Rig.RunFrames(3);
  EXPECT_EQ(steps.back(), "end of frame");
  EXPECT_FALSE(handle.IsRunning());
}

Routine DeepWithVariable(int depth) {
  if (depth == 0) {
    co_yield Seconds{1000};
  } else {
    Routine inner = DeepWithVariable(depth - 1);
    co_yield inner;
  }
}

Routine WaitFor(RoutineHandle awaited) { co_yield awaited; }

TEST_F(RoutineTest, FreesLongRoutineChainsIteratively) {
  constexpr int CHAIN_LENGTH = 50000;
  const RoutineHandle deepRoutine = Owner.StartRoutine(DeepWithVariable(CHAIN_LENGTH));
  Rig.RunFrames(CHAIN_LENGTH / 1000 + 1);
  RoutineHandle last = deepRoutine;
  for (int i = 0; i < CHAIN_LENGTH; ++i) last = Owner.StartRoutine(WaitFor(last));
  EXPECT_TRUE(last.IsRunning());
  RoutineHandle(deepRoutine).Stop();
  EXPECT_FALSE(last.IsRunning());
}

TEST_F(RoutineTest, RunsDeeplyNestedRoutines) {
  int reachedDepth = 0;
  Owner.StartRoutine(Deep(900, &reachedDepth));
  Rig.RunFrames();
  EXPECT_EQ(reachedDepth, 901);
  reachedDepth = 0;
  Owner.StartRoutine(Deep(50000, &reachedDepth));
  Rig.RunFrames(200);  // needs many frames, as a routine can resume only 1000 times in each
  EXPECT_EQ(reachedDepth, 50001);
  EXPECT_GT(Rig.LogCount("resumed 1000 times"), 0);
}

TEST_F(RoutineTest, ExceptionsReachWaitingRoutineOrLog) {
  std::string caught;
  Owner.StartRoutine(Catching(&caught));
  Rig.RunFrames(5);
  EXPECT_EQ(caught, "inner failure");
  EXPECT_EQ(Rig.LogCount("inner failure"), 1);

  Rig.ClearLog();
  Owner.StartRoutine(FailingAtDepth(3000));  // the exception needs several frames to reach the outermost routine
  Rig.RunFrames(10);
  EXPECT_EQ(Rig.LogCount("inner failure"), 1);

  const auto polling = [](std::string* caught) -> Routine {
    try {
      co_yield Until{[]() -> bool { throw std::runtime_error("broken condition"); }};
    } catch (const std::exception& error) {
      *caught = error.what();
    }
  };
  Owner.StartRoutine(polling(&caught));
  Rig.RunFrames();
  EXPECT_EQ(caught, "broken condition");
}

Routine ReportOutcome(RoutineHandle awaited, Steps* steps) {
  const std::shared_ptr<void> onExit(nullptr, [steps](void*) { steps->push_back("left"); });
  try {
    co_yield awaited;
    steps->push_back("resumed");
  } catch (const std::exception& error) {
    steps->push_back(error.what());
  }
}

TEST_F(RoutineTest, WaitsForStartedRoutine) {
  Steps steps;
  auto& other = SceneObject::Create("other")->Add<TestComponent>();
  other.StartRoutine(ReportOutcome(Owner.StartRoutine(Inner(&steps)), &steps));
  Rig.RunFrames();
  EXPECT_EQ(steps, (Steps{"inner", "inner ends", "resumed", "left"}));

  steps.clear();
  other.StartRoutine(ReportOutcome(Owner.StartRoutine(Failing()), &steps));
  Rig.RunFrames();
  EXPECT_EQ(steps, (Steps{"inner failure", "left"}));
  EXPECT_EQ(Rig.LogCount("inner failure"), 0);

  steps.clear();
  other.StartRoutine(ReportOutcome(Owner.StartRoutine(Failing()), &steps));
  other.StopAllRoutines();
  Rig.RunFrames();
  EXPECT_EQ(steps, Steps{"left"});
  EXPECT_EQ(Rig.LogCount("inner failure"), 1);  // logged, as no routine waits for it any more

  steps.clear();
  Routine awaitedRoutine = Inner(&steps);
  RoutineHandle handle = Owner.StartRoutine(awaitedRoutine);
  EXPECT_THROW(other.StartRoutine(awaitedRoutine), std::logic_error);
  const RoutineHandle waiting = other.StartRoutine(ReportOutcome(handle, &steps));
  handle.Stop();
  EXPECT_EQ(steps, (Steps{"inner", "left"}));  // the waiting routine is freed, but never resumed
  EXPECT_TRUE(awaitedRoutine.HasEnded());      // although this copy still exists
  EXPECT_FALSE(waiting.IsRunning());
}

TEST_F(RoutineTest, WaitsForJobButNotForNanDelay) {
  int steps = 0;
  const auto wait = [](int* steps) -> Routine {
    const auto job = std::make_shared<Job<int>>();
    RunInThreadPool([job] { job->Complete(7); });
    co_yield job;
    *steps += job->Result();
    co_yield Seconds{std::nan("")};
    ++*steps;
  };
  Owner.StartRoutine(wait(&steps));
  EXPECT_TRUE(Rig.RunUntil([&] { return steps == 8; }));
}

TEST_F(RoutineTest, RoutinesResumeInStartOrder) {
  bool isSet = false, wasSeen = false;
  const auto setFlag = [](bool* flag) -> Routine {
    co_yield NextFrame{};
    *flag = true;
  };
  const auto waitForFlag = [](const bool* flag, bool* wasSeen) -> Routine {
    co_yield Until{[flag] { return *flag; }};
    *wasSeen = true;
  };
  Owner.StartRoutine(setFlag(&isSet));
  Owner.StartRoutine(waitForFlag(&isSet, &wasSeen));
  int steps = 0;  // of a routine that is started while others are resumed
  const auto startInNextFrame = [](TestComponent* host, int* steps) -> Routine {
    co_yield NextFrame{};
    host->StartRoutine(StepForever(steps));
  };
  Owner.StartRoutine(startInNextFrame(&Owner, &steps));
  Rig.RunFrames();
  EXPECT_TRUE(wasSeen);
  EXPECT_EQ(steps, 1);
  Rig.RunFrames();
  EXPECT_EQ(steps, 2);
}

// A routine must yield exactly its result type, because the caller reads the result as this type.
static_assert(IsYieldOf<double, double> && IsYieldOf<Seconds, double> && !IsYieldOf<int, double>);
static_assert(!IsYieldOf<std::nullptr_t, std::shared_ptr<int>>);

TEST_F(RoutineTest, RoutineCanBeSteppedManually) {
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

Routine StopsAllInFirstStep(TestComponent* host, int* steps) {
  host->StopAllRoutines();
  ++*steps;
  co_yield NextFrame{};
  ++*steps;
}

Routine StopsAllInSecondStep(TestComponent* host, int* steps) {
  ++*steps;
  co_yield NextFrame{};
  host->StopAllRoutines();
  ++*steps;  // the running step finishes
  co_yield NextFrame{};
  ++*steps;
}

Routine DestroysOwner(Ref<SceneObject> object, Steps* steps) {
  steps->push_back("destroys");
  Destroy(object);
  co_yield Inner(steps);
}

Routine WaitsForDestroyer(Ref<SceneObject> object, Steps* steps) {
  co_yield DestroysOwner(object, steps);
  steps->push_back("resumes");
}

// A routine destroys its owner, then yields another routine. That must not start: it would use destroyed objects.
TEST_F(RoutineTest, RoutineStartsNothingAfterDestroyingOwner) {
  Steps steps;
  Owner.StartRoutine(WaitsForDestroyer(Object, &steps));
  Rig.RunFrames(3);
  EXPECT_EQ(steps, Steps{"destroys"});
}

TEST_F(RoutineTest, RoutineStopsWithItsOwner) {
  int steps = 0;
  Owner.StartRoutine(StopsAllInSecondStep(&Owner, &steps));
  Rig.RunFrames(5);
  EXPECT_EQ(steps, 2);
  Owner.StartRoutine(StopsAllInFirstStep(&Owner, &steps));
  Rig.RunFrames(3);
  EXPECT_EQ(steps, 3);

  int counter = 0;
  Owner.SetEnabled(false);  // this stops only the frame hooks
  Owner.StartRoutine(StepForever(&counter));
  Rig.RunFrames(3);
  EXPECT_EQ(counter, 4);
  Object->SetActive(false);
  Object->SetActive(true);
  Rig.RunFrames(3);
  EXPECT_EQ(counter, 4);
  Object->SetActive(false);
  Owner.StartRoutine(StepForever(&counter));  // runs only its first step
  Object->SetActive(true);
  Rig.RunFrames(3);
  EXPECT_EQ(counter, 5);
  Owner.StartRoutine(StepForever(&counter));
  DestroyNow(Object);
  Rig.RunFrames(3);
  EXPECT_EQ(counter, 6);
}

}  // namespace
}  // namespace plom
