#include "RoutineScheduler.h"

#include "Clock.h"
#include "EngineLog.h"

namespace plom {
namespace {
constexpr int MAXIMUM_RESUMPTIONS = 1000;  // of one routine in one frame
}  // namespace

RoutineHandle RoutineScheduler::Start(Routine routine, bool mayGoOn) {
  RoutineHandle handle;
  if (!routine) return handle;
  auto started = std::make_shared<StartedRoutine>();
  started->Serial = _nextSerial++;
  started->Stack.push_back(std::move(routine));
  handle._started = started;
  if (!mayGoOn) started->IsStopped = true;
  Run(started);
  return handle;
}

void RoutineScheduler::Stop(StartedRoutine& started) {
  started.IsStopped = true;
  if (!started.IsRunning) Free(started);
}

// From the innermost outwards, so that a long chain does not free itself recursively.
void RoutineScheduler::Free(StartedRoutine& started) {
  while (!started.Stack.empty()) {
    const Routine innermost = std::move(started.Stack.back());
    started.Stack.pop_back();
    if (!started.Stack.empty()) started.Stack.back().ForgetNested();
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
  if (started->Stack.empty()) return;
  started->IsRunning = true;
  std::exception_ptr failure;
  const bool runsOnce = started->IsStopped;  // on an inactive object
  while (!started->Stack.empty()) {
    if (IsExhausted(*started)) {
      WriteLog(LogKind::Warning, "A routine was resumed 1000 times in one frame; it goes on in the next.");
      _nextFrame.push_back(started);
      started->YieldedInFrame = _frame;
      break;
    }
    Routine routine = started->Stack.back();
    bool hasYielded = false;
    try {
      hasYielded = routine.Step(std::exchange(failure, nullptr));
    } catch (...) {
      failure = std::current_exception();
    }
    if (started->IsStopped) break;
    if (!hasYielded) {
      routine.ForgetNested();
      started->Stack.pop_back();
    } else if (const auto* nested = std::any_cast<Routine>(&routine.Current())) {
      if (!nested->HasEnded()) started->Stack.push_back(*nested);
    } else {
      Wait(started, routine.Current());
      break;
    }
  }
  if (failure && (started->Stack.empty() || started->IsStopped)) WriteException(failure);
  started->IsRunning = false;
  if (started->IsStopped || runsOnce) Free(*started);
}

void RoutineScheduler::Wait(const Started& started, const std::any& yielded) {
  started->YieldedInFrame = _frame;
  if (const auto* seconds = std::any_cast<Seconds>(&yielded))
    _timed.push({CurrentClock().FrameSeconds() + seconds->Value, started});
  else if (std::any_cast<EndOfFrame>(&yielded))
    _endOfFrame.push_back(started);
  else if (const auto* until = std::any_cast<Until>(&yielded))
    _polled.push_back({until->Condition, started});
  else if (const auto* operation = std::any_cast<Operation>(&yielded); operation && *operation)
    _polled.push_back({[pending = *operation] { return pending->IsDone(); }, started});
  else
    _nextFrame.push_back(started);
}

void RoutineScheduler::RunDue(std::uint64_t frame, double nowSeconds) {
  _frame = frame;
  _now = nowSeconds;
  std::vector<Started> due;
  for (auto& waiting : std::exchange(_nextFrame, {}))
    (waiting->YieldedInFrame < frame ? due : _nextFrame).push_back(std::move(waiting));
  while (!_timed.empty() && _timed.top().Due <= nowSeconds) {
    due.push_back(_timed.top().Waiting);
    _timed.pop();
  }
  for (auto& polled : std::exchange(_polled, {})) {
    if (polled.Waiting->IsStopped) continue;
    bool isOver = true;
    try {
      isOver = polled.IsOver();
    } catch (...) {
      WriteException(std::current_exception());
    }
    if (isOver)
      due.push_back(std::move(polled.Waiting));
    else
      _polled.push_back(std::move(polled));
  }
  std::sort(due.begin(), due.end(), [](const Started& a, const Started& b) { return a->Serial < b->Serial; });
  for (const Started& started : due)
    if (!started->IsStopped) Run(started);
}

void RoutineScheduler::RunEndOfFrame() {
  for (const Started& started : std::exchange(_endOfFrame, {}))
    if (!started->IsStopped) Run(started);
}

bool RoutineHandle::IsRunning() const {
  const auto started = _started.lock();
  return started && !started->IsStopped && !started->Stack.empty();
}

void RoutineHandle::Stop() {
  if (const auto started = _started.lock()) RoutineScheduler::Stop(*started);
}

}  // namespace plom
