// Loads the scene, and gives access to all its parts: position, display settings and tags. Use ISceneReferenceFrame
// instead if you only need positions and heights.
#pragma once

#include <string>

#include "ISceneDisplay.h"
#include "ISceneLayersManager.h"
#include "ISceneReferenceFrame.h"
#include "ISceneTags.h"

namespace plom {

struct SceneLoadRequest {
  std::string CompanySlug;
  std::string TeamSlug;
  GeoCoordinate StartLocation;           // the user's location
  float AzimuthDegrees = 0;              // the direction in which the user looked
  Vector3 InitialUserPosition{0};        // world position of the main camera at the start location
  Vector3 InitialUserRotationAngles{0};  // of the same camera, Euler angles in degrees
  SceneLayersOptions Layers;
};

class ISceneManager : public virtual ISceneReferenceFrame, public ISceneDisplay, public ISceneTags {
 public:
  // Stops the previous load, then loads the scene round the start location. Yields true if the terrain and all
  // placemarks were loaded. Building models are loaded after that. Start this routine on another component, because it
  // stops all routines of the scene manager.
  virtual RoutineOf<bool> LoadSceneAfterProcessesStop(SceneLoadRequest request) = 0;
  virtual void CleanScene() = 0;          // removes all placemarks, tags and building models
  virtual bool IsClearScene() const = 0;  // true until a load has ended, and again after CleanScene()
  // Show and hide the scene. EnableScene() also applies layer choices that were made while the scene was hidden.
  virtual void EnableScene() = 0;
  virtual void DisableScene() = 0;
  virtual bool IsSceneRootActive() const = 0;
  virtual int GetPlacemarksLoadingRadius() const = 0;  // metres
};

}  // namespace plom
