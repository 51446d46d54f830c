// How long a frame takes with many objects that do nothing, and with many suspended routines.
#include <benchmark/benchmark.h>

#include "TestRig.h"

namespace {

using namespace plom;

// Each benchmark fills a scene before the loop and then measures single frames of the rig. The run
// with 0 objects gives the cost of an empty frame, with which the other results can be compared.
struct IdleComponent : Component {};

void FrameWithIdleObjects(benchmark::State& state) {
  TestRig rig;
  for (int i = 0; i < state.range(0); ++i) SceneObject::Create("still")->Add<IdleComponent>();
  // The first frame after the creation of the objects is not measured.
  rig.RunFrames();
  for (auto _ : state) rig.RunFrames();
}
BENCHMARK(FrameWithIdleObjects)->Arg(0)->Arg(5000)->Unit(benchmark::kMicrosecond);

// The loop asks for another 1000 s after each wait, so the number of suspended routines does not
// fall.
Routine Wait1000Seconds() {
  while (true) co_yield Seconds{1000};
}

void FrameWithSuspendedRoutines(benchmark::State& state) {
  TestRig rig;
  auto& routineHost = SceneObject::Create("host")->Add<IdleComponent>();
  for (int i = 0; i < 10000; ++i) routineHost.StartRoutine(Wait1000Seconds());
  for (auto _ : state) rig.RunFrames();
}
BENCHMARK(FrameWithSuspendedRoutines)->Unit(benchmark::kMicrosecond);

Routine WaitUntilFinished(const bool* isFinished) {
  co_yield Until{[isFinished] { return *isFinished; }};
}

// The flag stays false, so no routine finishes and all 10,000 conditions stay open.
void FrameWithPollingRoutines(benchmark::State& state) {
  TestRig rig;
  bool isFinished = false;
  auto& routineHost = SceneObject::Create("host")->Add<IdleComponent>();
  for (int i = 0; i < 10000; ++i) routineHost.StartRoutine(WaitUntilFinished(&isFinished));
  for (auto _ : state) rig.RunFrames();
}
BENCHMARK(FrameWithPollingRoutines)->Unit(benchmark::kMicrosecond);

}  // namespace
