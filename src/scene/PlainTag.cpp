#include "PlainTag.h"

#include "ISceneTags.h"
#include "Icons.h"
#include "Renderer.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr int PICTURE_PIXELS = 128;
constexpr float PICTURE_METRES = 0.3f;

class PlainTag : public TagPreviewController {
 public:
  void Initialize(const TagPtr& tag, ISurface& landscape) override {
    TagPreviewController::Initialize(tag, landscape);
    Object().Get<SpriteRenderer>()->Sprite = SingletonOf<ISceneTags>().GetTagImage(tag->Type);
  }
  void OnEveryFrame() override { LookAtCamera(Object(), true); }
};

struct TagStyle {
  Colour DiscColour;
  std::string_view SignIcon;
};

TagStyle TagStyleOf(TagType type) {
  switch (type) {
    case TagType::Success: return {{0.26f, 0.63f, 0.28f, 1}, ICON_CHECK_MARK};
    case TagType::Warning: return {{0.98f, 0.6f, 0.1f, 1}, "12 19 12 10, . 12 6 1.4"};
    case TagType::Critical: return {{0.85f, 0.2f, 0.18f, 1}, ICON_WARNING};
    default: return {{0.13f, 0.5f, 0.85f, 1}, "4 19 20 19 20 8 11 8 7 4 7 8 4 8 4 19"};
  }
}

}  // namespace

void BuildPlainTag(SceneObject& root) {
  root.Add<SpriteRenderer>().PixelsPerMetre = PICTURE_PIXELS / PICTURE_METRES;
  root.Add<PlainTag>();
}

TexturePtr CreateTagPicture(TagType type) {
  constexpr int SIGN_PIXELS = PICTURE_PIXELS * 5 / 8, SIGN_MARGIN = (PICTURE_PIXELS - SIGN_PIXELS) / 2;
  constexpr float DISC_RADIUS = PICTURE_PIXELS / 2.0f - 1;
  const TagStyle style = TagStyleOf(type);
  const Image signImage = Resized(IconTexture(style.SignIcon)->Pixels(), SIGN_PIXELS, SIGN_PIXELS);
  Image picture(PICTURE_PIXELS, PICTURE_PIXELS);
  for (int y = 0; y < PICTURE_PIXELS; ++y)
    for (int x = 0; x < PICTURE_PIXELS; ++x) {
      const int signX = x - SIGN_MARGIN, signY = y - SIGN_MARGIN;
      const bool isInsideSign = std::min(signX, signY) >= 0 && std::max(signX, signY) < SIGN_PIXELS;
      const Colour colour = Mix(style.DiscColour, WHITE, isInsideSign ? signImage.PixelAt(signX, signY).A : 0);
      const float distanceFromCentre = glm::length(Vector2(x, y) + 0.5f - PICTURE_PIXELS / 2.0f);
      picture.SetPixel(x, y, colour.WithAlpha(std::clamp(DISC_RADIUS - distanceFromCentre, 0.0f, 1.0f)));
    }
  return std::make_shared<Texture>(std::move(picture));
}

}  // namespace plom
