// The info card of a placemark: shows its record. Users with permissions can edit or delete it.
#pragma once

#include "ExistingObject.h"
#include "InfoCard.h"
#include "PlacemarkCreationMenuController.h"
#include "PlacemarkRef.h"

namespace plom {

class MobileInfocardController : public Component {
 public:
  static constexpr float MAX_INTERACTION_DISTANCE = 20;  // metres; objects farther away cannot be edited

  enum class State { Infocard, Adjustment, Exit };

  Event<> AdjustmentRequested, CloseInfocardRequested, CanselAdjustPlacemarkRequeseted;
  Event<const Guid& /*dataSourceId*/, const std::string& /*placemarkId*/> DeletePlacemarkEvent;

  Ref<InfoCard> RecordSheet;
  Ref<PlacemarkCreationMenuController> PlacementScreen;
  Ref<Button> CancelButton;  // closes the form

  // The picture and the plane detector may be null. isPermissionsVisible: true if the card was opened from the scene.
  // Otherwise, the user cannot edit or delete the placemark.
  void Initialize(const PlacemarkFullPtr& placemark, const TexturePtr& picture, const Ref<ILoaderController>& loader,
                  const Ref<IArPlaneDetector>& arPlaneDetector,
                  const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager,
                  bool isPermissionsVisible);
  State CurrentState() const { return _state; }
  // True while the form is open, and while the card is sending changes or a deletion.
  bool IsRecordBeingChanged() const {
    return _state == State::Adjustment || (_state == State::Infocard && _sending.IsInProgress());
  }

  void OnEditButtonClick();
  void OnAdjustmentCanceled();
  void DeletePlacemark();
  // Returns the position, raised by the height of the surface at this place: the ellipsoid for placemarks with absolute
  // heights, otherwise the terrain.
  Vector3 GetPointRelatedSurface(const Vector3& position) const;

  void OnCreated() override;
  void OnDisabled() override;
  void OnDestroyed() override;

 private:
  void Enter(State state);
  void ShowFormOrRecordAgain();
  PlacemarkRefPtr FindPlacemarkInScene() const;  // null if the placemark is not in the scene
  float GetDistanceToPlacemark(const PlacemarkRef& placemark) const;
  void NotifyPlacemarkTooFar() const;
  FeatureLayerAddress LayerAddress() const;

  RoutineOf<JsonMap<AttributeInfoViewModel>> LoadFormData();
  void OnFormDataLoaded(const Task<JsonMap<AttributeInfoViewModel>>& formDataTask);
  void OpenForm(const PlacemarkRef& placemark, const JsonMap<AttributeInfoViewModel>& attributesInfos);
  PlacemarkInitializationViewModel CreateInitializationModel(
      const PlacemarkRef& placemark, const PlacemarkFullPtr& shownRecord,
      const JsonMap<AttributeInfoViewModel>& attributesInfos) const;
  bool HasUnsavedChanges() const;
  void UpdatePlacemarkDataIfChanged(const PlacemarkCreationDto& dto);
  void CloseCardIfAllIsSaved();
  void ReloadLayerAndRecord();
  Routine ReloadRecordRepeatedly();
  void OnRecordDeleted();
  void RemovePlacemarkFromScene();
  void StoreReloadedRecord(const PlacemarkFullDataViewModel& record);
  Routine DeleteRecordFromServer();

  const LogPtr _log = LogManager::GetLogger<MobileInfocardController>();
  State _state = State::Infocard;
  PlacemarkFullPtr _placemark;  // a copy of the record, updated when the record is saved or reloaded
  Ref<ILoaderController> _loader;
  Ref<IArPlaneDetector> _arPlaneDetector;
  std::shared_ptr<BaseApplicationOptionsManager> _options;
  std::optional<ExistingObject> _editedObject;  // empty until the form is opened for the first time
  PlacemarkCreationDto _submittedForm;          // the form's content when the user last pressed "Done"
  bool _isFormSubmitted = false;                // the user has pressed "Done" since the form was opened
  bool _isRecordDeleted = false;                // the record was deleted while the form was open
  bool _isDeletionRequested = false;            // the user's last request was to delete the record
  RoutineHandle _recordReloadRoutine;
  Sending _sending{*this};
};

PLOM_DESCRIBE_ENUM(MobileInfocardController::State, Infocard, Adjustment, Exit)

void BuildInfocard(SceneObject& root);

}  // namespace plom
