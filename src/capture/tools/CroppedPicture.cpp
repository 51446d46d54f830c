#include "CroppedPicture.h"

namespace plom {

void CroppedPicture::OnEveryFrame() {
  auto& picture = *Object().Get<ImageGraphic>();
  const TexturePtr& texture = picture.CurrentSprite().Image;
  const Vector2 size = RectOf(Object()).Size();
  if (!texture || size.x <= 0 || size.y <= 0 || (texture->UniqueId() == _croppedTextureId && size == _sizeWhenCropped))
    return;
  _croppedTextureId = texture->UniqueId();
  _sizeWhenCropped = size;
  const Vector2 scale = size / Vector2(texture->Width(), texture->Height());
  // The part that is cropped on each side, as a fraction of the picture.
  const Vector2 margin = (1.0f - scale / std::max(scale.x, scale.y)) / 2.0f;
  picture.SetPreserveAspect(false);
  picture.SetUvRectangle({margin, 1.0f - margin});
}

}  // namespace plom
