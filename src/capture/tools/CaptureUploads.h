// The way of photos and voice messages to the organisation. Each yields the address of the stored file; the type is the
// media category, such as "TagsImage".
#pragma once

#include "MediaApiClient.h"
#include "SoundCapturer.h"

namespace plom {

RoutineOf<std::string> UploadPhoto(const MediaApiClient& media, std::string jpeg, const std::string& type);
RoutineOf<std::string> UploadVoice(MediaApiClient media, SoundClip clip, std::string fileName, std::string type);

}  // namespace plom
