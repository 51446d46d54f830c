/*
 * Draws a round picture for each type of tag and hands out shared textures. LookOf() chooses the
 * colour and the sign, and Draw() computes the picture pixel by pixel. GetSpriteAccordingToType()
 * keeps the pictures in a static map, filled on its first call, while a direct call of
 * AllSprites() draws them anew.
 */
#include "TagTypeConfig.h"

#include "Icons.h"

namespace plom {
namespace {

struct Look {
  Colour Disc;
  std::string_view Sign;
};

Look LookOf(TagType type) {
  switch (type) {
    case TagType::Success: return {{0.16f, 0.65f, 0.3f, 1}, ICON_TICK};
    case TagType::Warning: return {{0.93f, 0.6f, 0.1f, 1}, "12 19 12 10, . 12 5.5 1.4"};
    case TagType::Critical: return {{0.84f, 0.2f, 0.18f, 1}, "6 6 18 18, 6 18 18 6"};
    default: return {{0.16f, 0.47f, 0.8f, 1}, "4 18 20 18 20 8 12 8 8 4 8 8 4 8 4 18"};
  }
}

// White round a disc, so that it is seen on any ground.
TexturePtr Draw(const Look& look) {
  constexpr int SIZE = 128;
  constexpr float EDGE = 6, MIDDLE = SIZE / 2.0f;
  const Image sign = Resized(IconTexture(look.Sign)->Pixels(), SIZE / 2, SIZE / 2);
  Image picture(SIZE, SIZE);
  for (int y = 0; y < SIZE; ++y)
    for (int x = 0; x < SIZE; ++x) {
      // Adding 0.5 measures from the pixel's centre. The value is near 64 in the middle and
      // negative outside the disc. At 3 the pixel is white, at 5.5 half white, and at 10 it has
      // the disc's colour unless the sign covers it. Clamped to 0..1, the value is also the alpha,
      // which softens the rim.
      const float inside = MIDDLE - std::hypot(x + 0.5f - MIDDLE, y + 0.5f - MIDDLE);  // pixels from the edge
      float white = std::clamp(EDGE - inside, 0.0f, 1.0f);
      if (const int left = x - SIZE / 4, low = y - SIZE / 4;
          left >= 0 && low >= 0 && left < sign.Width && low < sign.Height)
        white = std::max(white, sign.At(left, low).A);
      const auto mixed = [&](float colour) { return glm::mix(colour, 1.0f, white); };
      picture.Set(x, y, {mixed(look.Disc.R), mixed(look.Disc.G), mixed(look.Disc.B), std::clamp(inside, 0.0f, 1.0f)});
    }
  return std::make_shared<Texture>(std::move(picture));
}

}  // namespace

TexturePtr TagTypeConfig::GetSpriteAccordingToType(TagType type) {
  static const std::map<TagType, TexturePtr> sprites = AllSprites();
  const auto found = sprites.find(type);
  return found == sprites.end() ? sprites.at(TagType::Comment) : found->second;
}

std::map<TagType, TexturePtr> TagTypeConfig::AllSprites() {
  std::map<TagType, TexturePtr> sprites;
  for (const TagType type : {TagType::Comment, TagType::Success, TagType::Warning, TagType::Critical})
    sprites[type] = Draw(LookOf(type));
  return sprites;
}

}  // namespace plom
