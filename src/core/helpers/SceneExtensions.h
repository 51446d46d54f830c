// Helper functions for scene objects.
#pragma once

#include "SceneObject.h"

namespace plom {

SceneObject& MainCamera();  // throws std::logic_error if the scene has no main camera

// Makes the object a child of the scene's root "DynamicObjects", without moving the object in the world.
SceneObject& AddToRoot(SceneObject& object);

void DestroyChildren(SceneObject& parent, bool destroyImmediate = false);  // destroys the last child first
int GetChildrenCount(const SceneObject& object, bool active = false);      // active: counts only active children

void SetYPosition(SceneObject& object, float y, bool isLocal);
// Rotates a position by the object's local Euler angles, but with the opposite z angle.
Vector3 UpdatePositionToRotatedAxis(const SceneObject& object, const Vector3& targetPosition);
// Returns the first object with this name, or null. Searches the object and all its descendants, depth first.
SceneObject* FindDeepChild(SceneObject& object, std::string_view name);
// Returns the bounding box of all active renderers of the object and its descendants, in world coordinates. Without
// renderers, returns an empty box at the origin.
Bounds GetObjectBounds(const SceneObject& object);

// Turns the object's front to the user: its forward axis then points away from the main camera. With
// normalizeDirection, the object stays upright.
SceneObject& LookAtCamera(SceneObject& target, bool normalizeDirection = false);
// Places the object in front of the main camera at ValidateDistance(distance), raises it by horizontalOffset, and calls
// LookAtCamera(). With normalizeDirection, a tilted camera shortens the distance, but does not change the height.
void SpawnFacedToCamera(SceneObject& target, float distance, float horizontalOffset = 0,
                        bool normalizeDirection = false);
float ValidateDistance(float distance);  // returns at least 1 m

}  // namespace plom
