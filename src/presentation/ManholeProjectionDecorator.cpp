/*
 * Gives one object two looks, each a mesh, a scale and a texture, and swaps them on its renderer.
 * Init takes the first look from the object as it is, so it must run before either switch.
 */
#include "ManholeProjectionDecorator.h"

#include "ThrowIfEmpty.h"

namespace plom {

void ManholeProjectionDecorator::Init(MeshPtr specializedMesh, const Vector3& specializedScale,
                                      TexturePtr specializedTexture) {
  const auto& renderer = *Object().Get<MeshRenderer>();
  ThrowIfEmpty(renderer.SharedMesh(), "originPointProjection");
  ThrowIfEmpty(specializedMesh, "manholeSpecializedProjection");
  _pointMark = {renderer.SharedMesh(), Object().LocalScale(), renderer.SharedMaterial()->MainTexture()};
  _coverOutline = {std::move(specializedMesh), specializedScale, std::move(specializedTexture)};
}

void ManholeProjectionDecorator::Show(const MarkAppearance& mark) {
  auto& renderer = *Object().Get<MeshRenderer>();
  renderer.SetSharedMesh(mark.Shape);
  renderer.SharedMaterial()->SetMainTexture(mark.Texture);
  Object().SetLocalScale(mark.Scale);
}

void ManholeProjectionDecorator::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& decoratorCopy = static_cast<ManholeProjectionDecorator&>(copy);
  // The object may be showing the outline when it is copied, and then the mark of the point could
  // not be read from the copy.
  decoratorCopy._pointMark = _pointMark;
  decoratorCopy._coverOutline = _coverOutline;
}

}  // namespace plom
