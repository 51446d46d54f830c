#include <thread>

#include "AsyncDecorator.h"
#include "ExecuteOnMainThread.h"
#include "PlomTest.h"
#include "RetryPause.h"
#include "Task.h"

namespace plom {

enum class Colouring { Red, Green };
PLOM_DESCRIBE_ENUM(Colouring, Red, Green)

namespace {

struct Identity {
  std::string Token = "secret";
};

class TaskTest : public PlomTest {
 protected:
  // Runs a task to its end.
  template <class T>
  void Finish(const Task<T>& task) {
    RunCoroutine(task, Owner);
    ASSERT_TRUE(Rig.RunUntil([&] { return task.IsCompleted(); }, 5));
  }

  Host& Owner = SceneObject::Create("host")->Add<Host>();
};

template <class... Values>
Routine Yield(Values... values) {
  (co_yield values, ...);
}

Routine Fail(int* stepCount) {
  ++*stepCount;
  co_yield NextFrame{};
  throw std::runtime_error("deep failure");
}

Routine WaitFor(Routine inner) {
  const auto task = AsTask(inner);
  co_yield task.Run();
  task.Wait();
}

TEST_F(TaskTest, ResultIsTheLastYieldedValue) {
  const auto numbersTask = AsTask(RoutineOf<int>(Yield(1, 2)));
  EXPECT_EQ(FailureOf([&] { numbersTask.Result(); }), "Coroutine should be completed before get result.");
  EXPECT_EQ(FailureOf([&] { numbersTask.Wait(); }), "Coroutine should be completed before wait call.");
  Finish(numbersTask);
  EXPECT_EQ(numbersTask.Result(), 2);

  const auto noValue = AsTask(RoutineOf<int>(Yield()));
  Finish(noValue);
  EXPECT_EQ(FailureOf([&] { noValue.Result(); }),
            "Coroutine doesn't return result or result is null for value object.");
  const auto onlyNextFrame = AsTask(RoutineOf<bool>(Yield(NextFrame{})));
  Finish(onlyNextFrame);
  EXPECT_THROW(onlyNextFrame.Result(), Task<bool>::InvalidResult);
  for (const Routine& emptyRoutine : {Yield(NextFrame{}), Yield(nullptr)}) {
    const auto nullRecord = AsTask(RoutineOf<std::shared_ptr<Identity>>(emptyRoutine));
    Finish(nullRecord);
    EXPECT_EQ(nullRecord.Result(), nullptr);
  }
  const auto wrongType = AsTask(RoutineOf<std::shared_ptr<Identity>>(Yield(std::make_shared<const Identity>())));
  Finish(wrongType);
  EXPECT_EQ(FailureOf([&] { wrongType.Result(); }),
            "Coroutine has incorrect result type, expected type is Identity but returned type is Identity const");
}

TEST_F(TaskTest, InnerExceptionsReachOuterTasks) {
  int stepCount = 0;
  const auto outerTask = AsTask(WaitFor(WaitFor(Fail(&stepCount))));
  int continuationCount = 0;
  Task<> task = outerTask;
  task.ContinueWith([&](const Task<>& ended) {
    ++continuationCount;
    EXPECT_TRUE(ended.IsFaulted());
    throw std::runtime_error("continuation failure");
  });
  EXPECT_EQ(FailureOf([&] { task.ContinueWith([](const Task<>&) {}); }), "Continuation action already set.");
  Finish(outerTask);
  EXPECT_EQ(FailureOf([&] { outerTask.Wait(); }), "deep failure");
  EXPECT_EQ(continuationCount, 1);
  EXPECT_EQ(Rig.LogCount("continuation failure"), 1);
  EXPECT_EQ(Rig.LogCount("deep failure"), 0);  // only the task's caller may log it
}

TEST_F(TaskTest, TaskCancelledBeforeStartNeverRuns) {
  int stepCount = 0;
  Task<> task = AsTask(Fail(&stepCount));
  task.Cancel();
  Finish(task);
  EXPECT_EQ(stepCount, 0);
  EXPECT_FALSE(task.IsFaulted());
  task.Wait();
}

// Traces may be sent to the remote log, so they must not contain texts or records.
TEST_F(TaskTest, TracesContainNoPrivateData) {
  Session->SetProperty("IsTraceLogEnabled", true);
  const auto lastLine = [&](auto value) {
    using T = decltype(value);
    const auto task = AsTask(AsyncDecorator<T>([value](auto success, auto) { success(value); }));
    Finish(task);
    task.Result();
    EXPECT_EQ(Rig.LogCount("secret"), 0);
    return Lines().back();
  };
  EXPECT_EQ(lastLine(7), "TRACE Task: Result end with value 7.");
  EXPECT_EQ(lastLine(true), "TRACE Task: Result end with value True.");
  EXPECT_EQ(lastLine(Colouring::Green), "TRACE Task: Result end with value Green.");
  EXPECT_EQ(lastLine(Identity()), "TRACE Task: Result end with value Identity.");
  lastLine(std::string("secret"));
}

TEST_F(TaskTest, CallbacksFromOtherThreadsEndRoutine) {
  const auto result =
      AsTask(AsyncDecorator<int>([](auto success, auto) { RunInThreadPool([success] { success(42); }); }));
  Finish(result);
  EXPECT_EQ(result.Result(), 42);

  const auto failedTask = AsTask(AsyncDecorator<int>([](auto, auto failure) {
    failure(ErrorReason("no network", std::make_exception_ptr(std::runtime_error("cable"))));
  }));
  Finish(failedTask);
  EXPECT_EQ(FailureOf([&] { failedTask.Result(); }), "Async coroutine is failed, reason: no network");
  EXPECT_NE(DescribeException(failedTask.Exception()).find("cable"), std::string::npos);
}

TEST_F(TaskTest, TimesOutAndIgnoresLateCallback) {
  std::function<void(int)> lateCallback;
  const AsyncDecorator<int> operation([&](auto success, auto) { lateCallback = success; });
  const auto task = AsTask(operation.Run(3));
  RunCoroutine(task, Owner);
  ASSERT_FALSE(Rig.RunUntil([&] { return task.IsCompleted(); }, 2.9));
  ASSERT_TRUE(Rig.RunUntil([&] { return task.IsCompleted(); }, 0.5));
  lateCallback(1);
  EXPECT_EQ(FailureOf([&] { task.Result(); }), "Async coroutine is failed, reason: Async action timeout.");
}

TEST_F(TaskTest, ErrorReasonHasExceptionMessage) {
  EXPECT_EQ(ToText(ErrorReason(std::make_exception_ptr(std::runtime_error("why")))), "why");
  EXPECT_EQ(ErrorReason("why").Exception, nullptr);
}

TEST_F(TaskTest, MainThreadQueueContinuesAfterFailure) {
  auto& executor = Owner.Object().Add<ExecuteOnMainThread>();
  std::string actionLog;
  std::thread([&] {
    executor.RunOnMainThread->Enqueue([&] {
      actionLog += "a";
      executor.RunOnMainThread->Enqueue([&] { actionLog += "d"; });
    });
    executor.RunOnMainThread->Enqueue([&] { throw std::runtime_error("second action"); });
    executor.RunOnMainThread->Enqueue([&] { actionLog += "c"; });
  }).join();
  Rig.RunFrames();
  EXPECT_EQ(actionLog, "a");
  EXPECT_EQ(Rig.LogCount("second action"), 1);
  Rig.RunFrames();
  EXPECT_EQ(actionLog, "acd");

  executor.SetApplicationHandler([&] { actionLog += "!"; });
  Rig.TheEngine().NotifyFocus(true);
  Rig.TheEngine().NotifyPause(true);
  EXPECT_EQ(actionLog, "acd");
  Rig.TheEngine().NotifyFocus(false);
  Rig.TheEngine().NotifyPause(false);
  Rig.TheEngine().NotifyQuit();
  EXPECT_EQ(actionLog, "acd!!!");

  executor.RunOnMainThread->Enqueue([&] { Destroy(Ref<SceneObject>(&Owner.Object())); });
  executor.RunOnMainThread->Enqueue([&] { actionLog += "too late"; });
  Rig.RunFrames();
  EXPECT_EQ(actionLog, "acd!!!");
}

TEST_F(TaskTest, RetryPauseDoublesWhileNetworkIsReachable) {
  RetryPause pause;
  const auto wait = [&] {
    const double start = Rig.Clock().FrameSeconds();
    const RoutineHandle waiting = Owner.StartRoutine(pause.Wait());
    EXPECT_TRUE(Rig.RunUntil([&] { return !waiting.IsRunning(); }, 400));
    return std::lround(Rig.Clock().FrameSeconds() - start);
  };
  for (const int seconds : {10, 20, 40, 80, 160, 300, 300}) EXPECT_EQ(wait(), seconds);
  pause.Reset();
  for (const int seconds : {10, 20, 40}) EXPECT_EQ(wait(), seconds);

  const RoutineHandle waiting = Owner.StartRoutine(pause.Wait());
  Phone.System->HasNetwork = false;
  Rig.RunFrames(1, 200);
  Rig.RunFrames(1, 200);
  EXPECT_TRUE(waiting.IsRunning());
  Phone.System->HasNetwork = true;
  EXPECT_TRUE(Rig.RunUntil([&] { return !waiting.IsRunning(); }, 3));
  EXPECT_EQ(wait(), 10);
}

}  // namespace
}  // namespace plom
