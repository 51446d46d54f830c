// The scene as a whole: its frame, its display and its tags, and how it is loaded. Who needs the frame alone asks for
// ISceneReferenceFrame.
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
  GeoCoordinate StartLocation;           // where the user stood
  float AzimuthDegrees = 0;              // which way he looked
  Vector3 InitialUserPosition{0};        // the camera at that moment, in the phone's own frame
  Vector3 InitialUserRotationAngles{0};  // Euler degrees
  SceneLayersOptions Layers;
};

class ISceneManager : public virtual ISceneReferenceFrame, public ISceneDisplay, public ISceneTags {
 public:
  // Ends the load in progress, then loads around the start location; tells whether terrain and all placemarks came.
  // Models follow. Run it on a host of your own.
  virtual RoutineOf<bool> LoadSceneAfterProcessesStop(SceneLoadRequest request) = 0;
  virtual void CleanScene() = 0;
  virtual bool IsClearScene() const = 0;  // until the next load has ended
  virtual void EnableScene() = 0;
  virtual void DisableScene() = 0;
  virtual bool IsSceneRootActive() const = 0;
  virtual int GetPlacemarksLoadingRadius() const = 0;  // metres
};

}  // namespace plom
