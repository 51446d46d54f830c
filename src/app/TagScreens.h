// Tags in the scene.
#pragma once

#include "ISceneTags.h"
#include "MainScenePart.h"

namespace plom {

class TagScreens : public MainScenePart {
 public:
  void OnCreated() override;
  void OnFirstFrame() override;

  void ShowTagPreview();
  void HideTagPreview() { Destroy(_tagPreviewInstance); }
  void ShowTagCreationMenu();
  void HideTagCreationMenu();
  bool IsTagBeingRead() const { return bool(_tagPreviewInstance); }
  bool IsTagBeingEdited() const { return _tagCreationMenu && !_isTagDone; }
  void InitializeTagUpdate();
  void InitializeTagPlacement();

 private:
  void TagSelected(const TagPtr& tag);
  template <class Controller>
  Controller& OpenTagScreen(void (*build)(SceneObject&), const char* name);

  TagPtr _selectedTag;
  Ref<SceneObject> _tagCreationMenu, _tagPreviewInstance;
  bool _isTagDone = false;  // and its screen about to close
};

}  // namespace plom
