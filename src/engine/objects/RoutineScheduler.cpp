#include "RoutineScheduler.h"

#include <iterator>

#include "Clock.h"
#include "EngineLog.h"

namespace plom {
namespace {

constexpr int MAXIMUM_RESUMPTIONS = 1000;  // of one routine in one frame

bool StartedBefore(const std::shared_ptr<StartedRoutine>& a, const std::shared_ptr<StartedRoutine>& b) {
  return a->Serial < b->Serial;
}

// Nearly always they are in order already.
void SortByStart(std::vector<std::shared_ptr<StartedRoutine>>& routines) {
  if (!std::is_sorted(routines.begin(), routines.end(), StartedBefore))
    std::sort(routines.begin(), routines.end(), StartedBefore);
}

// Whether what it waits for has come. A condition that fails does so in the routine.
bool CanContinue(StartedRoutine& started) {
  if (started.CannotResume()) return false;
  if (!started.IsOver) return true;
  try {
    if (!started.IsOver()) return false;
  } catch (...) {
    started.Failure = std::current_exception();
  }
  started.IsOver = nullptr;
  return !started.IsStopped;
}

}  // namespace

RoutineHandle RoutineScheduler::Start(Routine routine, const bool& isOwnerDestroyed,
                                      std::vector<RoutineHandle>* owned) {
  RoutineHandle handle;
  if (!routine) return handle;
  if (routine._state->IsStarted) throw std::logic_error("The routine has been started already.");
  const auto started = std::make_shared<StartedRoutine>();
  started->Serial = _nextSerial++;
  started->IsOwnerDestroyed = &isOwnerDestroyed;
  Push(*started, std::move(routine));
  handle._started = started;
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

// Takes the innermost off and returns who else waits for it.
std::vector<RoutineScheduler::Started> RoutineScheduler::Pop(StartedRoutine& started) {
  Routine innermost = std::move(started.Stack.back());
  started.Stack.pop_back();
  innermost.Retire();
  auto waiting = std::exchange(innermost._state->Waiting, {});
  std::erase_if(waiting, [](const Started& other) { return other->IsStopped; });
  return waiting;
}

// From the innermost outwards, and whoever waits behind them: long chains must not free themselves recursively.
void RoutineScheduler::Free(StartedRoutine& started) {
  std::vector<Started> freed;
  const auto empty = [&](StartedRoutine& stopped) {
    while (!stopped.Stack.empty()) {
      const auto waiting = Pop(stopped);
      freed.insert(freed.end(), waiting.begin(), waiting.end());
    }
  };
  empty(started);
  for (std::size_t i = 0; i < freed.size(); ++i) {
    const Started next = freed[i];
    next->IsStopped = true;
    if (!next->IsRunning) empty(*next);
  }
}

bool RoutineScheduler::IsExhausted(StartedRoutine& started) const {
  if (started.CountedFrame != _frame) {
    started.CountedFrame = _frame;
    started.Resumptions = 0;
  }
  return ++started.Resumptions > MAXIMUM_RESUMPTIONS;
}

void RoutineScheduler::Run(const Started& started) {
  std::vector<Started> awake = Advance(started);
  for (std::size_t i = 0; i < awake.size(); ++i) {
    const Started next = awake[i];
    if (next->CannotResume()) continue;
    const auto others = Advance(next);
    awake.insert(awake.end(), others.begin(), others.end());
  }
}

std::vector<RoutineScheduler::Started> RoutineScheduler::Advance(const Started& started) {
  std::vector<Started> awake;
  started->IsRunning = true;
  while (!started->Stack.empty()) {
    if (IsExhausted(*started)) {
      WriteLog(LogKind::Warning, "A routine was resumed 1000 times in one frame; it goes on in the next.");
      _nextFrame.push_back(started);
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
      for (const Started& other : waiting) other->Failure = started->Failure;
      awake.insert(awake.end(), waiting.begin(), waiting.end());
      if (started->Stack.empty() && !waiting.empty()) started->Failure = nullptr;  // they have it
    } else if (const auto* nested = std::any_cast<Routine>(&routine.Current()); !nested) {
      Wait(started, routine.Current());
      break;
    } else if (!nested->HasEnded()) {
      if (nested->_state->IsStarted) {
        nested->_state->Waiting.push_back(started);
        break;
      }
      Push(*started, *nested);
    }
    started->IsStopped = *started->IsOwnerDestroyed;  // by this very step
    if (started->IsStopped) break;
  }
  started->IsRunning = false;
  if (started->Failure && (started->Stack.empty() || started->IsStopped))
    WriteException(std::exchange(started->Failure, nullptr));
  if (started->IsStopped) Free(*started);
  return awake;
}

void RoutineScheduler::Wait(const Started& started, const std::any& yielded) {
  if (const auto* seconds = std::any_cast<Seconds>(&yielded)) {
    // A delay that is no number counts as none: it would upset the order of all others.
    _timed.push({CurrentClock().FrameSeconds() + std::max(0.0, seconds->Value), started});
  } else if (std::any_cast<EndOfFrame>(&yielded)) {
    _endOfFrame.push_back(started);
  } else if (const auto* until = std::any_cast<Until>(&yielded)) {
    started->IsOver = until->Condition;
    _polled.push_back(started);
  } else if (const auto* operation = std::any_cast<Operation>(&yielded); operation && *operation) {
    started->IsOver = [pending = *operation] { return pending->IsDone(); };
    _polled.push_back(started);
  } else {
    _nextFrame.push_back(started);
  }
}

void RoutineScheduler::RunDue(double nowSeconds) {
  ++_frame;
  std::vector<Started> due = std::exchange(_nextFrame, {});
  while (!_timed.empty() && _timed.top().Due <= nowSeconds) {
    due.push_back(_timed.top().Waiting);
    _timed.pop();
  }
  std::vector<Started> polled = std::exchange(_polled, {});
  SortByStart(due);
  SortByStart(polled);
  std::vector<Started> all;
  all.reserve(due.size() + polled.size());
  std::merge(due.begin(), due.end(), polled.begin(), polled.end(), std::back_inserter(all), StartedBefore);
  for (const Started& started : all) {
    if (CanContinue(*started))
      Run(started);
    else if (!started->IsStopped)
      _polled.push_back(started);
  }
}

void RoutineScheduler::RunEndOfFrame() {
  std::vector<Started> due = std::exchange(_endOfFrame, {});
  SortByStart(due);
  for (const Started& started : due)
    if (!started->CannotResume()) Run(started);
}

bool RoutineHandle::IsRunning() const {
  const auto started = _started.lock();
  return started && !started->IsStopped && !started->Stack.empty();
}

void RoutineHandle::Stop() {
  if (const auto started = _started.lock()) RoutineScheduler::Stop(*started);
}

RoutineHandle::operator Routine() const {
  const auto started = _started.lock();
  return started && !started->Stack.empty() ? started->Stack.front() : Routine();
}

}  // namespace plom
