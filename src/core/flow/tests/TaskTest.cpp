/*
 * Runs coroutines as tasks on a host object and checks how results, exceptions, cancellation and
 * timeouts come out of them. A routine is wrapped by AsTask(), driven to its end by the rig's
 * frames, and only then asked for its outcome with Result() or Wait(). AsyncDecorator brings
 * callback-based operations into the same path. The last tests cover two helpers that also depend
 * on frames: the queue of actions for the main thread and the growing pause between retries.
 */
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

// The token is the text that the trace test searches for in the log.
struct Identity {
  std::string Token = "secret";
};

class TaskTest : public PlomTest {
 protected:
  // Runs a task to its end.
  template <class T>
  void RunToEnd(const Task<T>& task) {
    RunCoroutine(task, RoutineHost);
    // A failed ASSERT leaves only this function, not the test that called it.
    ASSERT_TRUE(Rig.RunUntil([&] { return task.IsCompleted(); }, 5));
  }

  Host& RoutineHost = SceneObject::Create("host")->Add<Host>();
};

// Yields the values from left to right, one per step. Without values, it ends without yielding
// anything.
template <class... Values>
Routine YieldValues(Values... values) {
  (co_yield values, ...);
}

// The counter shows whether the routine has started at all. The exception comes only after a frame
// has passed, so it is thrown from a resumed coroutine. The counter must outlive the routine.
Routine FailInSecondStep(int* stepCount) {
  ++*stepCount;
  co_yield NextFrame{};
  throw std::runtime_error("deep failure");
}

Routine WaitForRoutine(Routine inner) {
  const auto task = AsTask(inner);
  co_yield task.Run();
  // Throws the inner task's exception again inside this routine, which hands it on to the next
  // outer task.
  task.Wait();
}

TEST_F(TaskTest, ResultIsTheLastYieldedValue) {
  const auto numbersTask = AsTask(RoutineOf<int>(YieldValues(1, 2)));
  EXPECT_EQ(ExceptionMessageOf([&] { numbersTask.Result(); }), "Coroutine should be completed before get result.");
  EXPECT_EQ(ExceptionMessageOf([&] { numbersTask.Wait(); }), "Coroutine should be completed before wait call.");
  RunToEnd(numbersTask);
  EXPECT_EQ(numbersTask.Result(), 2);

  // An int cannot be null, so a missing value is an error here. For the shared pointers below, the
  // result is nullptr instead.
  const auto noValueTask = AsTask(RoutineOf<int>(YieldValues()));
  RunToEnd(noValueTask);
  EXPECT_EQ(ExceptionMessageOf([&] { noValueTask.Result(); }),
            "Coroutine doesn't return result or result is null for value object.");
  const auto nextFrameTask = AsTask(RoutineOf<bool>(YieldValues(NextFrame{})));
  RunToEnd(nextFrameTask);
  EXPECT_THROW(nextFrameTask.Result(), Task<bool>::InvalidResult);
  for (const Routine& emptyRoutine : {YieldValues(NextFrame{}), YieldValues(nullptr)}) {
    const auto nullRecordTask = AsTask(RoutineOf<std::shared_ptr<Identity>>(emptyRoutine));
    RunToEnd(nullRecordTask);
    EXPECT_EQ(nullRecordTask.Result(), nullptr);
  }
  // The type must match exactly: even a pointer to a const Identity is rejected, and only when the
  // result is read.
  const auto wrongTypeTask =
      AsTask(RoutineOf<std::shared_ptr<Identity>>(YieldValues(std::make_shared<const Identity>())));
  RunToEnd(wrongTypeTask);
  EXPECT_EQ(ExceptionMessageOf([&] { wrongTypeTask.Result(); }),
            "Coroutine has incorrect result type, expected type is Identity but returned type is Identity const");
}

