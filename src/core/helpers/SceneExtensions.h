// Small operations on scene objects.
#pragma once

#include "SceneObject.h"

namespace plom {

SceneObject& MainCamera();  // std::logic_error while there is none

// Moves the object below the scene's root "DynamicObjects", where it keeps its world placement.
SceneObject& AddToRoot(SceneObject& object);

void DestroyChildren(SceneObject& parent, bool destroyImmediate = false);  // last to first
int GetChildrenCount(const SceneObject& object, bool active = false);      // active: only those active in the scene

void SetYPosition(SceneObject& object, float y, bool isLocal);
// The position turned by the object's local Euler angles, the one about z negated.
Vector3 UpdatePositionToRotatedAxis(const SceneObject& object, const Vector3& targetPosition);
// The first one of that name, depth first and the object itself first, or none.
SceneObject* FindDeepChild(SceneObject& object, std::string_view name);
// The world box around everything that is drawn of the object; a box of no size at the origin when nothing is.
Bounds GetObjectBounds(const SceneObject& object);

// Turned away from the main camera, so that its front is seen; normalizeDirection keeps it upright.
SceneObject& LookAtCamera(SceneObject& target, bool normalizeDirection = false);
// In front of the main camera, at least 1 m away.
void SpawnFacedToCamera(SceneObject& target, float distance, float horizontalOffset = 0,
                        bool normalizeDirection = false);
float ValidateDistance(float distance);

}  // namespace plom
