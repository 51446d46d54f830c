#include "Engine.h"

#include "Clock.h"
#include "EngineLog.h"
#include "Jobs.h"
#include "MainThread.h"
#include "World.h"

namespace plom {
namespace {

Engine* current = nullptr;

void Call(const std::function<void()>& handler) {
  if (!handler) return;
  try {
    handler();
  } catch (...) {
    WriteException(std::current_exception());
  }
}

}  // namespace

Engine::Engine() : _awakeSince(CurrentClock().MonotonicSeconds()), _world(std::make_unique<World>()) {
  current = this;
  RegisterMainThread();
}

Engine::~Engine() {
  _world.reset();
  StopThreadPool();  // what its jobs read may be gone next, as what lives until the program ends
  current = nullptr;
}

Engine& Engine::Current() {
  if (!current) throw std::logic_error("There is no engine.");
  return *current;
}

void Engine::RunFrame() {
  Clock& clock = CurrentClock();
  clock.BeginFrame();
  Call(_handlers.ReadPhone);
  RunPostedActions();
  _world->Routines.RunDue(clock.FrameSeconds());
  Call(_handlers.HandleInput);
  _world->RunFirstFrameHooks();
  _world->RunEveryFrameHooks();
  _world->RunTimers(clock.FrameSeconds());
  _world->RunFirstFrameHooks();
  _world->RunEndOfFrameHooks();
  _world->DestroyPending();
  Call(_handlers.LayOutAndDraw);
  _world->Routines.RunEndOfFrame();
}

void Engine::NotifyPause(bool isPaused) {
  if (!isPaused) _awakeSince = CurrentClock().MonotonicSeconds();
  _world->Visit([=](Component& component) { component.OnPause(isPaused); });
}

double Engine::SecondsInForeground() const { return CurrentClock().MonotonicSeconds() - _awakeSince; }

void Engine::NotifyFocus(bool hasFocus) {
  _world->Visit([=](Component& component) { component.OnFocus(hasFocus); });
}

void Engine::NotifyQuit() {
  _world->Visit([](Component& component) { component.OnQuit(); });
}

}  // namespace plom
