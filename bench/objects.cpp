// What still objects and waiting routines cost a frame.
#include <benchmark/benchmark.h>

#include "TestRig.h"

namespace {

using namespace plom;

struct Still : Component {};

void FrameWithStillObjects(benchmark::State& state) {
  TestRig rig;
  for (int i = 0; i < state.range(0); ++i) SceneObject::Create("still")->Add<Still>();
  rig.RunFrames();
  for (auto _ : state) rig.RunFrames();
}
BENCHMARK(FrameWithStillObjects)->Arg(0)->Arg(5000)->Unit(benchmark::kMicrosecond);

Routine WaitLong() {
  while (true) co_yield Seconds{1000};
}

void FrameWithWaitingRoutines(benchmark::State& state) {
  TestRig rig;
  auto& host = SceneObject::Create("host")->Add<Still>();
  for (int i = 0; i < 10000; ++i) host.StartRoutine(WaitLong());
  for (auto _ : state) rig.RunFrames();
}
BENCHMARK(FrameWithWaitingRoutines)->Unit(benchmark::kMicrosecond);

Routine Poll(const bool* isOver) {
  co_yield Until{[isOver] { return *isOver; }};
}

void FrameWithPollingRoutines(benchmark::State& state) {
  TestRig rig;
  bool isOver = false;
  auto& host = SceneObject::Create("host")->Add<Still>();
  for (int i = 0; i < 10000; ++i) host.StartRoutine(Poll(&isOver));
  for (auto _ : state) rig.RunFrames();
}
BENCHMARK(FrameWithPollingRoutines)->Unit(benchmark::kMicrosecond);

}  // namespace
