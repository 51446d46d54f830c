#include "ManholeProjectionDecorator.h"

#include "ThrowIfEmpty.h"

namespace plom {

void ManholeProjectionDecorator::Init(MeshPtr specializedMesh, const Vector3& specializedScale,
                                      TexturePtr specializedTexture) {
  const auto& renderer = *Object().Get<MeshRenderer>();
  ThrowIfEmpty(renderer.SharedMesh(), "originPointProjection");
  ThrowIfEmpty(specializedMesh, "manholeSpecializedProjection");
  _origin = {renderer.SharedMesh(), Object().LocalScale(), renderer.SharedMaterial()->MainTexture()};
  _specialized = {std::move(specializedMesh), specializedScale, std::move(specializedTexture)};
}

void ManholeProjectionDecorator::Show(const Look& look) {
  auto& renderer = *Object().Get<MeshRenderer>();
  renderer.SetSharedMesh(look.Shape);
  renderer.SharedMaterial()->SetMainTexture(look.Picture);
  Object().SetLocalScale(look.Scale);
}

void ManholeProjectionDecorator::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& other = static_cast<ManholeProjectionDecorator&>(copy);
  other._origin = _origin;
  other._specialized = _specialized;
}

}  // namespace plom
