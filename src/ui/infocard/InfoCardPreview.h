// What is on record about one placemark: a sheet with its picture, attributes, and a menu to change or delete it.
#pragma once

#include "Button.h"
#include "DialogScreenController.h"
#include "PlacemarkData.h"
#include "ScrollView.h"
#include "Swipes.h"
#include "SymbolController.h"
#include "UIAnimator.h"

namespace plom {

class InfoCardPreview : public Component {
 public:
  Event<> EditRequested, DeletionConfirmed;
  Event<> OnPreviewClosed;  // once it has slid away

  Ref<UIAnimator> Animator;
  Ref<SwipeEventHandler> Swipes;
  Ref<AbstractSymbolController> Symbol;
  Ref<TextGraphic> PlacemarkId, PlacemarkLayer;
  Ref<ImageGraphic> PlacemarkColor, PlacemarkImage;
  Ref<ScrollView> Rows;
  Ref<Button> MenuButton, EditButton, DeleteButton, CloseButton;
  Ref<SceneObject> MenuButtons;
  Ref<DialogScreenController> DeleteDialog;

  // The picture may be none. Only a card that was opened in the scene offers changes, and only to those who may.
  void Init(const PlacemarkFullDataViewModel& model, const TexturePtr& placemarkPhoto, bool isSceneRequest);
  void ShowRows(std::vector<KeyValue> descriptionData);  // in place of those that were shown
  void EnableInfocard();                                 // slides in the first time
  void DisableInfocard() { Object().SetActive(false); }
  void ClosePreview();

  static bool HasPermissions(const PlacemarkFullDataViewModel& model);
  // A date where the text is a moment in milliseconds, else the text itself.
  static std::string ShownValue(const std::string& value);

  void OnCreated() override;

 private:
  void ShowMenu(bool isShown);
  void SetWidth();
  void Arrange();
  void Expand();
  void ShowDeletionDialogue();
  static Routine SlideAway(Ref<InfoCardPreview> preview);
  OccupiedArea Stop() const;

  bool _hasImage = false;
  bool _isFullScreen = false;
  bool _allowInitAnimation = true;
};

InfoCardPreview& AddInfoCardPreview(SceneObject& screen, const Ref<DialogScreenController>& dialog);

}  // namespace plom
