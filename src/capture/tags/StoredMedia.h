// Downloads photos and voice messages of tags.
#pragma once

#include "Media.h"
#include "Routine.h"
#include "Texture.h"

namespace plom {

// Both routines retry until the server returns the file or refuses the request. They throw an exception with a readable
// text if it refuses, or if the file cannot be decoded.
RoutineOf<TexturePtr> LoadPhoto(std::string url);
RoutineOf<std::shared_ptr<const SoundClip>> LoadRecording(std::string url);

}  // namespace plom
