/*
 * Computes a camera's view and projection matrices and converts points between the world and the
 * screen with them. World points pass through camera space, where z is the distance along the
 * viewing axis, and then through the projection. The way back unprojects a screen point to a ray.
 * Both ways use ProjectionMatrix(), so they agree for perspective, orthographic and given
 * projections. Enabled cameras are in a shared list, which Main() searches.
 */
#include "Camera.h"

#include <glm/gtc/matrix_transform.hpp>

#include "ActiveList.h"
#include "Frustum.h"
#include "Graphics.h"

namespace plom {
namespace {

// The ray through a screen point, relative to the camera. Computed in double precision, so that distant points do not
// jitter.
struct ViewRay {
  glm::dvec3 Origin;
  glm::dvec3 Direction;  // length 1

  ViewRay(const Camera& camera, const Vector2& screenPoint) {
    const glm::dmat4 clipToCamera = glm::inverse(glm::dmat4(camera.ProjectionMatrix()));
    // Maps pixels to the projection's range of -1 to 1: in a picture 800 pixels wide, x = 600
    // gives 600 / 800 * 2 - 1 = 0.5.
    const glm::dvec2 normalizedPoint = glm::dvec2(screenPoint) / glm::dvec2(camera.SizeInPixels()) * 2.0 - 1.0;
    const auto cameraPointAt = [&](double depth) {
      const glm::dvec4 point = clipToCamera * glm::dvec4(normalizedPoint, depth, 1);
      return glm::dvec3(point) / point.w;
    };
    const glm::dvec3 nearPoint = cameraPointAt(-1);
    Direction = glm::normalize(cameraPointAt(0) - nearPoint);
    Origin = nearPoint - Direction * (nearPoint.z / Direction.z);  // the ray's point at z = 0
  }
};

// Crops a projection to another aspect ratio, so that the picture is not stretched.
Matrix4 CropProjection(float aspect, Matrix4 projection) {
  constexpr float TOLERANCE = 1e-3f;
  const float relativeAspect = aspect * projection[0][0] / projection[1][1];  // above 1: the new aspect ratio is wider
  if (!(std::abs(relativeAspect - 1) > TOLERANCE)) return projection;
  for (int column = 0; column < 4; ++column) {
    // Enlarging an axis pushes its outer parts out of view. For a 4:3 projection on a 16:9 screen,
    // the relative aspect is 1.33, so y grows by 1.33 and the middle 75% of the height remains.
    projection[column][0] *= std::max(1.0f, 1 / relativeAspect);
    projection[column][1] *= std::max(1.0f, relativeAspect);
  }
  return projection;
}

}  // namespace

Camera* Camera::Main() {
  static Ref<Camera> mainCamera;
  // The remembered camera is checked on each call, as it may have been disabled or given another
  // tag since.
  if (mainCamera && mainCamera->IsActiveAndEnabled() && mainCamera->Object().Tag() == "MainCamera")
    return mainCamera.Get();
  for (Camera* camera : ActiveList<Camera>::All())
    if (camera->Object().Tag() == "MainCamera") {
      mainCamera = camera;
      return camera;
    }
  return nullptr;
}

Vector2 Camera::SizeInPixels() const {
  return TargetTexture ? Vector2(TargetTexture->Width(), TargetTexture->Height()) : ScreenSize();
}

Matrix4 Camera::ViewMatrix() const {
  return glm::mat4_cast(glm::inverse(Object().Rotation())) * glm::translate(Matrix4(1), -Object().Position());
}

Matrix4 Camera::ProjectionMatrix() const {
  // The first crop gives the part of the phone's image that the screen shows; the second fits this
  // part to the target texture. Without a texture, the second changes nothing.
  if (Projection) return CropProjection(Aspect(), CropProjection(ScreenSize().x / ScreenSize().y, *Projection));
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
  const Vector3 cameraPoint = glm::inverse(Object().Rotation()) * (worldPoint - Object().Position());
  const Vector4 clipPoint = ProjectionMatrix() * Vector4(cameraPoint, 1);
  // Dividing by 1 keeps the result finite in the camera's plane, where a perspective w is 0.
  // Behind the camera, w is negative and mirrors x and y; ScreenToWorld() undoes this by following
  // the ray backwards.
  const Vector2 relativeScreenPoint = Vector2(clipPoint) / (clipPoint.w != 0 ? clipPoint.w : 1) * 0.5f + 0.5f;
  return {relativeScreenPoint * SizeInPixels(), cameraPoint.z};
}

Ray Camera::ScreenRay(const Vector2& screenPoint) const {
  const ViewRay ray(*this, screenPoint);
  return {Object().Position() + Object().Rotation() * Vector3(ray.Origin),
          Object().Rotation() * Vector3(ray.Direction)};
}

Vector3 Camera::ScreenToWorld(const Vector3& screenPoint) const {
  const ViewRay ray(*this, Vector2(screenPoint));
  // The z of the screen point is measured along the viewing axis, not along the ray. With
  // direction (0.6, 0, 0.8) and z = 4, the ray is followed for 4 / 0.8 = 5 metres to (3, 0, 4).
  const glm::dvec3 cameraPoint = ray.Origin + ray.Direction * (static_cast<double>(screenPoint.z) / ray.Direction.z);
  return Object().Position() + Object().Rotation() * Vector3(cameraPoint);
}

void Camera::OnEnabled() { ActiveList<Camera>::Add(this); }
void Camera::OnDisabled() { ActiveList<Camera>::Remove(this); }

// A new setting of the class must be added here too, or the copy does not receive it. The copy
// must be a Camera.
void Camera::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& cameraCopy = static_cast<Camera&>(copy);
  cameraCopy.VerticalFieldOfView = VerticalFieldOfView;
  cameraCopy.IsOrthographic = IsOrthographic;
  cameraCopy.OrthographicHalfHeight = OrthographicHalfHeight;
  cameraCopy.NearMetres = NearMetres;
  cameraCopy.FarMetres = FarMetres;
  cameraCopy.Order = Order;
  cameraCopy.LayerMask = LayerMask;
  cameraCopy.ClearMode = ClearMode;
  cameraCopy.ClearColour = ClearColour;
  cameraCopy.TargetTexture = TargetTexture;
  cameraCopy.Projection = Projection;
}

}  // namespace plom
