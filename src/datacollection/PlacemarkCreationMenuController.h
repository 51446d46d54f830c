// The screen on which the user places a new object, or moves an existing one, and fills in its form.
#pragma once

#include "BaseApplicationOptionsManager.h"
#include "ButtonStates.h"
#include "CameraViewHelpers.h"
#include "DialogScreenController.h"
#include "DropDownMenu.h"
#include "IGnssManager.h"
#include "InfoCardAttributesControlle.h"
#include "PlacemarkCreationControllers.h"
#include "PlacementControlHintsManager.h"
#include "SwipeUpScreen.h"

namespace plom {

class PlacemarkCreationMenuController : public Component {
 public:
  Event<const PlacemarkCreationDto&> PlacemarkCreationRequested;  // "Done" was pressed, and the input is complete

  Ref<plom::PointerPlacementController> PointerPlacementController;
  Ref<InfoCardAttributesControlle> Attributes;
  Ref<plom::AboveKeyboardField> AboveKeyboardField;
  Ref<SwipeUpScreen> FormSheet;
  Ref<SceneObject> OutsideFormBlocker;  // blocks touches beside the open form in portrait
  Ref<PreviewHeader> Header, FormButton;
  Ref<Button> DoneButton, GnssButton;
  Ref<RectTransform> ButtonPanel;
  Ref<HighlightButtonController> AimButton;
  Ref<DropDownMenu> Menu;
  Ref<UndoRedoMenu> UndoRedo;
  Ref<PlacementControlHintsManager> Hints;
  std::vector<Ref<Button>> VertexButtons;  // add, move, delete a vertex
  Ref<DialogScreenController> Dialog;      // covers the canvas; other screens on the canvas use it, too

  // Starts a placement. Call Enable() first. If the start fails, for example because of an attribute with an unknown
  // type, throws an exception and disposes of the placement.
  void Initialize(PlacemarkInitializationViewModel initializationModel, const TexturePtr& gisSymbolImage,
                  const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager,
                  const Ref<IArPlaneDetector>& arPlaneDetector);
  // Replaces the form's fields after the attributes were changed in the office. The user's input stays. New attributes
  // get their values from the record.
  void ReplaceFormFields(const JsonMap<AttributeInfoViewModel>& attributesInfos,
                         const PlacemarkFullDataViewModel& record);
  // Shows the screen. After Disable(), the user continues the same placement. The scene shows its relief until
  // Dispose(), even while the screen is disabled.
  void Enable();
  void Disable();
  void Dispose();

  const PlacemarkInitializationViewModel& Model() const { return _objectModel; }
  // The current input. std::nullopt if a line has fewer than two vertices, or if nothing is being placed.
  std::optional<PlacemarkCreationDto> Content() const;

  void OnCreated() override;
  void OnEveryFrame() override;
  void OnDestroyed() override { EndPlacement(); }

 private:
  void EndPlacement();
  void StartPlacement(const TexturePtr& gisSymbolImage, const Ref<IArPlaneDetector>& arPlaneDetector);
  void CreateGeometryController();
  void AddArrowToPointer();
  bool IsPoint() const { return dynamic_cast<const PointCreationController*>(_geometryController.get()) != nullptr; }
  bool IsAiming() const { return PointerPlacementController->GetControlType() == PlacementControlType::Camera; }
  void ActivateGnssElevationIfNeed() const;
  void ShowTemplateData(const TexturePtr& gisSymbolImage);
  void ValidateFieldsContentHandler(bool isContentCorrect);
  void UpdateFormWarning() const;
  std::string SheetScenarioName() const;  // depends on the orientation, and on whether the pointer can be moved
  void SetScenarioRelatedToPlacementState();
  void ArrangeForOrientation() const;
  void CloseFormSheet();
  std::string CreateDistanceHint(const GeoCoordinate& pointLocation) const;
  void ChangePlacementControl(PlacementControlType type);
  void StopAiming();
  void TemplatePlacementRequested();
  bool MustWaitForFix(double tappedAt) const;
  void MoveToGnssPosition();
  void GPSLocationRequested();
  void DoneButtonClicked();
  void RequestPlacemarkCreation();
  void ShowPlacemarkInfoRequest();

  PlacemarkInitializationViewModel _objectModel;
  std::shared_ptr<BaseApplicationOptionsManager> _options;
  std::optional<PoleHeightDetector> _poleHeightDetector;
  std::unique_ptr<IPlacemarkCreationController> _geometryController;
  Ref<TemplatePointer> _placementPointer;
  Ref<SceneObject> _arrowToPointer;
  bool _hasUnreviewedValues = false;  // the form has values of the last object that the user has not seen yet
  std::shared_ptr<void> _reliefVisibilityToken;  // the scene shows its relief until this is destroyed
};

// Adds the hidden screen. Its dialog, calendar and lists cover the whole canvas.
PlacemarkCreationMenuController& AddPlacementScreen(SceneObject& canvasRoot, SceneObject& screen);

}  // namespace plom