TEST_F(TaskTest, InnerExceptionsReachOuterTasks) {
  int stepCount = 0;
  const auto outerTask = AsTask(WaitForRoutine(WaitForRoutine(FailInSecondStep(&stepCount))));
  int continuationCount = 0;
  // The continuation is set through this copy but runs when outerTask ends, so both must refer to
  // the same task.
  Task<> task = outerTask;
  task.ContinueWith([&](const Task<>& endedTask) {
    ++continuationCount;
    EXPECT_TRUE(endedTask.IsFaulted());
    // This exception is only logged. It does not replace the task's own exception, which Wait()
    // throws below.
    throw std::runtime_error("continuation failure");
  });
  EXPECT_EQ(ExceptionMessageOf([&] { task.ContinueWith([](const Task<>&) {}); }), "Continuation action already set.");
  RunToEnd(outerTask);
  EXPECT_EQ(ExceptionMessageOf([&] { outerTask.Wait(); }), "deep failure");
  EXPECT_EQ(continuationCount, 1);
  EXPECT_EQ(Rig.LogCount("continuation failure"), 1);
  EXPECT_EQ(Rig.LogCount("deep failure"), 0);  // only the task's caller may log it
}

TEST_F(TaskTest, TaskCancelledBeforeStartNeverRuns) {
  int stepCount = 0;
  Task<> task = AsTask(FailInSecondStep(&stepCount));
  task.Cancel();
  // A cancelled task still completes, and neither counts as faulted nor throws in Wait().
  RunToEnd(task);
  EXPECT_EQ(stepCount, 0);
  EXPECT_FALSE(task.IsFaulted());
  task.Wait();
}

// Traces may be sent to the remote log, so they must not contain texts or records.
TEST_F(TaskTest, TracesContainNoPrivateData) {
  Session->SetProperty("IsTraceLogEnabled", true);
  const auto runAndTakeTrace = [&](auto value) {
    using T = decltype(value);
    // Calls success before the action returns, so the task must also cope with a result that
    // arrives at once.
    const auto task = AsTask(AsyncDecorator<T>([value](auto success, auto) { success(value); }));
    RunToEnd(task);
    // Throws if the operation has failed, so a failure cannot pass unnoticed.
    task.Result();
    EXPECT_EQ(Rig.LogCount("secret"), 0);
    return TakeLogTexts().back();
  };
  EXPECT_EQ(runAndTakeTrace(7), "TRACE Task: Result end with value 7.");
  EXPECT_EQ(runAndTakeTrace(true), "TRACE Task: Result end with value True.");
  EXPECT_EQ(runAndTakeTrace(Colouring::Green), "TRACE Task: Result end with value Green.");
  EXPECT_EQ(runAndTakeTrace(Identity()), "TRACE Task: Result end with value Identity.");
  // Has no expected line; the check inside the lambda makes sure that the text itself is not
  // logged.
  runAndTakeTrace(std::string("secret"));
}

TEST_F(TaskTest, CallbackFromOtherThreadCompletesTask) {
  const auto threadPoolTask =
      AsTask(AsyncDecorator<int>([](auto success, auto) { RunInThreadPool([success] { success(42); }); }));
  RunToEnd(threadPoolTask);
  EXPECT_EQ(threadPoolTask.Result(), 42);

  const auto failedTask = AsTask(AsyncDecorator<int>([](auto, auto failure) {
    failure(ErrorReason("no network", std::make_exception_ptr(std::runtime_error("cable"))));
  }));
  RunToEnd(failedTask);
  // The message contains only the reason; the original exception is found in the full description.
  EXPECT_EQ(ExceptionMessageOf([&] { failedTask.Result(); }), "Async coroutine is failed, reason: no network");
  EXPECT_NE(DescribeException(failedTask.Exception()).find("cable"), std::string::npos);
}

TEST_F(TaskTest, TimesOutAndIgnoresLateCallback) {
  std::function<void(int)> lateCallback;
  const AsyncDecorator<int> operation([&](auto success, auto) { lateCallback = success; });
  const auto task = AsTask(operation.Run(3));
  RunCoroutine(task, RoutineHost);
  // The timeout is 3 seconds: the task must still be running after 2.9 and has to end within the
  // next 0.5.
  ASSERT_FALSE(Rig.RunUntil([&] { return task.IsCompleted(); }, 2.9));
  ASSERT_TRUE(Rig.RunUntil([&] { return task.IsCompleted(); }, 0.5));
  // The operation succeeds too late. The task has already ended, so its result remains the timeout
  // error.
  lateCallback(1);
  EXPECT_EQ(ExceptionMessageOf([&] { task.Result(); }), "Async coroutine is failed, reason: Async action timeout.");
}

