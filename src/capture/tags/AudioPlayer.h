// Plays a voice message and shows the remaining time.
#pragma once

#include "Graphics2d.h"
#include "Media.h"

namespace plom {

class AudioPlayer : public Component {
 public:
  Ref<TextGraphic> TimerText;
  Ref<ImageGraphic> TimerProgressBar;
  Ref<SceneObject> PlayButton, StopButton;  // one of them is visible

  void SetSoundClip(std::shared_ptr<const SoundClip> clip);
  void StartPlayback();  // does nothing without a clip
  void StopPlayback();
  bool IsPlaying() const { return _playbackId.has_value(); }

  void OnEveryFrame() override;
  void OnDisabled() override { StopPlayback(); }

 private:
  void ShowPlaybackPosition(double positionSeconds);

  std::shared_ptr<const SoundClip> _soundClip;  // may be null
  std::optional<int> _playbackId;               // empty if nothing is being played
};

}  // namespace plom
