#include "Camera.h"

#include <glm/gtc/matrix_transform.hpp>

#include "ActiveList.h"
#include "Graphics.h"
#include "GraphicsDevice.h"

namespace plom {

Camera* Camera::Main() {
  static Ref<Camera> main;
  if (main && main->IsActiveAndEnabled() && main->Object().Tag() == "MainCamera") return main.Get();
  for (Camera* camera : ActiveList<Camera>::All())
    if (camera->Object().Tag() == "MainCamera") {
      main = camera;
      return camera;
    }
  return nullptr;
}

Vector2 Camera::PixelSize() const {
  return TargetTexture ? Vector2(TargetTexture->Width(), TargetTexture->Height()) : ScreenSize();
}

Matrix4 Camera::ViewMatrix() const {
  const Matrix4 place = glm::translate(Matrix4(1), Object().Position()) * glm::mat4_cast(Object().Rotation());
  return glm::inverse(place);
}

Matrix4 Camera::ProjectionMatrix() const {
  if (Projection) return *Projection;
  if (IsOrthographic) {
    const float halfWidth = OrthographicHalfHeight * Aspect();
    return glm::orthoLH_NO(-halfWidth, halfWidth, -OrthographicHalfHeight, OrthographicHalfHeight, NearMetres, FarMetres);
  }
  return glm::perspectiveLH_NO(glm::radians(VerticalFieldOfView), Aspect(), NearMetres, FarMetres);
}

Vector3 Camera::WorldToScreen(const Vector3& worldPoint) const {
  const Vector4 seen = ViewMatrix() * Vector4(worldPoint, 1);
  const Vector4 clip = ProjectionMatrix() * seen;
  const Vector2 share = Vector2(clip) / (clip.w != 0 ? clip.w : 1) * 0.5f + 0.5f;
  return {share * PixelSize(), seen.z};
}

Ray Camera::ScreenRay(const Vector2& screenPoint) const {
  const Vector2 share = screenPoint / PixelSize() * 2.0f - 1.0f;
  const Matrix4 toWorld = glm::inverse(ProjectionMatrix() * ViewMatrix());
  const auto at = [&](float depth) {
    const Vector4 point = toWorld * Vector4(share, depth, 1);
    return Vector3(point) / point.w;
  };
  const Vector3 nearPoint = at(-1);
  const Vector3 direction = glm::normalize(at(0) - nearPoint);
  return {IsOrthographic ? nearPoint : Object().Position(), direction};
}

Vector3 Camera::ScreenToWorld(const Vector3& screenPoint) const {
  const Ray ray = ScreenRay(Vector2(screenPoint));
  const float along = glm::dot(ray.Direction, Object().Forward());
  return ray.At(along > 0 ? screenPoint.z / along : screenPoint.z);
}

void Camera::DrawNow() {
  if (GraphicsDevice* device = GraphicsDevice::Current()) device->DrawCamera(*this, {});
}

void Camera::OnEnabled() { ActiveList<Camera>::Enter(this); }
void Camera::OnDisabled() { ActiveList<Camera>::Leave(this); }

void Camera::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& camera = static_cast<Camera&>(copy);
  camera.VerticalFieldOfView = VerticalFieldOfView;
  camera.IsOrthographic = IsOrthographic;
  camera.OrthographicHalfHeight = OrthographicHalfHeight;
  camera.NearMetres = NearMetres;
  camera.FarMetres = FarMetres;
  camera.Order = Order;
  camera.LayerMask = LayerMask;
  camera.ClearMode = ClearMode;
  camera.ClearColour = ClearColour;
  camera.TargetTexture = TargetTexture;
  camera.Projection = Projection;
}

}  // namespace plom
