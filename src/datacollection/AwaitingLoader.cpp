#include "AwaitingLoader.h"

#include "SceneObject.h"

namespace plom {

void AwaitingLoader::OnCreated() {
  _animation = &Object().GetOrAdd<Animator>();
  _animation->AddClip(LoadingAnimation);
}

void AwaitingLoader::StartLoading() {
  Object().SetActive(true);
  _animation->Play(LoadingAnimation.Name);
}

void AwaitingLoader::StopLoading() {
  _animation->Stop();
  Object().SetActive(false);
}

}  // namespace plom
