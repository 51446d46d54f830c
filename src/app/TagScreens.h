// Tags in the scene, and notes.
#pragma once

#include "MainScenePart.h"

namespace plom {

class TagScreens : public MainScenePart {
 public:
  void OnCreated() override;

  void ShowTagPreview() { Missing("tags"), TriggerEvent(MainSceneEvent::CloseTagPreviewRequested); }
  void HideTagPreview() {}
  void ShowTagCreationMenu() { Missing("tags"), TriggerEvent(MainSceneEvent::CloseTagCreationRequested); }
  void HideTagCreationMenu() {}
  void InitializeTagUpdate() { ShowTagCreationMenu(); }
  void InitializeTagPlacement() { ShowTagCreationMenu(); }
  void CreateReportingScreen() { Missing("notes"), TriggerEvent(MainSceneEvent::ExitReport); }
  void DestroyReportingScreen() {}
};

}  // namespace plom
