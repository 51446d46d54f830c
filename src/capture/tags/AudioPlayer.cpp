#include "AudioPlayer.h"

#include "Phone.h"
#include "RecordTimer.h"

namespace plom {

void AudioPlayer::SetSoundClip(std::shared_ptr<const SoundClip> clip) {
  StopPlayback();
  _soundClip = std::move(clip);
  ShowPlaybackPosition(0);
}

void AudioPlayer::StartPlayback() {
  if (!_soundClip || IsPlaying()) return;
  _playbackId = CurrentPhone().Speaker->Play(*_soundClip, 1, false);
  ShowPlaybackPosition(0);
}

void AudioPlayer::StopPlayback() {
  if (!_playbackId) return;
  CurrentPhone().Speaker->Stop(*std::exchange(_playbackId, std::nullopt));
  ShowPlaybackPosition(0);
}

void AudioPlayer::OnEveryFrame() {
  if (!_playbackId) return;
  const ISpeaker& speaker = *CurrentPhone().Speaker;
  speaker.IsPlaying(*_playbackId) ? ShowPlaybackPosition(speaker.PositionSeconds(*_playbackId)) : StopPlayback();
}

void AudioPlayer::ShowPlaybackPosition(double positionSeconds) {
  if (!TimerText) return;  // the screen is being destroyed
  const double clipSeconds = _soundClip ? _soundClip->DurationSeconds() : 0;
  TimerText->SetText(FormatDuration(clipSeconds - positionSeconds));
  TimerProgressBar->SetFill(ImageGraphic::FillMethod::Horizontal,
                            clipSeconds > 0 ? static_cast<float>(positionSeconds / clipSeconds) : 0);
  PlayButton->SetActive(!IsPlaying());
  StopButton->SetActive(IsPlaying());
}

}  // namespace plom
