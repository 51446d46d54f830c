#include "AudioPlayer.h"

#include "Phone.h"
#include "RecordTimer.h"

namespace plom {

void AudioPlayer::SetClip(std::shared_ptr<const SoundClip> clip) {
  StopPlayback();
  _clip = std::move(clip);
  Show(0);
}

void AudioPlayer::StartPlayback() {
  if (!_clip || IsPlaying()) return;
  _playing = CurrentPhone().Speaker->Play(*_clip, 1, false);
  Show(0);
}

void AudioPlayer::StopPlayback() {
  if (!_playing) return;
  CurrentPhone().Speaker->Stop(*std::exchange(_playing, std::nullopt));
  Show(0);
}

void AudioPlayer::OnEveryFrame() {
  if (!_playing) return;
  const ISpeaker& speaker = *CurrentPhone().Speaker;
  speaker.IsPlaying(*_playing) ? Show(speaker.PositionSeconds(*_playing)) : StopPlayback();
}

void AudioPlayer::Show(double seconds) {
  if (!TimerText) return;  // the whole screen goes
  const double length = _clip ? _clip->Seconds() : 0;
  TimerText->SetText(FormatDuration(length - seconds));
  TimerProgressBar->SetFill(ImageGraphic::FillMethod::Horizontal,
                            length > 0 ? static_cast<float>(seconds / length) : 0);
  PlayButton->SetActive(!IsPlaying());
  StopButton->SetActive(IsPlaying());
}

}  // namespace plom
