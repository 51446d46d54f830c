// The pictures of the types of tags.
#pragma once

#include <map>

#include "Tags.h"
#include "Texture.h"

namespace plom {

struct TagTypeConfig {
  // A disc in the type's colour with its sign; drawn once. An unknown type counts as a comment.
  static TexturePtr GetSpriteAccordingToType(TagType type);
  static std::map<TagType, TexturePtr> AllSprites();
};

}  // namespace plom
