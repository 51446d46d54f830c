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
  std::vector<Routine> Stack;
  std::uint64_t YieldedInFrame = 0;
  std::uint64_t CountedFrame = 0;
  int Resumptions = 0;  // in that frame
  bool IsStopped = false;
  bool IsRunning = false;  // a step is under way
};

class RoutineScheduler {
 public:
  // Runs the first step at once. Without mayGoOn that is all.
  RoutineHandle Start(Routine routine, bool mayGoOn);
  static void Stop(StartedRoutine& started);

  // Everything due, in start order.
  void RunDue(std::uint64_t frame, double nowSeconds);
  void RunEndOfFrame();

 private:
  using Started = std::shared_ptr<StartedRoutine>;
  struct Timed {
    double Due;
    Started Waiting;
    bool operator>(const Timed& other) const { return Due > other.Due; }
  };
  struct Polled {
    std::function<bool()> IsOver;
    Started Waiting;
  };

  void Run(const Started& started);
  void Wait(const Started& started, const std::any& yielded);
  static void Free(StartedRoutine& started);
  bool IsExhausted(StartedRoutine& started) const;

  std::uint64_t _frame = 0;
  double _now = 0;
  std::uint64_t _nextSerial = 0;
  std::vector<Started> _nextFrame;
  std::vector<Started> _endOfFrame;
  std::vector<Polled> _polled;
  std::priority_queue<Timed, std::vector<Timed>, std::greater<>> _timed;
};

}  // namespace plom
