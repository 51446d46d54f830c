#include "ForegroundTimeout.h"

#include "Scene.h"

namespace plom {
namespace {

// On an object of its own: hidden ones are not told of a pause. One without frames counts for a second at most.
class SecondsCounter : public Component {
 public:
  void Begin(std::function<void()> callback) {
    StartTimer("second", 1, 1, [this, callback = std::move(callback)] {
      if (!_isResting) callback();
    });
  }
  void OnPause(bool isPaused) override { _isResting = isPaused; }

 private:
  bool _isResting = false;
};

}  // namespace

std::shared_ptr<void> CountForegroundSeconds(Component& host, std::function<void(int seconds)> callback) {
  const Ref<SceneObject> object = SceneObject::Create("ForegroundTimeout");
  object->Add<SecondsCounter>().Begin(
      [host = Ref<Component>(&host), callback = std::move(callback), seconds = 0]() mutable {
        if (host) callback(++seconds);
      });
  return {nullptr, [object](void*) { Destroy(object); }};
}

ForegroundTimeout::ForegroundTimeout(Component& host, int seconds)
    : _secondsLeft(std::make_shared<int>(seconds)),
      _counting(CountForegroundSeconds(host, [left = _secondsLeft](int) { --*left; })) {}

}  // namespace plom
