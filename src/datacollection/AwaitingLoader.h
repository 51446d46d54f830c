// An animation that is visible while something loads.
#pragma once

#include "Animation.h"
#include "Component.h"

namespace plom {

class AwaitingLoader : public Component {
 public:
  AnimationClip LoadingAnimation;

  void StartLoading();
  void StopLoading();
  bool IsPlaying() const { return _animation && _animation->IsPlaying(); }
  void OnCreated() override;

 private:
  Ref<Animator> _animation;
};

}  // namespace plom
