// The info card of a placemark: shows its record, and changes or deletes it for those who may.
#pragma once

#include "ExistingObject.h"
#include "InfoCardPreview.h"
#include "PlacemarkCreationMenuController.h"
#include "PlacemarkRef.h"

namespace plom {

class MobileInfocardController : public Component {
 public:
  static constexpr float MAX_INTERACTION_DISTANCE = 20;  // metres from what is moved

  enum class State { Infocard, Adjustment, Exit };

  Event<> AdjustmentRequested, CloseInfocardRequested, CanselAdjustPlacemarkRequeseted;
  Event<const Guid& /*dataSourceId*/, const std::string& /*placemarkId*/> DeletePlacemarkEvent;

  Ref<InfoCardPreview> Preview;
  Ref<PlacemarkCreationMenuController> Placement;
  Ref<Button> CancelButton;  // of an adjustment

  // The picture and the plane detector may be none.
  void Initialize(const PlacemarkFullPtr& placemark, const TexturePtr& picture, const Ref<ILoaderController>& loader,
                  const Ref<IArPlaneDetector>& arPlaneDetector,
                  const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager,
                  bool isPermissionsVisible);
  State CurrentState() const { return _state; }
  // Open for a change, or waiting to tell how one has ended.
  bool IsBeingChanged() const {
    return _state == State::Adjustment || (_state == State::Infocard && _sending.IsInProgress());
  }

  void OnEditButtonClick();
  void OnAdjustmentCanceled();
  void DeletePlacemark();
  // Lifts a place by the height of the ground that the placemark's own heights count from.
  Vector3 GetPointRelatedSurface(const Vector3& position) const;

  void OnCreated() override;
  void OnDisabled() override;
  void OnDestroyed() override;

 private:
  void Enter(State state);
  void ReopenForm();
  PlacemarkRefPtr CurrentPlacemark() const;  // or none, when it is not loaded
  float GetDistanceToPlacemark(const PlacemarkRef& placemark) const;
  void TellThatItIsTooFar() const;
  FeatureLayerAddress Layer() const;

  RoutineOf<JsonMap<AttributeInfoViewModel>> ReadForForm();
  void AttributesLoaded(const Task<JsonMap<AttributeInfoViewModel>>& loading);
  void OpenForm(const PlacemarkRef& placemark, const JsonMap<AttributeInfoViewModel>& attributesInfos);
  PlacemarkInitializationViewModel CreateInitializationModel(
      const PlacemarkRef& placemark, const PlacemarkFullPtr& shown,
      const JsonMap<AttributeInfoViewModel>& attributesInfos) const;
  bool IsAnythingUnsaved() const;
  void UpdatePlacemarkDataIfChanged(const PlacemarkCreationDto& dto);
  void LeaveIfAllIsStored();
  void ReloadLayer();
  Routine ReadRecordAgain();
  void Leave();
  void RemoveFromScene();
  void TakeOver(const PlacemarkFullDataViewModel& record);
  Routine DeleteOnRecord();

  const LogPtr _log = LogManager::GetLogger<MobileInfocardController>();
  State _state = State::Infocard;
  PlacemarkFullPtr _placemark;  // a copy: it changes with what has been saved
  Ref<ILoaderController> _loader;
  Ref<IArPlaneDetector> _arPlaneDetector;
  std::shared_ptr<BaseApplicationOptionsManager> _options;
  std::optional<ExistingObject> _onRecord;  // once a form was opened
  PlacemarkCreationDto _wanted;             // when the user was done last
  bool _isDone = false;                     // with the form that was opened last
  bool _isGone = false;                     // from the record, while a form with something typed is open
  bool _isToBeDeleted = false;              // by this user
  RoutineHandle _readingAgain;
  Sending _sending{*this};
};

PLOM_DESCRIBE_ENUM(MobileInfocardController::State, Infocard, Adjustment, Exit)

void BuildInfocard(SceneObject& root);

}  // namespace plom
