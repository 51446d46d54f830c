// The screen on which the user creates an object: chooses a template, places the object, fills in its form and sends
// it.
#pragma once

#include <set>

#include "ExistingObject.h"
#include "GnssAccuracyBubblesController.h"
#include "PlacemarkCreationMenuController.h"
#include "RecentTemplatesStorage.h"
#include "TemplatesSelectionController.h"

namespace plom {

class DataCollectionMenuController : public Component {
 public:
  static constexpr const char* RECENT_TEMPLATES_STORAGE_NAME = "recent_templates.json";

  enum class State { TemplateSelection, InfocardPreview, Exit };

  Event<> DataCollectionCloseRequested;

  Ref<TemplatesSelectionController> TemplateMenu;
  Ref<PlacemarkCreationMenuController> PlacementScreen;
  Ref<Button> CloseButton;
  Ref<GnssAccuracyBubblesController> AccuracyBubbles;

  // The plane detector may be null.
  void Initialize(const TemplatesCacheProvider& templatesCacheProvider,
                  const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager,
                  const Ref<IArPlaneDetector>& arPlaneDetector);
  void ShowAccuracyBubbles(LocationCorrectorsOrchestratorWrapper& correctors,
                           const std::shared_ptr<GnssBubbleStateController>& bubbleState) const;
  State CurrentState() const { return _state; }

  void OnCreated() override;
  void OnDisabled() override;
  void OnDestroyed() override;

 private:
  void ArrangeForOrientation() const;
  void Enter(State state);
  void ChangeAlwaysOnDisplayButtonsState(bool activate) const;
  void TemplateSelected(const TemplatePtr& creationModel, const TexturePtr& gisSymbolImage);
  PlacemarkInitializationViewModel CreateInitializationModel(
      const PlacemarkCreationTemplateViewModel& templateModel) const;
  void OnCloseButtonClicked();

  void OnPlacemarkCreationRequested(const PlacemarkCreationDto& templateDto);
  void Send(const PlacemarkCreationDto& templateDto);
  Routine Save(const PlacemarkCreationDto& form);
  void DetectCreatedObject();
  std::set<std::string> FindPlacemarkIdsOnLayer() const;
  void SetCreatedObject(PlacemarkInitializationViewModel model, const PlacemarkCreationDto& form);
  void ReopenForm();
  void CloseFormIfSaved();
  void ReloadLayer() const;
  void ReloadTemplates();
  Routine SendPlacemarkCreationRequest(PlacemarkCreationDto templateDto, PlacemarkInitializationViewModel model);

  const LogPtr _log = LogManager::GetLogger<DataCollectionMenuController>();
  std::shared_ptr<BaseApplicationOptionsManager> _options;
  Ref<IArPlaneDetector> _arPlaneDetector;
  Ref<const TemplatesCacheProvider> _templatesCache;
  std::unique_ptr<RecentTemplatesStorage> _recentTemplates;
  State _state = State::TemplateSelection;
  TemplatePtr _chosenTemplate;
  std::vector<AttributeFieldDto> _initialFormValues;           // the form's values before the user has changed them
  std::optional<ExistingObject> _createdObject;                // empty until the object exists; then "Done" changes it
  std::vector<PlacemarkCreationDto> _formsWithUnknownOutcome;  // sent forms that the server may have stored
  std::set<std::string> _placemarkIdsBeforeSending;            // ids of the layer's placemarks in the scene
  Sending _sending{*this};
};

PLOM_DESCRIBE_ENUM(DataCollectionMenuController::State, TemplateSelection, InfocardPreview, Exit)

void BuildDataCollectionMenu(SceneObject& root);

}  // namespace plom
