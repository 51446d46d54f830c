// Photos and voice messages as the organisation keeps them.
#pragma once

#include "Media.h"
#include "Routine.h"
#include "Texture.h"

namespace plom {

// Each throws a plain sentence when nothing comes that can be shown or heard.
RoutineOf<TexturePtr> LoadPhoto(std::string url);
RoutineOf<std::shared_ptr<const SoundClip>> LoadRecording(std::string url);

}  // namespace plom
