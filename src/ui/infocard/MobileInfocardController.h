// The info card of a placemark: shows its record, and changes or deletes it for those who may.
#pragma once

#include "InfoCardPreview.h"
#include "PatientSending.h"
#include "PlacemarkApiFacade.h"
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

  void OnEditButtonClick();
  void OnAdjustmentCanceled();
  void DeletePlacemark();
  // Lifts a place by the height of the ground that the placemark's own heights count from.
  Vector3 GetPointRelatedSurface(const Vector3& position) const;

  void OnCreated() override;
  void OnDisabled() override;

 private:
  // What the user wants to be saved. The number tells the forms apart that he has opened.
  struct Form {
    int Number = 0;
    PlacemarkCreationDto Content;
  };

  void Enter(State state);
  void ComeBack();
  PlacemarkRefPtr CurrentPlacemark() const;  // or none, when it is not loaded
  float GetDistanceToPlacemark(const PlacemarkRef& placemark) const;
  FeatureLayerAddress Layer() const;

  void AttributesLoaded(const Task<JsonMap<AttributeInfoViewModel>>& loading);
  PlacemarkInitializationViewModel CreateInitializationModel(
      const PlacemarkRef& placemark, const JsonMap<AttributeInfoViewModel>& attributesInfos) const;
  void UpdatePlacemarkDataIfChanged(const PlacemarkCreationDto& dto);
  void SavingEnded(const Form& sent, const std::exception_ptr& failure);
  Routine UpdatePlacemarkData(Form form);
  Routine UpdateAttributes(std::vector<AttributeFieldDto> changed, int formNumber);
  Routine UpdatePosition(GeometryDtoPtr geometry, int formNumber);
  void ReCreatePlacemark(const PlacemarkFullPtr& record) const;
  Routine DeleteOnRecord();

  const LogPtr _log = LogManager::GetLogger<MobileInfocardController>();
  State _state = State::Infocard;
  PlacemarkFullPtr _placemark;  // a copy: it changes with what has been saved
  Ref<ILoaderController> _loader;
  Ref<IArPlaneDetector> _arPlaneDetector;
  std::shared_ptr<BaseApplicationOptionsManager> _options;
  int _formNumber = 0;  // of the newest
  PatientSending _saving{*this, "Saving"}, _deleting{*this, "Deleting"};
};

PLOM_DESCRIBE_ENUM(MobileInfocardController::State, Infocard, Adjustment, Exit)

// Whether a placed geometry differs from that on record by more than rounding.
bool IsLocationChanged(const GeometryPtr& recorded, const GeometryDtoPtr& placed);

void BuildInfocard(SceneObject& root);

}  // namespace plom
