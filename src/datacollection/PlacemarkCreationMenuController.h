// Where a new placemark, or one that is moved, is put in its place and described: pointer, controls and form.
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
  Event<const PlacemarkCreationDto&> PlacemarkCreationRequested;  // the user is done

  Ref<plom::PointerPlacementController> PointerPlacementController;
  Ref<InfoCardAttributesControlle> Attributes;
  Ref<plom::AboveKeyboardField> AboveKeyboardField;
  Ref<SwipeUpScreen> Sheet;
  Ref<SceneObject> OutsideForm;  // takes the fingers there, on an upright phone
  Ref<PreviewHeader> Header, Bubble;
  Ref<Button> DoneButton, GnssButton;
  Ref<RectTransform> Panel;
  Ref<HighlightButtonController> FreeFlowButton;
  Ref<DropDownMenu> Menu;
  Ref<UndoRedoMenu> UndoRedo;
  Ref<PlacementControlHintsManager> Hints;
  std::vector<Ref<Button>> LineButtons;  // add, move, delete a vertex
  Ref<DialogScreenController> Dialog;    // over all of the canvas; its other screens may ask by it, too

  // Begins a placement on the enabled screen. When it fails, as with an attribute of an unknown type, nothing of it is
  // left.
  void Initialize(PlacemarkInitializationViewModel initializationModel, const TexturePtr& gisSymbolImage,
                  const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager,
                  const Ref<IArPlaneDetector>& arPlaneDetector);
  // The office wants to know other things of such an object, which this record has. What was typed stays.
  void UpdateAttributes(const JsonMap<AttributeInfoViewModel>& attributesInfos,
                        const PlacemarkFullDataViewModel& record);
  // As it was. From now on until it is disposed of, the relief is shown.
  void Enable();
  void Disable();
  void Dispose();

  const PlacemarkInitializationViewModel& Model() const { return _model; }
  // What the user has made so far; none while a line has no length.
  std::optional<PlacemarkCreationDto> Content() const;

  void OnCreated() override;
  void OnEveryFrame() override;
  void OnDestroyed() override { Release(); }

 private:
  void Release();
  void Build(const TexturePtr& gisSymbolImage, const Ref<IArPlaneDetector>& arPlaneDetector);
  void BeginCreation();
  void ShowWhereThePointerIs();
  bool IsPoint() const { return dynamic_cast<const PointCreationController*>(_creation.get()) != nullptr; }
  void ActivateGnssElevationIfNeed() const;
  void ShowTemplateData(const TexturePtr& gisSymbolImage);
  void ValidateFieldsContentHandler(bool isContentCorrect);
  void ShowWhatToFillIn() const;
  std::string ScenarioName() const;  // of the sheet while it is down
  void SetScenarioRelatedToPlacementState();
  void Arrange() const;
  void LowerSheet();
  std::string PlaceToTell(const GeoCoordinate& place) const;
  void ChangePlacementControl(PlacementControlType type);
  void StopAiming();
  void TemplatePlacementRequested();
  void GPSLocationRequested();
  void DoneButtonClicked();
  void Submit();
  void ShowPlacemarkInfoRequest();

  PlacemarkInitializationViewModel _model;
  std::shared_ptr<BaseApplicationOptionsManager> _options;
  std::optional<PoleHeightDetector> _poleHeightDetector;
  std::unique_ptr<IPlacemarkCreationController> _creation;
  Ref<TemplatePointer> _pointer;
  Ref<SceneObject> _arrowPointer;
  bool _isToBeChecked = false;  // what the form begins with
  std::shared_ptr<void> _relief;
};

// Everything of that screen in the clear part of a canvas; hidden until it is enabled.
PlacemarkCreationMenuController& AddPlacementScreen(SceneObject& canvasRoot, SceneObject& screen);

}  // namespace plom
