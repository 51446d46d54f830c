// Plays a voice message and shows how much of it is left.
#pragma once

#include "Graphics2d.h"
#include "Media.h"

namespace plom {

class AudioPlayer : public Component {
 public:
  Ref<TextGraphic> TimerText;
  Ref<ImageGraphic> TimerProgressBar;
  Ref<SceneObject> PlayButton, StopButton;  // one of them is shown

  void SetClip(std::shared_ptr<const SoundClip> clip);
  void StartPlayback();  // nothing without a clip
  void StopPlayback();
  bool IsPlaying() const { return _playing.has_value(); }

  void OnEveryFrame() override;
  void OnDisabled() override { StopPlayback(); }

 private:
  void Show(double seconds);

  std::shared_ptr<const SoundClip> _clip;  // or none
  std::optional<int> _playing;             // the speaker's number
};

}  // namespace plom
