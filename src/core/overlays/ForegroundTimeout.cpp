#include "ForegroundTimeout.h"

#include "Scene.h"

namespace plom {
namespace {

// Calls a function after each second in the foreground. Time without frames counts as one second at most. This
// component needs a scene object of its own: the caller's object may be hidden, and would then not receive OnPause.
class SecondsCounter : public Component {
 public:
  void Start(std::function<void()> callback) {
    StartTimer("second", 1, 1, [this, callback = std::move(callback)] {
      if (!_isPaused) callback();
    });
  }
  void OnPause(bool isPaused) override { _isPaused = isPaused; }

 private:
  bool _isPaused = false;
};

}  // namespace

std::shared_ptr<void> CountForegroundSeconds(Component& host, std::function<void(int seconds)> callback) {
  const Ref<SceneObject> counterObject = SceneObject::Create("ForegroundTimeout");
  counterObject->Add<SecondsCounter>().Start(
      [host = Ref<Component>(&host), callback = std::move(callback), seconds = 0]() mutable {
        if (host) callback(++seconds);
      });
  return {nullptr, [counterObject](void*) { Destroy(counterObject); }};
}

ForegroundTimeout::ForegroundTimeout(Component& host, int seconds)
    : _secondsLeft(std::make_shared<int>(seconds)),
      _everySecondTimer(CountForegroundSeconds(host, [secondsLeft = _secondsLeft](int) { --*secondsLeft; })) {}

}  // namespace plom
