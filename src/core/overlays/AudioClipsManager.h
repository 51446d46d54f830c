// The scene's named sounds. Names match in any case.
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

  // What the scene starts with; "Clicker" unless it is changed before the first frame.
  std::vector<NameAndAudioClip> AudioClips;

  void OnFirstFrame() override;

  void PlayAudioClip(std::string_view name);    // in place of the clip played this way before
  void PlayClipOneShot(std::string_view name);  // on top of it
  void AddAudioClip(std::string_view name, SoundClip clip, bool overrideDuplicate);
  void RemoveAudioClip(std::string_view name);

 private:
  std::map<std::string, SoundClip> _clips;  // by lower-case name
  std::optional<int> _playing;              // the speaker's number of the current clip
  LogPtr _log;
};

// The click of a button.
SoundClip MakeClickSound();

// Lets controls of the scene play clips.
class AudioManagerProvider : public Component {
 public:
  void OnFirstFrame() override;
  void PlayClip(std::string_view name) { _manager->PlayAudioClip(name); }
  void PlayClipOneShot(std::string_view name) { _manager->PlayClipOneShot(name); }

 private:
  Ref<AudioClipsManager> _manager;
};

}  // namespace plom
