#include "AudioPlayer.h"

#include "Phone.h"
#include "RecordTimer.h"

namespace plom {

void AudioPlayer::SetClip(std::shared_ptr<const SoundClip> clip) {
  StopPlayback();
  _clip = std::move(clip);
  UpdateDisplay(0);
}

void AudioPlayer::StartPlayback() {
  if (!_clip || IsPlaying()) return;
  _playbackId = CurrentPhone().Speaker->Play(*_clip, 1, false);
  UpdateDisplay(0);
}

void AudioPlayer::StopPlayback() {
  if (!_playbackId) return;
  CurrentPhone().Speaker->Stop(*std::exchange(_playbackId, std::nullopt));
  UpdateDisplay(0);
}

void AudioPlayer::OnEveryFrame() {
  if (!_playbackId) return;
  const ISpeaker& speaker = *CurrentPhone().Speaker;
  speaker.IsPlaying(*_playbackId) ? UpdateDisplay(speaker.PositionSeconds(*_playbackId)) : StopPlayback();
}

void AudioPlayer::UpdateDisplay(double positionSeconds) {
  if (!TimerText) return;  // the screen is being destroyed
  const double clipSeconds = _clip ? _clip->DurationSeconds() : 0;
  TimerText->SetText(FormatDuration(clipSeconds - positionSeconds));
  TimerProgressBar->SetFill(ImageGraphic::FillMethod::Horizontal,
                            clipSeconds > 0 ? static_cast<float>(positionSeconds / clipSeconds) : 0);
  PlayButton->SetActive(!IsPlaying());
  StopButton->SetActive(IsPlaying());
}

}  // namespace plom
