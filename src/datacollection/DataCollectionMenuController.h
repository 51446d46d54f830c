// The screen on which a new object comes onto the record: a template is chosen, placed, described and sent.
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

  Ref<TemplatesSelectionController> Selection;
  Ref<PlacemarkCreationMenuController> Placement;
  Ref<Button> CloseButton;
  Ref<GnssAccuracyBubblesController> AccuracyBubbles;

  // The plane detector may be none.
  void Initialize(const TemplatesCacheProvider& templatesCacheProvider,
                  const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager,
                  const Ref<IArPlaneDetector>& arPlaneDetector);
  void ShowAccuracy(LocationCorrectorsOrchestratorWrapper& corrections,
                    const std::shared_ptr<GnssBubbleStateController>& bubbleState) const;
  State CurrentState() const { return _state; }

  void OnCreated() override;
  void OnDisabled() override;
  void OnDestroyed() override;

 private:
  void Arrange() const;
  void Enter(State state);
  void ChangeAlwaysOnDisplayButtonsState(bool activate) const;
  void TemplateSelected(const TemplatePtr& creationModel, const TexturePtr& gisSymbolImage);
  PlacemarkInitializationViewModel CreateInitializationModel(const PlacemarkCreationTemplateViewModel& model) const;
  void OnCloseButtonClicked();

  void OnPlacemarkCreationRequested(const PlacemarkCreationDto& templateDto);
  void Send(const PlacemarkCreationDto& templateDto);
  Routine Save(const PlacemarkCreationDto& form);
  void FindStored();
  std::set<std::string> StandingOfItsKind() const;
  void RememberAsCreated(PlacemarkInitializationViewModel model, const PlacemarkCreationDto& form);
  void ReopenForm();
  void LeaveIfAllIsStored();
  void ReadLayerAgain() const;
  void ReadTemplatesAgain();
  Routine SendPlacemarkCreationRequest(PlacemarkCreationDto templateDto, PlacemarkInitializationViewModel model);

  const LogPtr _log = LogManager::GetLogger<DataCollectionMenuController>();
  std::shared_ptr<BaseApplicationOptionsManager> _options;
  Ref<IArPlaneDetector> _arPlaneDetector;
  Ref<const TemplatesCacheProvider> _templates;
  std::unique_ptr<RecentTemplatesStorage> _recentTemplates;
  State _state = State::TemplateSelection;
  TemplatePtr _currentTemplate;
  std::vector<AttributeFieldDto> _opening;           // what its form began with
  std::optional<ExistingObject> _created;            // by this form: what is sent from then on corrects it
  std::vector<PlacemarkCreationDto> _perhapsStored;  // without an answer that tells
  std::set<std::string> _stoodBefore;                // ids of its kind, when it was sent first
  Sending _sending{*this};
};

PLOM_DESCRIBE_ENUM(DataCollectionMenuController::State, TemplateSelection, InfocardPreview, Exit)

void BuildDataCollectionMenu(SceneObject& root);

}  // namespace plom
