// Runs started routines, each as soon as its wait is over.
#pragma once

#include <cstdint>
#include <queue>
#include <vector>

#include "Component.h"
#include "Routine.h"

namespace plom {

// A routine that a component has started. If it yields another routine, that is pushed onto the stack and runs first.
struct StartedRoutine {
  std::uint64_t StartOrder = 0;
  const bool* IsOwnerDestroyed = nullptr;  // the component's flag: once true, there are no more steps
  std::vector<Routine> Stack;
  std::function<bool()> WaitCondition;  // checked in each frame; empty if it waits for something else
  std::exception_ptr Failure;           // thrown inside the topmost routine at its next step
  std::uint64_t ResumptionsFrame = 0;
  int Resumptions = 0;  // in the frame ResumptionsFrame
  bool IsStopped = false;
  bool IsRunning = false;  // during a step

  bool CannotResume() const { return IsStopped || *IsOwnerDestroyed; }
};

class RoutineScheduler {
 public:
  // Adds the routine to `owned` and runs its first step. If `owned` is null, the routine stops after that step.
  RoutineHandle Start(Routine routine, const bool& isOwnerDestroyed, std::vector<RoutineHandle>* owned);
  static void Stop(StartedRoutine& started);

  // Resumes all routines that are due, in the order in which they were started.
  void RunDue(double nowSeconds);
  void RunEndOfFrame();

 private:
  using StartedPtr = std::shared_ptr<StartedRoutine>;
  struct Timed {
    double Due;
    StartedPtr Waiting;
    bool operator>(const Timed& other) const { return Due > other.Due; }
  };

  void Run(const StartedPtr& started);
  // Runs the routine until it waits or ends. Returns the routines that waited for it or for a routine on its stack, and
  // can now resume.
  std::vector<StartedPtr> Advance(const StartedPtr& started);
  void Schedule(const StartedPtr& started, const std::any& yielded);
  bool ExceedsResumptionLimit(StartedRoutine& started) const;
  static void Push(StartedRoutine& started, Routine routine);
  static std::vector<StartedPtr> Pop(StartedRoutine& started);
  static void Free(StartedRoutine& started);

  std::uint64_t _frameNumber = 0;
  std::uint64_t _nextStartOrder = 0;
  std::vector<StartedPtr> _waitingForNextFrame;
  std::vector<StartedPtr> _waitingForEndOfFrame;
  std::vector<StartedPtr> _polledRoutines;
  std::priority_queue<Timed, std::vector<Timed>, std::greater<>> _delayedRoutines;
};

}  // namespace plom
