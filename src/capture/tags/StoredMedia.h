// Photos and voice messages as the organisation keeps them.
#pragma once

#include "Media.h"
#include "Routine.h"
#include "Texture.h"

namespace plom {

// Each asks until there is an answer, and throws a plain sentence when that can't be shown or heard.
RoutineOf<TexturePtr> LoadPhoto(std::string url);
RoutineOf<std::shared_ptr<const SoundClip>> LoadRecording(std::string url);

}  // namespace plom
