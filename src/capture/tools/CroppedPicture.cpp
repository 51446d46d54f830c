#include "CroppedPicture.h"

namespace plom {

void CroppedPicture::OnEveryFrame() {
  auto& picture = *Object().Get<ImageGraphic>();
  const TexturePtr& texture = picture.CurrentSprite().Image;
  const Vector2 areaSize = RectOf(Object()).Size();
  if (!texture || areaSize.x <= 0 || areaSize.y <= 0 ||
      (texture->UniqueId() == _croppedTextureId && areaSize == _areaSizeWhenCropped))
    return;
  _croppedTextureId = texture->UniqueId();
  _areaSizeWhenCropped = areaSize;
  const Vector2 scale = areaSize / Vector2(texture->Width(), texture->Height());
  // The part that is cropped on each side, as a fraction of the picture.
  const Vector2 croppedFraction = (1.0f - scale / std::max(scale.x, scale.y)) / 2.0f;
  picture.SetPreserveAspect(false);
  picture.SetUvRectangle({croppedFraction, 1.0f - croppedFraction});
}

}  // namespace plom
