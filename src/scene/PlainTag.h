// A simple marker for a tag: a vertical picture of the tag's type that is always turned to the camera.
#pragma once

#include "SceneObject.h"
#include "Texture.h"

namespace plom {

enum class TagType;

void BuildPlainTag(SceneObject& root);

// Returns the picture of a type: a white sign on a disc in the type's colour.
TexturePtr CreateTagPicture(TagType type);

}  // namespace plom
