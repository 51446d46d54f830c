// Steps started routines when what they wait for has come.
#pragma once

#include <cstdint>
#include <queue>
#include <vector>

#include "Component.h"
#include "Routine.h"

namespace plom {

// A routine that a component has started, with the routines it waits for on top.
struct StartedRoutine {
  std::uint64_t Serial = 0;
  const bool* IsOwnerDestroyed = nullptr;  // there is no step after its owner was destroyed
  std::vector<Routine> Stack;
  std::function<bool()> IsOver;  // what it polls; none otherwise
  std::exception_ptr Failure;    // to be thrown into the topmost at its next step
  std::uint64_t CountedFrame = 0;
  int Resumptions = 0;  // in that frame
  bool IsStopped = false;
  bool IsRunning = false;  // a step is under way

  bool CannotResume() const { return IsStopped || *IsOwnerDestroyed; }
};

class RoutineScheduler {
 public:
  // Enters it in its owner's list, then runs the first step at once. Without a list that step is all.
  RoutineHandle Start(Routine routine, const bool& isOwnerDestroyed, std::vector<RoutineHandle>* owned);
  static void Stop(StartedRoutine& started);

  // Everything due, in start order.
  void RunDue(double nowSeconds);
  void RunEndOfFrame();

 private:
  using Started = std::shared_ptr<StartedRoutine>;
  struct Timed {
    double Due;
    Started Waiting;
    bool operator>(const Timed& other) const { return Due > other.Due; }
  };

  void Run(const Started& started);
  // Steps it until it waits or ends, and returns who waited for what has ended.
  std::vector<Started> Advance(const Started& started);
  void Wait(const Started& started, const std::any& yielded);
  bool IsExhausted(StartedRoutine& started) const;
  static void Push(StartedRoutine& started, Routine routine);
  static std::vector<Started> Pop(StartedRoutine& started);
  static void Free(StartedRoutine& started);

  std::uint64_t _frame = 0;
  std::uint64_t _nextSerial = 0;
  std::vector<Started> _nextFrame;
  std::vector<Started> _endOfFrame;
  std::vector<Started> _polled;
  std::priority_queue<Timed, std::vector<Timed>, std::greater<>> _timed;
};

}  // namespace plom