TEST_F(TaskTest, ErrorReasonHasExceptionMessage) {
  EXPECT_EQ(ToText(ErrorReason(std::make_exception_ptr(std::runtime_error("why")))), "why");
  EXPECT_EQ(ErrorReason("why").Exception, nullptr);
}

// Also tests when the handler of SetAppStateHandler() is called, and that destruction drops queued actions.
TEST_F(TaskTest, MainThreadQueueContinuesAfterFailure) {
  auto& mainThreadExecutor = RoutineHost.Object().Add<ExecuteOnMainThread>();
  std::string actionLog;
  std::thread([&] {
    mainThreadExecutor.RunOnMainThread->Enqueue([&] {
      actionLog += "a";
      mainThreadExecutor.RunOnMainThread->Enqueue([&] { actionLog += "d"; });
    });
    mainThreadExecutor.RunOnMainThread->Enqueue([&] { throw std::runtime_error("second action"); });
    // The join() below makes sure that all three actions are queued before the first frame runs.
    mainThreadExecutor.RunOnMainThread->Enqueue([&] { actionLog += "c"; });
  }).join();
  Rig.RunFrames();
  // The exception ends the queue's work for this frame. "c" stays queued, and "d" was added behind
  // it while "a" ran, so the next frame gives "acd".
  EXPECT_EQ(actionLog, "a");
  EXPECT_EQ(Rig.LogCount("second action"), 1);
  Rig.RunFrames();
  EXPECT_EQ(actionLog, "acd");

  mainThreadExecutor.SetAppStateHandler([&] { actionLog += "!"; });
  // Gaining focus and starting a pause do not call the handler. Losing focus, ending the pause and
  // quitting add the three marks.
  Rig.TheEngine().NotifyFocus(true);
  Rig.TheEngine().NotifyPause(true);
  EXPECT_EQ(actionLog, "acd");
  Rig.TheEngine().NotifyFocus(false);
  Rig.TheEngine().NotifyPause(false);
  Rig.TheEngine().NotifyQuit();
  EXPECT_EQ(actionLog, "acd!!!");

  // Destroys the object that holds both the executor and RoutineHost, so neither may be used after
  // this frame.
  mainThreadExecutor.RunOnMainThread->Enqueue([&] { Destroy(Ref<SceneObject>(&RoutineHost.Object())); });
  mainThreadExecutor.RunOnMainThread->Enqueue([&] { actionLog += "too late"; });
  Rig.RunFrames();
  EXPECT_EQ(actionLog, "acd!!!");
}

// Also tests that a pause without a network lasts until the network is back.
TEST_F(TaskTest, RetryPauseDoublesUntilReset) {
  RetryPause retryPause;
  const auto measurePause = [&] {
    const double startedAt = Rig.Clock().FrameStartedAt();
    const RoutineHandle waitRoutine = RoutineHost.StartRoutine(retryPause.Wait());
    // The limit must be above the longest pause, which is 300 seconds.
    EXPECT_TRUE(Rig.RunUntil([&] { return !waitRoutine.IsRunning(); }, 400));
    // Rounds, because a pause can only end at the start of a frame.
    return std::lround(Rig.Clock().FrameStartedAt() - startedAt);
  };
  // The pause doubles up to a limit: after 160 would come 320, which is cut to 300.
  for (const int seconds : {10, 20, 40, 80, 160, 300, 300}) EXPECT_EQ(measurePause(), seconds);
  retryPause.Reset();
  for (const int seconds : {10, 20, 40}) EXPECT_EQ(measurePause(), seconds);

  // After 10, 20 and 40, this pause would take 80 seconds. The long frames below exceed that, so
  // only the missing network keeps it waiting.
  const RoutineHandle waitRoutine = RoutineHost.StartRoutine(retryPause.Wait());
  Phone.System->HasNetwork = false;
  Rig.RunFrames(1, 200);
  Rig.RunFrames(1, 200);
  EXPECT_TRUE(waitRoutine.IsRunning());
  Phone.System->HasNetwork = true;
  EXPECT_TRUE(Rig.RunUntil([&] { return !waitRoutine.IsRunning(); }, 3));
  // The return of the network also resets the doubling; otherwise, this pause would be 160
  // seconds.
  EXPECT_EQ(measurePause(), 10);
}

}  // namespace
}  // namespace plom
