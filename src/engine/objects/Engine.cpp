#include "Engine.h"

#include "Clock.h"
#include "EngineLog.h"
#include "Jobs.h"
#include "MainThread.h"
#include "World.h"

namespace plom {
namespace {

Engine* currentEngine = nullptr;

void CallHandler(const std::function<void()>& handler) {
  if (!handler) return;
  try {
    handler();
  } catch (...) {
    WriteException(std::current_exception());
  }
}

}  // namespace

Engine::Engine() : _foregroundSince(CurrentClock().MonotonicSeconds()), _world(std::make_unique<World>()) {
  currentEngine = this;
  RegisterMainThread();
}

Engine::~Engine() {
  _world.reset();
  StopThreadPool();  // running jobs may read static data, which is destroyed after the engine
  currentEngine = nullptr;
}

Engine& Engine::Current() {
  if (!currentEngine) throw std::logic_error("There is no engine.");
  return *currentEngine;
}

void Engine::RunFrame() {
  Clock& clock = CurrentClock();
  clock.BeginFrame();
  CallHandler(_handlers.ReadPhone);
  RunPostedActions();
  _world->Scheduler.ResumeDueRoutines(clock.FrameStartedAt());
  CallHandler(_handlers.HandleInput);
  _world->RunFirstFrameHooks();
  _world->RunEveryFrameHooks();
  _world->RunTimers(clock.FrameStartedAt());
  _world->RunFirstFrameHooks();
  _world->RunEndOfFrameHooks();
  _world->RunPendingDestructions();
  CallHandler(_handlers.LayOutAndDraw);
  _world->Scheduler.ResumeAtEndOfFrame();
}

void Engine::NotifyPause(bool isPaused) {
  if (!isPaused) _foregroundSince = CurrentClock().MonotonicSeconds();
  _world->ForEachActiveComponent([=](Component& component) { component.OnPause(isPaused); });
}

double Engine::SecondsInForeground() const { return CurrentClock().MonotonicSeconds() - _foregroundSince; }

void Engine::NotifyFocus(bool hasFocus) {
  _world->ForEachActiveComponent([=](Component& component) { component.OnFocus(hasFocus); });
}

void Engine::NotifyQuit() {
  _world->ForEachActiveComponent([](Component& component) { component.OnQuit(); });
}

}  // namespace plom
