/*
 * Runs started routines until they yield something to wait for, then stores them by kind of wait:
 * next frame, delay, end of frame or polled condition. Start runs the first steps at once.
 * ResumeDueRoutines begins a new frame and resumes what is due, and ResumeAtEndOfFrame serves the
 * rest. A routine that waits for another started routine is held by that routine's WaitingRoutines
 * instead. Stopped routines stay where they are stored and are skipped when their turn comes.
 */
#include "RoutineScheduler.h"

#include <iterator>

#include "Clock.h"
#include "EngineLog.h"

namespace plom {
namespace {

// A routine that keeps yielding ended routines does not wait, so without a limit it would block
// the frame. The log text in RunUntilWaitOrEnd repeats this number.
constexpr int MAX_RESUMPTIONS_PER_FRAME = 1000;  // for each started routine

bool StartedBefore(const std::shared_ptr<StartedRoutine>& a, const std::shared_ptr<StartedRoutine>& b) {
  return a->StartNumber < b->StartNumber;
}

// Sorts the routines only if necessary, because they are nearly always in order already.
void SortByStartOrder(std::vector<std::shared_ptr<StartedRoutine>>& routines) {
  if (!std::is_sorted(routines.begin(), routines.end(), StartedBefore))
    std::sort(routines.begin(), routines.end(), StartedBefore);
}

// True if the routine can resume: it has not been stopped, and its wait is over. If its wait condition throws, the
// exception will be thrown inside the routine.
bool CanResumeNow(StartedRoutine& startedRoutine) {
  if (startedRoutine.CannotResume()) return false;
  if (!startedRoutine.WaitCondition) return true;
  try {
    if (!startedRoutine.WaitCondition()) return false;
  } catch (...) {
    // A throwing condition counts as met: it is cleared below, and the next Step() throws the
    // exception at the co_yield.
    startedRoutine.PendingException = std::current_exception();
  }
  startedRoutine.WaitCondition = nullptr;
  return !startedRoutine.IsStopped;
}

}  // namespace

RoutineHandle RoutineScheduler::Start(Routine routine, const bool& isOwnerDestroyed,
                                      std::vector<RoutineHandle>* ownedHandles) {
  RoutineHandle handle;
  if (!routine) return handle;
  if (routine._state->IsStarted) throw std::logic_error("The routine has been started already.");
  const auto startedRoutine = std::make_shared<StartedRoutine>();
  startedRoutine->StartNumber = _nextStartNumber++;
  startedRoutine->IsOwnerDestroyed = &isOwnerDestroyed;
  PushRoutine(*startedRoutine, std::move(routine));
  handle._startedRoutine = startedRoutine;
  // The handle is stored before the first step, so code that the step calls can already stop the
  // routine through it. Without a list, IsStopped is set in advance: RunUntilWaitOrEnd checks it
  // only after a step, so one step runs and the stack is then freed.
  if (ownedHandles)
    ownedHandles->push_back(handle);
  else
    startedRoutine->IsStopped = true;
  RunWithWaitingRoutines(startedRoutine);
  return handle;
}

// A coroutine must not be destroyed while it runs, for example when a routine stops itself. It is
// only marked then, and RunUntilWaitOrEnd frees it after the step.
void RoutineScheduler::Stop(StartedRoutine& startedRoutine) {
  startedRoutine.IsStopped = true;
  if (!startedRoutine.IsStepRunning) FreeStoppedRoutine(startedRoutine);
}

void RoutineScheduler::PushRoutine(StartedRoutine& startedRoutine, Routine routine) {
  routine._state->IsStarted = true;
  startedRoutine.RoutineStack.push_back(std::move(routine));
}

// Removes the topmost routine from the stack and frees its coroutine. Returns the other started routines that have
// waited for its end.
std::vector<RoutineScheduler::StartedPtr> RoutineScheduler::PopRoutine(StartedRoutine& startedRoutine) {
  Routine topRoutine = std::move(startedRoutine.RoutineStack.back());
  startedRoutine.RoutineStack.pop_back();
  topRoutine.FreeCoroutine();
  auto waitingRoutines = std::exchange(topRoutine._state->WaitingRoutines, {});
  std::erase_if(waitingRoutines, [](const StartedPtr& other) { return other->IsStopped; });
  return waitingRoutines;
}

// Frees the stack of a stopped routine from the top down, then stops and frees the routines that wait for it. Uses a
// loop, because recursion would overflow the thread's stack for long chains.
void RoutineScheduler::FreeStoppedRoutine(StartedRoutine& startedRoutine) {
  std::vector<StartedPtr> routinesToFree;
  const auto freeStack = [&](StartedRoutine& stoppedRoutine) {
    while (!stoppedRoutine.RoutineStack.empty()) {
      const auto waitingRoutines = PopRoutine(stoppedRoutine);
      routinesToFree.insert(routinesToFree.end(), waitingRoutines.begin(), waitingRoutines.end());
    }
  };
  freeStack(startedRoutine);
  // Example: A waits for B, and B waits for C. Stopping C frees its stack and adds B to the list;
  // freeing B adds A. The list grows during the loop, hence the index and the copied pointer.
  for (std::size_t i = 0; i < routinesToFree.size(); ++i) {
    const StartedPtr routineToFree = routinesToFree[i];
    routineToFree->IsStopped = true;
    if (!routineToFree->IsStepRunning) freeStack(*routineToFree);
  }
}

// _frameNumber changes only in ResumeDueRoutines, so steps at the end of the frame count together
// with those before. The 1000th step is still allowed, the 1001st is put off.
bool RoutineScheduler::ExceedsResumptionLimit(StartedRoutine& startedRoutine) const {
  if (startedRoutine.LastResumedFrame != _frameNumber) {
    startedRoutine.LastResumedFrame = _frameNumber;
    startedRoutine.ResumptionCount = 0;
  }
  return ++startedRoutine.ResumptionCount > MAX_RESUMPTIONS_PER_FRAME;
}

void RoutineScheduler::RunWithWaitingRoutines(const StartedPtr& startedRoutine) {
  std::vector<StartedPtr> resumableRoutines = RunUntilWaitOrEnd(startedRoutine);
  for (std::size_t i = 0; i < resumableRoutines.size(); ++i) {
    const StartedPtr resumableRoutine = resumableRoutines[i];
    if (resumableRoutine->CannotResume()) continue;
    const auto furtherRoutines = RunUntilWaitOrEnd(resumableRoutine);
    resumableRoutines.insert(resumableRoutines.end(), furtherRoutines.begin(), furtherRoutines.end());
  }
}

// Steps the top of the stack in a loop. If A yields the new routine B, B is pushed and stepped at
// once; when B ends, it is popped and A resumes in the same frame. An exception that ends B is
// kept in PendingException and thrown into A.
std::vector<RoutineScheduler::StartedPtr> RoutineScheduler::RunUntilWaitOrEnd(const StartedPtr& startedRoutine) {
  std::vector<StartedPtr> resumableRoutines;
  startedRoutine->IsStepRunning = true;
  while (!startedRoutine->RoutineStack.empty()) {
    if (ExceedsResumptionLimit(*startedRoutine)) {
      WriteLog(LogKind::Warning, "A routine was resumed 1000 times in one frame; it continues in the next.");
      _nextFrameRoutines.push_back(startedRoutine);
      break;
    }
    Routine topRoutine = startedRoutine->RoutineStack.back();
    bool hasYielded = false;
    try {
      hasYielded = topRoutine.Step(std::exchange(startedRoutine->PendingException, nullptr));
    } catch (...) {
      startedRoutine->PendingException = std::current_exception();
    }
    if (startedRoutine->IsStopped) break;
    if (!hasYielded) {
      const auto waitingRoutines = PopRoutine(*startedRoutine);
      for (const StartedPtr& waitingRoutine : waitingRoutines)
        waitingRoutine->PendingException = startedRoutine->PendingException;
      resumableRoutines.insert(resumableRoutines.end(), waitingRoutines.begin(), waitingRoutines.end());
      if (startedRoutine->RoutineStack.empty() && !waitingRoutines.empty())
        startedRoutine->PendingException = nullptr;  // not logged here, because the waiting routines receive it
    } else if (const auto* nestedRoutine = std::any_cast<Routine>(&topRoutine.LastValue()); !nestedRoutine) {
      ScheduleResumption(startedRoutine, topRoutine.LastValue());
      break;
    } else if (!nestedRoutine->HasEnded()) {
      // The yielded routine is in a stack already, so this one waits for its end instead of
      // pushing it. If the yielded routine is empty or has ended, there is nothing to wait for and
      // the loop goes on with the next step.
      if (nestedRoutine->_state->IsStarted) {
        nestedRoutine->_state->WaitingRoutines.push_back(startedRoutine);
        break;
      }
      PushRoutine(*startedRoutine, *nestedRoutine);
    }
    // Stops the routine if the step has destroyed the component that owns it.
    startedRoutine->IsStopped = *startedRoutine->IsOwnerDestroyed;
    if (startedRoutine->IsStopped) break;
  }
  startedRoutine->IsStepRunning = false;
  // Logs the exception only if no routine is left to receive it. After a break at the resumption
  // limit, it stays pending for the next frame.
  if (startedRoutine->PendingException && (startedRoutine->RoutineStack.empty() || startedRoutine->IsStopped))
    WriteException(std::exchange(startedRoutine->PendingException, nullptr));
  if (startedRoutine->IsStopped) FreeStoppedRoutine(*startedRoutine);
  return resumableRoutines;
}

void RoutineScheduler::ScheduleResumption(const StartedPtr& startedRoutine, const std::any& yieldedValue) {
  // The delay counts from the start of the frame, not from the moment of the co_yield. With a
  // frame start of 10.0, Seconds{0.5} is due at 10.5 and resumes in the first frame at or after
  // that time.
  if (const auto* delay = std::any_cast<Seconds>(&yieldedValue)) {
    // NaN would break the order of the queue, so a delay of NaN counts as 0.
    _delayedRoutines.push({CurrentClock().FrameStartedAt() + std::max(0.0, delay->Value), startedRoutine});
  } else if (std::any_cast<EndOfFrame>(&yieldedValue)) {
    _endOfFrameRoutines.push_back(startedRoutine);
  } else if (const auto* until = std::any_cast<Until>(&yieldedValue)) {
    startedRoutine->WaitCondition = until->Condition;
    _polledRoutines.push_back(startedRoutine);
  } else if (const auto* operation = std::any_cast<Operation>(&yieldedValue); operation && *operation) {
    startedRoutine->WaitCondition = [pending = *operation] { return pending->IsDone(); };
    _polledRoutines.push_back(startedRoutine);
  } else {
    _nextFrameRoutines.push_back(startedRoutine);
  }
}

void RoutineScheduler::ResumeDueRoutines(double nowSeconds) {
  ++_frameNumber;
  // The lists are emptied before any routine runs, so a routine that waits again, even for
  // Seconds{0}, resumes in a later call and not twice in this one.
  std::vector<StartedPtr> dueRoutines = std::exchange(_nextFrameRoutines, {});
  while (!_delayedRoutines.empty() && _delayedRoutines.top().DueAt <= nowSeconds) {
    dueRoutines.push_back(_delayedRoutines.top().WaitingRoutine);
    _delayedRoutines.pop();
  }
  std::vector<StartedPtr> polledRoutines = std::exchange(_polledRoutines, {});
  SortByStartOrder(dueRoutines);
  SortByStartOrder(polledRoutines);
  std::vector<StartedPtr> candidateRoutines;
  candidateRoutines.reserve(dueRoutines.size() + polledRoutines.size());
  // Both lists have to be sorted for this. Due routines 2 and 5 and polled routines 1 and 4 get
  // their turns as 1, 2, 4, 5.
  std::merge(dueRoutines.begin(), dueRoutines.end(), polledRoutines.begin(), polledRoutines.end(),
             std::back_inserter(candidateRoutines), StartedBefore);
  for (const StartedPtr& startedRoutine : candidateRoutines) {
    // A condition is checked right before its routine's turn, so it sees what earlier routines did
    // in this frame.
    if (CanResumeNow(*startedRoutine))
      RunWithWaitingRoutines(startedRoutine);
    else if (!startedRoutine->IsStopped)
      _polledRoutines.push_back(startedRoutine);
  }
}

void RoutineScheduler::ResumeAtEndOfFrame() {
  std::vector<StartedPtr> dueRoutines = std::exchange(_endOfFrameRoutines, {});
  SortByStartOrder(dueRoutines);
  for (const StartedPtr& startedRoutine : dueRoutines)
    if (!startedRoutine->CannotResume()) RunWithWaitingRoutines(startedRoutine);
}

bool RoutineHandle::IsRunning() const {
  const auto startedRoutine = _startedRoutine.lock();
  return startedRoutine && !startedRoutine->IsStopped && !startedRoutine->RoutineStack.empty();
}

void RoutineHandle::Stop() {
  if (const auto startedRoutine = _startedRoutine.lock()) RoutineScheduler::Stop(*startedRoutine);
}

RoutineHandle::operator Routine() const {
  // The bottom of the stack is the routine that was given to Start. Another routine that yields it
  // waits until it has ended.
  const auto startedRoutine = _startedRoutine.lock();
  return startedRoutine && !startedRoutine->RoutineStack.empty() ? startedRoutine->RoutineStack.front() : Routine();
}

}  // namespace plom
