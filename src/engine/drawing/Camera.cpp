#include "Camera.h"

#include <glm/gtc/matrix_transform.hpp>

#include "ActiveList.h"
#include "Frustum.h"
#include "Graphics.h"

namespace plom {
namespace {

// A line of sight in the camera's own frame, in double precision: far points would shake otherwise.
struct Sight {
  glm::dvec3 Start;
  glm::dvec3 Direction;  // length 1

  Sight(const Camera& camera, const Vector2& screenPoint) {
    const glm::dmat4 toView = glm::inverse(glm::dmat4(camera.ProjectionMatrix()));
    const glm::dvec2 share = glm::dvec2(screenPoint) / glm::dvec2(camera.PixelSize()) * 2.0 - 1.0;
    const auto at = [&](double depth) {
      const glm::dvec4 point = toView * glm::dvec4(share, depth, 1);
      return glm::dvec3(point) / point.w;
    };
    const glm::dvec3 nearPoint = at(-1);
    Direction = glm::normalize(at(0) - nearPoint);
    Start = nearPoint - Direction * (nearPoint.z / Direction.z);  // where it passes the eye
  }
};

// What was made for another shape is cut to this one, not stretched.
Matrix4 CutTo(float aspect, Matrix4 projection) {
  constexpr float SAME = 1e-3f;
  const float shape = aspect * projection[0][0] / projection[1][1];  // above 1: wider than the projection
  if (!(std::abs(shape - 1) > SAME)) return projection;
  for (int column = 0; column < 4; ++column) {
    projection[column][0] *= std::max(1.0f, 1 / shape);
    projection[column][1] *= std::max(1.0f, shape);
  }
  return projection;
}

}  // namespace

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
  return glm::mat4_cast(glm::inverse(Object().Rotation())) * glm::translate(Matrix4(1), -Object().Position());
}

Matrix4 Camera::ProjectionMatrix() const {
  if (Projection) return CutTo(Aspect(), CutTo(ScreenSize().x / ScreenSize().y, *Projection));
  if (IsOrthographic) {
    const float halfWidth = OrthographicHalfHeight * Aspect();
    return glm::orthoLH_NO(-halfWidth, halfWidth, -OrthographicHalfHeight, OrthographicHalfHeight, NearMetres,
                           FarMetres);
  }
  return glm::perspectiveLH_NO(glm::radians(VerticalFieldOfView), Aspect(), NearMetres, FarMetres);
}

bool Camera::Sees(const Bounds& worldBounds) const {
  return Frustum(ProjectionMatrix() * ViewMatrix()).Touches(worldBounds);
}

Vector3 Camera::WorldToScreen(const Vector3& worldPoint) const {
  const Vector3 seen = glm::inverse(Object().Rotation()) * (worldPoint - Object().Position());
  const Vector4 clip = ProjectionMatrix() * Vector4(seen, 1);
  const Vector2 share = Vector2(clip) / (clip.w != 0 ? clip.w : 1) * 0.5f + 0.5f;
  return {share * PixelSize(), seen.z};
}

Ray Camera::ScreenRay(const Vector2& screenPoint) const {
  const Sight sight(*this, screenPoint);
  return {Object().Position() + Object().Rotation() * Vector3(sight.Start),
          Object().Rotation() * Vector3(sight.Direction)};
}

Vector3 Camera::ScreenToWorld(const Vector3& screenPoint) const {
  const Sight sight(*this, Vector2(screenPoint));
  const glm::dvec3 place = sight.Start + sight.Direction * (static_cast<double>(screenPoint.z) / sight.Direction.z);
  return Object().Position() + Object().Rotation() * Vector3(place);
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
