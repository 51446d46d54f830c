// Opens the card of a tag, and the screens on which the user creates, edits and moves tags.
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
  bool IsTagPreviewOpen() const { return bool(_tagPreviewInstance); }
  bool IsTagBeingEdited() const { return _tagCreationMenu && !_isTagCreationMenuClosing; }
  void InitializeTagUpdate();     // opens the screen that edits the selected tag
  void InitializeTagPlacement();  // opens the screen that moves the selected tag

 private:
  void TagSelected(const TagPtr& tag);
  template <class Controller>
  Controller& OpenTagScreen(void (*build)(SceneObject&), const char* name);

  TagPtr _selectedTag;
  Ref<SceneObject> _tagCreationMenu, _tagPreviewInstance;
  bool _isTagCreationMenuClosing = false;
};

}  // namespace plom
