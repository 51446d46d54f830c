// A tag's marker without a screen of its own: the picture of its type, upright and turned to the camera.
#pragma once

#include "SceneObject.h"
#include "Texture.h"

namespace plom {

enum class TagType;

void BuildPlainTag(SceneObject& root);

// A white sign on a disc of the type's colour.
TexturePtr TagPicture(TagType type);

}  // namespace plom
