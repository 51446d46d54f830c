// Base class of most tests: a simulated phone with touch input, a scene with a session, and a component that runs
// routines.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ExecutionContext.h"
#include "LogManager.h"
#include "Scene.h"
#include "Task.h"
#include "TestPhone.h"
#include "TouchRig.h"

namespace plom {

struct Host : Component {};  // runs routines

// Returns the message of the exception that the function throws. Empty if it does not throw.
template <class Function>
std::string ExceptionMessageOf(Function function) {
  try {
    function();
  } catch (const std::exception& error) {
    return error.what();
  }
  return {};
}

class PlomTest : public ::testing::Test {
 protected:
  explicit PlomTest(double maxClockPauseSeconds = TestRig::MAX_CLOCK_PAUSE_SECONDS) : Rig(maxClockPauseSeconds) {
    static const bool isLogFactorySet = (LogManager::SetFactory(std::make_shared<CustomLogFactory>()), true);
    (void)isLogFactorySet;
    Phone.Install();
    SceneObject::Create("DynamicObjects");
    Session = &SceneObject::Create("Session")->Add<ExecutionContext>();
    RoutineHost = &SceneObject::Create("Host")->Add<Host>();
  }

  // Runs a routine to its end. The returned task has the routine's result or exception.
  template <class T>
  Task<T> Run(RoutineOf<T> routine) {
    return RunTaskToEnd(AsTask(std::move(routine)));
  }
  Task<> Run(Routine routine) { return RunTaskToEnd(AsTask(std::move(routine))); }

  void Wait(double seconds) { Rig.Wait(seconds); }

  // Returns the texts of the log entries since the last call.
  std::vector<std::string> TakeLogTexts() {
    std::vector<std::string> logTexts;
    for (const LogEntry& entry : Rig.Log()) logTexts.push_back(entry.Text);
    Rig.ClearLog();
    return logTexts;
  }

  TouchRig Rig;
  const TestPhone Phone;
  Ref<ExecutionContext> Session;
  Ref<Host> RoutineHost;

 private:
  template <class T>
  Task<T> RunTaskToEnd(Task<T> task) {
    RunCoroutine(task, *RoutineHost);
    EXPECT_TRUE(Rig.RunUntil([&] { return task.IsCompleted(); }));
    return task;
  }
};

}  // namespace plom
