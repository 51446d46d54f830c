/*
 * Finds, attaches, counts, measures, moves and turns scene objects. Children that are already
 * being destroyed are left out of counts and name searches. Functions that need the main camera or
 * the root object throw an exception if it does not exist, so call them only once the scene has
 * both.
 */
#include "SceneExtensions.h"

#include "Camera.h"
#include "Constants.h"
#include "Renderer.h"
#include "Scene.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

constexpr float MIN_CAMERA_DISTANCE = 1.0f;  // metres

}  // namespace

SceneObject& MainCamera() {
  const Camera* camera = Camera::Main();
  if (!camera) throw std::logic_error("The scene has no main camera.");
  return camera->Object();
}

SceneObject& AddToRoot(SceneObject& object) {
  SceneObject* root = FindObject(Constants::ROOT);
  if (!root) throw std::runtime_error("Can't find root of the scene. DynamicObjects game object is expected.");
  object.SetParent(root);
  return object;
}

void DestroyChildren(SceneObject& parent, bool destroyImmediate) {
  const auto children = parent.Children();
  for (auto child = children.rbegin(); child != children.rend(); ++child)
    destroyImmediate ? DestroyNow(Ref<SceneObject>(*child)) : Destroy(Ref<SceneObject>(*child));
}

int GetChildrenCount(const SceneObject& object, bool active) {
  return static_cast<int>(std::count_if(
      object.Children().begin(), object.Children().end(),
      [&](const SceneObject* child) { return !child->IsBeingDestroyed() && (!active || child->IsActive()); }));
}

void SetYPosition(SceneObject& object, float y, bool isLocal) {
  const Vector3 position = isLocal ? object.LocalPosition() : object.Position();
  // Only y is replaced. x and z are read from the same space, local or world, to which the result
  // is written.
  const Vector3 newPosition(position.x, y, position.z);
  isLocal ? object.SetLocalPosition(newPosition) : object.SetPosition(newPosition);
}

Vector3 UpdatePositionToRotatedAxis(const SceneObject& object, const Vector3& targetPosition) {
  const Vector3 angles = object.LocalEuler();
  return FromEuler({angles.x, angles.y, -angles.z}) * targetPosition;
}

SceneObject* FindDeepChild(SceneObject& object, std::string_view name) {
  // The object itself is tested first, so the result may be the object that was passed in.
  if (object.Name() == name) return &object;
  for (SceneObject* child : object.Children())
    if (SceneObject* found = child->IsBeingDestroyed() ? nullptr : FindDeepChild(*child, name)) return found;
  return nullptr;
}

Bounds GetObjectBounds(const SceneObject& object) {
  std::optional<Bounds> bounds;
  // The first renderer's box is taken as it is. Starting from an empty box at the origin would
  // stretch the result to include the origin.
  for (const Renderer* renderer : object.GetAllInChildren<Renderer>())
    bounds ? bounds->Include(renderer->CachedBounds()) : void(bounds = renderer->CachedBounds());
  return bounds.value_or(Bounds());
}

SceneObject& LookAtCamera(SceneObject& target, bool normalizeDirection) {
  const Vector3 directionFromCamera = target.Position() - MainCamera().Position();
  const Vector3 forward = normalizeDirection ? SkipY(directionFromCamera) : directionFromCamera;
  // A zero vector gives no direction to look in. This happens if the target is at the camera's
  // position or, with normalizeDirection, exactly above or below it. The target then keeps its
  // rotation.
  if (glm::dot(forward, forward) > 0) target.SetRotation(LookRotation(forward));
  return target;
}

void SpawnFacedToCamera(SceneObject& target, float distance, float horizontalOffset, bool normalizeDirection) {
  const Vector3 forward = MainCamera().Forward();
  // SkipY() does not restore the length of the vector: with the camera tilted down by 60 degrees
  // and a distance of 2, the object is placed only 1 m away horizontally.
  target.SetPosition(MainCamera().Position() +
                     (normalizeDirection ? SkipY(forward) : forward) * ValidateDistance(distance));
  target.Translate(UP * horizontalOffset);
  // Must come last, because the rotation is computed from the target's new position.
  LookAtCamera(target, normalizeDirection);
}

float ValidateDistance(float distance) { return std::max(distance, MIN_CAMERA_DISTANCE); }

}  // namespace plom
