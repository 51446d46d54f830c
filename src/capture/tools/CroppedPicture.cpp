#include "CroppedPicture.h"

namespace plom {

void CroppedPicture::OnEveryFrame() {
  auto& picture = *Object().Get<ImageGraphic>();
  const TexturePtr& texture = picture.Picture().Image;
  const Vector2 size = RectOf(Object()).Size();
  if (!texture || size.x <= 0 || size.y <= 0 || (texture->Number() == _texture && size == _size)) return;
  _texture = texture->Number();
  _size = size;
  const Vector2 stretched = size / Vector2(texture->Width(), texture->Height());
  const Vector2 margin = (1.0f - stretched / std::max(stretched.x, stretched.y)) / 2.0f;  // shares of the picture
  picture.SetPreserveAspect(false);
  picture.SetUvRectangle({margin, 1.0f - margin});
}

}  // namespace plom
