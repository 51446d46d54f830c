// Stores sounds by name, and plays them. Names are not case-sensitive.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "Component.h"
#include "ILog.h"
#include "Media.h"

namespace plom {

struct NameAndAudioClip {
  std::string Name;
  SoundClip AudioClip;
};

class AudioClipsManager : public Component {
 public:
  AudioClipsManager();

  // The initial clips. After the first frame, changes of this list have no effect: use AddAudioClip().
  std::vector<NameAndAudioClip> AudioClips;

  void OnFirstFrame() override;

  void PlayAudioClip(std::string_view name);    // stops the clip that the previous call has started
  void PlayClipOneShot(std::string_view name);  // stops no other clip
  void AddAudioClip(std::string_view name, SoundClip clip, bool overrideDuplicate);
  void RemoveAudioClip(std::string_view name);

 private:
  std::map<std::string, SoundClip> _clipsByName;  // the names are in lower case
  std::optional<int> _currentPlaybackId;          // identifies the clip of the last PlayAudioClip()
  LogPtr _log;
};

// Creates the sound for clicks on buttons.
SoundClip MakeClickSound();

// Lets widgets play clips of the scene's AudioClipsManager.
class AudioManagerProvider : public Component {
 public:
  void OnFirstFrame() override;
  void PlayClip(std::string_view name) { _audioClipsManager->PlayAudioClip(name); }
  void PlayClipOneShot(std::string_view name) { _audioClipsManager->PlayClipOneShot(name); }

 private:
  Ref<AudioClipsManager> _audioClipsManager;
};

}  // namespace plom
