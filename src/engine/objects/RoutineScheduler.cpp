#include "RoutineScheduler.h"

#include <iterator>

#include "Clock.h"
#include "EngineLog.h"

namespace plom {
namespace {

constexpr int MAX_RESUMPTIONS = 1000;  // how often one routine may resume in a frame

bool StartedBefore(const std::shared_ptr<StartedRoutine>& a, const std::shared_ptr<StartedRoutine>& b) {
  return a->StartOrder < b->StartOrder;
}

// Checks the order first, as the routines are nearly always sorted already.
void SortByStart(std::vector<std::shared_ptr<StartedRoutine>>& routines) {
  if (!std::is_sorted(routines.begin(), routines.end(), StartedBefore))
    std::sort(routines.begin(), routines.end(), StartedBefore);
}

// True if the routine's wait is over. If the wait's condition throws, the exception is thrown inside the routine.
bool CanContinue(StartedRoutine& started) {
  if (started.CannotResume()) return false;
  if (!started.WaitCondition) return true;
  try {
    if (!started.WaitCondition()) return false;
  } catch (...) {
    started.Failure = std::current_exception();
  }
  started.WaitCondition = nullptr;
  return !started.IsStopped;
}

}  // namespace

RoutineHandle RoutineScheduler::Start(Routine routine, const bool& isOwnerDestroyed,
                                      std::vector<RoutineHandle>* owned) {
  RoutineHandle handle;
  if (!routine) return handle;
  if (routine._state->IsStarted) throw std::logic_error("The routine has been started already.");
  const auto started = std::make_shared<StartedRoutine>();
  started->StartOrder = _nextStartOrder++;
  started->IsOwnerDestroyed = &isOwnerDestroyed;
  Push(*started, std::move(routine));
  handle._startedRoutine = started;
  if (owned)
    owned->push_back(handle);
  else
    started->IsStopped = true;
  Run(started);
  return handle;
}

void RoutineScheduler::Stop(StartedRoutine& started) {
  started.IsStopped = true;
  if (!started.IsRunning) Free(started);
}

void RoutineScheduler::Push(StartedRoutine& started, Routine routine) {
  routine._state->IsStarted = true;
  started.Stack.push_back(std::move(routine));
}

// Removes the topmost routine, which has finished, and returns the other started routines that wait for it.
std::vector<RoutineScheduler::StartedPtr> RoutineScheduler::Pop(StartedRoutine& started) {
  Routine innermost = std::move(started.Stack.back());
  started.Stack.pop_back();
  innermost.FreeCoroutine();
  auto waiting = std::exchange(innermost._state->Waiting, {});
  std::erase_if(waiting, [](const StartedPtr& other) { return other->IsStopped; });
  return waiting;
}

// Frees a stopped routine: its stack from the top down, then the routines that wait for it. Uses a loop, because
// recursion would overflow the thread's stack for long chains.
void RoutineScheduler::Free(StartedRoutine& started) {
  std::vector<StartedPtr> freedRoutines;
  const auto freeStack = [&](StartedRoutine& stopped) {
    while (!stopped.Stack.empty()) {
      const auto waiting = Pop(stopped);
      freedRoutines.insert(freedRoutines.end(), waiting.begin(), waiting.end());
    }
  };
  freeStack(started);
  for (std::size_t i = 0; i < freedRoutines.size(); ++i) {
    const StartedPtr next = freedRoutines[i];
    next->IsStopped = true;
    if (!next->IsRunning) freeStack(*next);
  }
}

bool RoutineScheduler::ExceedsResumptionLimit(StartedRoutine& started) const {
  if (started.ResumptionsFrame != _frameNumber) {
    started.ResumptionsFrame = _frameNumber;
    started.Resumptions = 0;
  }
  return ++started.Resumptions > MAX_RESUMPTIONS;
}

void RoutineScheduler::Run(const StartedPtr& started) {
  std::vector<StartedPtr> resumedRoutines = Advance(started);
  for (std::size_t i = 0; i < resumedRoutines.size(); ++i) {
    const StartedPtr next = resumedRoutines[i];
    if (next->CannotResume()) continue;
    const auto others = Advance(next);
    resumedRoutines.insert(resumedRoutines.end(), others.begin(), others.end());
  }
}

std::vector<RoutineScheduler::StartedPtr> RoutineScheduler::Advance(const StartedPtr& started) {
  std::vector<StartedPtr> resumedRoutines;
  started->IsRunning = true;
  while (!started->Stack.empty()) {
    if (ExceedsResumptionLimit(*started)) {
      WriteLog(LogKind::Warning, "A routine was resumed 1000 times in one frame; it continues in the next.");
      _waitingForNextFrame.push_back(started);
      break;
    }
    Routine routine = started->Stack.back();
    bool hasYielded = false;
    try {
      hasYielded = routine.Step(std::exchange(started->Failure, nullptr));
    } catch (...) {
      started->Failure = std::current_exception();
    }
    if (started->IsStopped) break;
    if (!hasYielded) {
      const auto waiting = Pop(*started);
      for (const StartedPtr& other : waiting) other->Failure = started->Failure;
      resumedRoutines.insert(resumedRoutines.end(), waiting.begin(), waiting.end());
      if (started->Stack.empty() && !waiting.empty()) started->Failure = nullptr;  // passed on to the waiting routines
    } else if (const auto* nested = std::any_cast<Routine>(&routine.Current()); !nested) {
      Schedule(started, routine.Current());
      break;
    } else if (!nested->HasEnded()) {
      if (nested->_state->IsStarted) {
        nested->_state->Waiting.push_back(started);
        break;
      }
      Push(*started, *nested);
    }
    started->IsStopped = *started->IsOwnerDestroyed;  // the step may have destroyed its owner
    if (started->IsStopped) break;
  }
  started->IsRunning = false;
  if (started->Failure && (started->Stack.empty() || started->IsStopped))
    WriteException(std::exchange(started->Failure, nullptr));
  if (started->IsStopped) Free(*started);
  return resumedRoutines;
}

void RoutineScheduler::Schedule(const StartedPtr& started, const std::any& yielded) {
  if (const auto* seconds = std::any_cast<Seconds>(&yielded)) {
    // A delay of NaN counts as 0: it would break the order of the queue.
    _delayedRoutines.push({CurrentClock().FrameSeconds() + std::max(0.0, seconds->Value), started});
  } else if (std::any_cast<EndOfFrame>(&yielded)) {
    _waitingForEndOfFrame.push_back(started);
  } else if (const auto* until = std::any_cast<Until>(&yielded)) {
    started->WaitCondition = until->Condition;
    _polledRoutines.push_back(started);
  } else if (const auto* operation = std::any_cast<Operation>(&yielded); operation && *operation) {
    started->WaitCondition = [pending = *operation] { return pending->IsDone(); };
    _polledRoutines.push_back(started);
  } else {
    _waitingForNextFrame.push_back(started);
  }
}

void RoutineScheduler::RunDue(double nowSeconds) {
  ++_frameNumber;
  std::vector<StartedPtr> dueRoutines = std::exchange(_waitingForNextFrame, {});
  while (!_delayedRoutines.empty() && _delayedRoutines.top().Due <= nowSeconds) {
    dueRoutines.push_back(_delayedRoutines.top().Waiting);
    _delayedRoutines.pop();
  }
  std::vector<StartedPtr> polledRoutines = std::exchange(_polledRoutines, {});
  SortByStart(dueRoutines);
  SortByStart(polledRoutines);
  std::vector<StartedPtr> all;
  all.reserve(dueRoutines.size() + polledRoutines.size());
  std::merge(dueRoutines.begin(), dueRoutines.end(), polledRoutines.begin(), polledRoutines.end(),
             std::back_inserter(all), StartedBefore);
  for (const StartedPtr& started : all) {
    if (CanContinue(*started))
      Run(started);
    else if (!started->IsStopped)
      _polledRoutines.push_back(started);
  }
}

void RoutineScheduler::RunEndOfFrame() {
  std::vector<StartedPtr> dueRoutines = std::exchange(_waitingForEndOfFrame, {});
  SortByStart(dueRoutines);
  for (const StartedPtr& started : dueRoutines)
    if (!started->CannotResume()) Run(started);
}

bool RoutineHandle::IsRunning() const {
  const auto started = _startedRoutine.lock();
  return started && !started->IsStopped && !started->Stack.empty();
}

void RoutineHandle::Stop() {
  if (const auto started = _startedRoutine.lock()) RoutineScheduler::Stop(*started);
}

RoutineHandle::operator Routine() const {
  const auto started = _startedRoutine.lock();
  return started && !started->Stack.empty() ? started->Stack.front() : Routine();
}

}  // namespace plom
