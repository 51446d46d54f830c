// Helper functions for scene objects.
#pragma once

#include "SceneObject.h"

namespace plom {

SceneObject& MainCamera();  // throws std::logic_error if there is none

// Makes the object a child of the scene's root "DynamicObjects". It keeps its world placement.
SceneObject& AddToRoot(SceneObject& object);

void DestroyChildren(SceneObject& parent, bool destroyImmediate = false);  // destroys the last child first
int GetChildrenCount(const SceneObject& object, bool active = false);      // active: counts only active ones

void SetYPosition(SceneObject& object, float y, bool isLocal);
// Rotates a position by the object's local Euler angles, but with the opposite z angle.
Vector3 UpdatePositionToRotatedAxis(const SceneObject& object, const Vector3& targetPosition);
// Returns the first object with this name, or null. Searches the object itself, then everything below it, depth first.
SceneObject* FindDeepChild(SceneObject& object, std::string_view name);
// Returns the box round all active renderers of the object and its children, in world coordinates. Without renderers,
// it is an empty box at the origin.
Bounds GetObjectBounds(const SceneObject& object);

// Rotates the object so that the user sees its front: its forward axis points away from the main camera. With
// normalizeDirection, it stays vertical.
SceneObject& LookAtCamera(SceneObject& target, bool normalizeDirection = false);
// Places the object in front of the main camera, at least 1 m away, and raises it by horizontalOffset. Then calls
// LookAtCamera().
void SpawnFacedToCamera(SceneObject& target, float distance, float horizontalOffset = 0,
                        bool normalizeDirection = false);
float ValidateDistance(float distance);

}  // namespace plom
