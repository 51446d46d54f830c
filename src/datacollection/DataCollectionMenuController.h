// The screen on which a new object comes onto the record: a template is chosen, placed, described and sent.
#pragma once

#include "DialogScreenController.h"
#include "GnssAccuracyBubblesController.h"
#include "PatientSending.h"
#include "PlacemarkApiFacade.h"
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
  Ref<DialogScreenController> Dialog;
  Ref<Button> CloseButton;
  Ref<GnssAccuracyBubblesController> AccuracyBubbles;

  // The plane detector may be none.
  void Initialize(const TemplatesCacheProvider& templatesCacheProvider, const Ref<ILoaderController>& loader,
                  const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager,
                  const Ref<IArPlaneDetector>& arPlaneDetector);
  void ShowAccuracy(LocationCorrectorsOrchestratorWrapper& corrections,
                    const std::shared_ptr<GnssBubbleStateController>& bubbleState) const;
  State CurrentState() const { return _state; }

  void OnCreated() override;
  void OnDisabled() override;

 private:
  void Arrange() const;
  void Enter(State state);
  void ChangeAlwaysOnDisplayButtonsState(bool activate) const;
  void TemplateSelected(const TemplatePtr& creationModel, const TexturePtr& gisSymbolImage);
  PlacemarkInitializationViewModel CreateInitializationModel(const PlacemarkCreationTemplateViewModel& model) const;
  void OnCloseButtonClicked();

  void OnPlacemarkCreationRequested(const PlacemarkCreationDto& templateDto);
  void ComeBack(const char* reason);
  Routine SendPlacemarkCreationRequest(PlacemarkCreationDto templateDto, PlacemarkInitializationViewModel model);
  void CreationEnded(const std::exception_ptr& failure);

  const LogPtr _log = LogManager::GetLogger<DataCollectionMenuController>();
  Ref<ILoaderController> _loader;
  std::shared_ptr<BaseApplicationOptionsManager> _options;
  Ref<IArPlaneDetector> _arPlaneDetector;
  std::unique_ptr<RecentTemplatesStorage> _recentTemplates;
  State _state = State::TemplateSelection;
  TemplatePtr _currentTemplate;
  PatientSending _sending{*this};
};

PLOM_DESCRIBE_ENUM(DataCollectionMenuController::State, TemplateSelection, InfocardPreview, Exit)

void BuildDataCollectionMenu(SceneObject& root);

}  // namespace plom
