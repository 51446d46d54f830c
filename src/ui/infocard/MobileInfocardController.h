// The info card of a placemark: shows its record. Users with permissions can edit or delete it.
#pragma once

#include "ExistingObject.h"
#include "InfoCard.h"
#include "PlacemarkCreationMenuController.h"
#include "PlacemarkRef.h"

namespace plom {

class MobileInfocardController : public Component {
 public:
  static constexpr float MAX_INTERACTION_DISTANCE = 20;  // metres from the object that the user wants to edit

  enum class State { Infocard, Adjustment, Exit };

  Event<> AdjustmentRequested, CloseInfocardRequested, CanselAdjustPlacemarkRequeseted;
  Event<const Guid& /*dataSourceId*/, const std::string& /*placemarkId*/> DeletePlacemarkEvent;

  Ref<InfoCard> Preview;
  Ref<PlacemarkCreationMenuController> Placement;
  Ref<Button> CancelButton;  // closes the form

  // The picture and the plane detector may be null.
  void Initialize(const PlacemarkFullPtr& placemark, const TexturePtr& picture, const Ref<ILoaderController>& loader,
                  const Ref<IArPlaneDetector>& arPlaneDetector,
                  const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager,
                  bool isPermissionsVisible);
  State CurrentState() const { return _state; }
  // True if the form is open, or if changes are still being saved.
  bool IsBeingChanged() const {
    return _state == State::Adjustment || (_state == State::Infocard && _sending.IsInProgress());
  }

  void OnEditButtonClick();
  void OnAdjustmentCanceled();
  void DeletePlacemark();
  // Adds the height of the surface from which the placemark's heights are measured: the ellipsoid or the terrain.
  Vector3 GetPointRelatedSurface(const Vector3& position) const;

  void OnCreated() override;
  void OnDisabled() override;
  void OnDestroyed() override;

 private:
  void Enter(State state);
  void ReopenForm();
  PlacemarkRefPtr CurrentPlacemark() const;  // null if it is not in the scene
  float GetDistanceToPlacemark(const PlacemarkRef& placemark) const;
  void NotifyTooFar() const;
  FeatureLayerAddress Layer() const;

  RoutineOf<JsonMap<AttributeInfoViewModel>> LoadFormData();
  void OnFormDataLoaded(const Task<JsonMap<AttributeInfoViewModel>>& loading);
  void OpenForm(const PlacemarkRef& placemark, const JsonMap<AttributeInfoViewModel>& attributesInfos);
  PlacemarkInitializationViewModel CreateInitializationModel(
      const PlacemarkRef& placemark, const PlacemarkFullPtr& shownRecord,
      const JsonMap<AttributeInfoViewModel>& attributesInfos) const;
  bool HasUnsavedChanges() const;
  void UpdatePlacemarkDataIfChanged(const PlacemarkCreationDto& dto);
  void CloseIfAllIsStored();
  void ReloadLayer();
  Routine RecheckRecord();
  void OnRecordDeleted();
  void RemoveFromScene();
  void UpdateRecord(const PlacemarkFullDataViewModel& record);
  Routine DeleteFromServer();

  const LogPtr _log = LogManager::GetLogger<MobileInfocardController>();
  State _state = State::Infocard;
  PlacemarkFullPtr _placemark;  // a copy, which is updated when the record is saved or reloaded
  Ref<ILoaderController> _loader;
  Ref<IArPlaneDetector> _arPlaneDetector;
  std::shared_ptr<BaseApplicationOptionsManager> _options;
  std::optional<ExistingObject> _existingObject;  // empty until the form is opened for the first time
  PlacemarkCreationDto _submittedForm;            // the form's content when the user last pressed "Done"
  bool _isSubmitted = false;                      // the user has pressed "Done" since the form was opened
  bool _isRecordDeleted = false;                  // the record was deleted while the form was open
  bool _isDeletionRequested = false;              // this user has requested the deletion, not a colleague
  RoutineHandle _recheckRoutine;
  Sending _sending{*this};
};

PLOM_DESCRIBE_ENUM(MobileInfocardController::State, Infocard, Adjustment, Exit)

void BuildInfocard(SceneObject& root);

}  // namespace plom
