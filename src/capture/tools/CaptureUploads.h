// Uploads photos and voice messages to the server. Both routines yield the URL of the stored file. The type is the
// server's media category, such as "TagsImage".
#pragma once

#include "MediaApiClient.h"
#include "SoundCapturer.h"

namespace plom {

RoutineOf<std::string> UploadPhoto(const MediaApiClient& mediaClient, std::string jpeg, const std::string& type);
RoutineOf<std::string> UploadVoice(MediaApiClient mediaClient, SoundClip clip, std::string fileName, std::string type);

}  // namespace plom
