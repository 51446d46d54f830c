// Runs started routines, each as soon as its wait is over.
#pragma once

#include <cstdint>
#include <queue>
#include <vector>

#include "Component.h"
#include "Routine.h"

namespace plom {

// A routine that a component has started. If it yields a routine that has not been started, the yielded routine is
// pushed onto the stack and runs first.
struct StartedRoutine {
  std::uint64_t StartNumber = 0;
  const bool* IsOwnerDestroyed = nullptr;  // points to the component's flag: once true, the routine runs no more steps
  std::vector<Routine> RoutineStack;
  std::function<bool()> WaitCondition;  // checked in each frame; empty if the routine waits for something else
  std::exception_ptr PendingException;  // thrown inside the topmost routine at its next step
  std::uint64_t LastResumedFrame = 0;
  int ResumptionCount = 0;  // number of steps in LastResumedFrame
  bool IsStopped = false;
  bool IsStepRunning = false;

  bool CannotResume() const { return IsStopped || *IsOwnerDestroyed; }
};

class RoutineScheduler {
 public:
  // Adds the routine's handle to ownedHandles and runs the first step. If ownedHandles is null, the routine stops after
  // this step.
  RoutineHandle Start(Routine routine, const bool& isOwnerDestroyed, std::vector<RoutineHandle>* ownedHandles);
  static void Stop(StartedRoutine& startedRoutine);

  // Resumes the routines whose wait is over, in the order in which they were started. Routines that wait for the end of
  // the frame are resumed by ResumeAtEndOfFrame().
  void ResumeDueRoutines(double nowSeconds);
  void ResumeAtEndOfFrame();

 private:
  using StartedPtr = std::shared_ptr<StartedRoutine>;
  struct DelayedRoutine {
    double DueAt;
    StartedPtr WaitingRoutine;
    bool operator>(const DelayedRoutine& other) const { return DueAt > other.DueAt; }
  };

  // Runs the routine until it waits or ends. Then does the same with the started routines that have waited for its end.
  void RunWithWaitingRoutines(const StartedPtr& startedRoutine);
  // Runs the routine until it waits or ends. Returns other started routines that can resume now, because they have
  // waited for a routine that has ended.
  std::vector<StartedPtr> RunUntilWaitOrEnd(const StartedPtr& startedRoutine);
  // Stores the routine until it can resume. yieldedValue says what the routine waits for.
  void ScheduleResumption(const StartedPtr& startedRoutine, const std::any& yieldedValue);
  // Counts a step of the routine. True if the routine has had too many steps in this frame.
  bool ExceedsResumptionLimit(StartedRoutine& startedRoutine) const;
  static void PushRoutine(StartedRoutine& startedRoutine, Routine routine);
  static std::vector<StartedPtr> PopRoutine(StartedRoutine& startedRoutine);
  static void FreeStoppedRoutine(StartedRoutine& startedRoutine);

  std::uint64_t _frameNumber = 0;
  std::uint64_t _nextStartNumber = 0;
  std::vector<StartedPtr> _nextFrameRoutines;
  std::vector<StartedPtr> _endOfFrameRoutines;
  std::vector<StartedPtr> _polledRoutines;
  std::priority_queue<DelayedRoutine, std::vector<DelayedRoutine>, std::greater<>> _delayedRoutines;
};

}  // namespace plom
