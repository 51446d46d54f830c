// A sheet that shows a placemark's record: image and attributes, and a menu with "Edit" and "Delete".
#pragma once

#include "Button.h"
#include "DialogScreenController.h"
#include "PlacemarkData.h"
#include "ScrollView.h"
#include "Swipes.h"
#include "SymbolController.h"
#include "UIAnimator.h"

namespace plom {

class InfoCard : public Component {
 public:
  Event<> EditRequested, DeletionConfirmed;
  Event<> OnPreviewClosed;  // raised when the sheet has slid out

  Ref<UIAnimator> SheetAnimator;
  Ref<SwipeEventHandler> SwipeHandler;
  Ref<AbstractSymbolController> Symbol;
  Ref<TextGraphic> PlacemarkId, PlacemarkLayer;
  Ref<ImageGraphic> PlacemarkColor, PlacemarkImage;
  Ref<ScrollView> Rows;
  Ref<Button> MenuButton, EditButton, DeleteButton, CloseButton;
  Ref<SceneObject> MenuPanel;
  Ref<DialogScreenController> DeleteDialog;

  // The photo may be null. isSceneRequest: true if the card was opened from the scene. Only then, and only with
  // HasPermissions(), the card has a menu.
  void Init(const PlacemarkFullDataViewModel& model, const TexturePtr& placemarkPhoto, bool isSceneRequest);
  void ShowRows(std::vector<KeyValue> descriptionData);  // replaces the previous rows
  void EnableInfocard();                                 // shows the card; the first time, the card slides in
  void DisableInfocard() { Object().SetActive(false); }
  void ClosePreview();

  // Returns true if the user may edit and delete the placemark. Always false for other geometries than points and
  // lines.
  static bool HasPermissions(const PlacemarkFullDataViewModel& model);
  // Formats an attribute's value: returns the date if the value is a timestamp in milliseconds, otherwise the value
  // itself. Returns both if the value may be a timestamp or another number.
  static std::string FormatValue(const std::string& value);

  void OnCreated() override;

 private:
  void ShowMenu(bool isShown);
  void UpdateSheetWidth();
  void FitSheetToOrientation();
  void ExpandToFullScreen();
  void ShowDeletionDialogue();
  static Routine SlideOut(Ref<InfoCard> card);
  OccupiedArea TargetSheetArea() const;  // how much of the screen the sheet covers

  bool _hasImage = false;
  bool _isFullScreen = false;
  bool _isSlideInPending = true;
};

InfoCard& AddInfoCard(SceneObject& screen, const Ref<DialogScreenController>& dialog);

}  // namespace plom
