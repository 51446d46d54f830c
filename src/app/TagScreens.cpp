#include "TagScreens.h"

#include "DepthIndicators.h"
#include "IPlacemarkSelector.h"
#include "MobileMainSceneManager.h"
#include "SceneManager.h"
#include "TagCreationController.h"
#include "TagEditingController.h"
#include "TagMarker.h"
#include "TagMenuController.h"

namespace plom {

void TagScreens::OnCreated() {
  TagIndicatorController::DepthIndicatorTemplate = [](SceneObject& root) {
    root.Add<MobileDepthIndicatorController>();
  };
  SingletonOf<SceneManager>().Tags().MarkerTemplate = &BuildTagMarker;
}

void TagScreens::OnFirstFrame() {
  SingletonOf<SceneManager>().OnTagSelected.AddListener(this, &TagScreens::TagSelected);
  SingletonOf<IPlacemarkSelector>().OnPlacemarkSelected.AddListener(this, [this](const PlacemarkPtr&) {
    if (_tagPreviewInstance) TriggerEvent(MainSceneEvent::CloseTagPreviewRequested);  // an info card replaces it
  });
}

void TagScreens::TagSelected(const TagPtr& tag) {
  if (!Main().CanSelectObjects() || !Main().HasTransitionFor(MainSceneEvent::TagPreviewRequested)) return;
  SingletonOf<IPlacemarkSelector>().DeselectPlacemark();  // also closes its info card
  _selectedTag = tag;
  TriggerEvent(MainSceneEvent::TagPreviewRequested);
}

void TagScreens::ShowTagPreview() {
  HideTagPreview();
  auto& tagPreview = OpenScreen<TagMenuController>(BuildTagMenu, "TagMenu");
  _tagPreviewInstance = &tagPreview.Object();
  TriggerEventWhen(tagPreview.TagUpdateRequested, MainSceneEvent::TagUpdateRequested);
  TriggerEventWhen(tagPreview.TagMoveRequested, MainSceneEvent::TagPlacementRequested);
  TriggerEventWhen(tagPreview.PanelHidden, MainSceneEvent::CloseTagPreviewRequested);
  tagPreview.Initialize(_selectedTag);
}

// Opens a screen on which the user creates, edits or moves a tag. Replaces such a screen if it is still open.
template <class Controller>
Controller& TagScreens::OpenTagScreen(void (*build)(SceneObject&), const char* name) {
  Destroy(_tagCreationMenu);
  auto& tagScreen = OpenScreen<Controller>(build, name);
  _tagCreationMenu = &tagScreen.Object();
  _isTagCreationMenuClosing = false;
  tagScreen.OnCloseRequested.AddListener(this, [this] {
    _isTagCreationMenuClosing = true;
    TriggerEvent(MainSceneEvent::CloseTagCreationRequested);
  });
  return tagScreen;
}

void TagScreens::ShowTagCreationMenu() {
  _log->LogInfo("FSM ACTION Show tag creation menu.");
  OpenTagScreen<TagCreationController>(BuildTagCreation, "TagCreation").Initialize(&SingletonOf<ICursorState>());
}

void TagScreens::InitializeTagUpdate() {
  OpenTagScreen<TagEditingController>(BuildTagEditing, "TagEditing")
      .InitializeEditing(_selectedTag, &SingletonOf<ICursorState>());
}

void TagScreens::InitializeTagPlacement() {
  OpenTagScreen<TagEditingController>(BuildTagEditing, "TagEditing")
      .InitializePlacement(_selectedTag, &SingletonOf<ICursorState>());
}

void TagScreens::HideTagCreationMenu() {
  _log->LogInfo("FSM ACTION Hide tag creation menu.");
  Destroy(_tagCreationMenu);
}

}  // namespace plom
