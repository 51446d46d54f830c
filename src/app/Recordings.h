// Reality capture and its uploads.
#pragma once

#include "MainScenePart.h"

namespace plom {

class Recordings : public MainScenePart {
 public:
  // Sends the closing event at once, because no screen opens here whose closing could send it
  // later.
  void CreateRealityCaptureMenu() { Missing("reality capture"), TriggerEvent(MainSceneEvent::CloseRealityCaptureMenu); }
  void CloseRealityCaptureMenu() {}
  void SetRealityCaptureConfig() {}
  void UpdateVideosHistory() { Missing("the upload history of recordings"); }
};

}  // namespace plom
