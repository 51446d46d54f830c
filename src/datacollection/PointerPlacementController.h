// Lets the user put the pointer in its place, by one of three controls, and alone knows where that is: what goes on
// record is made of it when somebody asks.
#pragma once

#include "DialogScreenController.h"
#include "Gestures.h"
#include "PlacementControls.h"
#include "UndoRedo.h"

namespace plom {

class PointerPlacementController : public Component {
 public:
  Ref<TextGraphic> HorizontalDistance;  // beside the pointer: how far it is from the camera
  Ref<SceneObject> TouchArea;           // with gestures for presses, taps and drags
  Ref<RectTransform> Form;              // slides over the scene: what it hides, no finger moves
  Ref<DialogScreenController> Dialog;   // while it asks, the pointer stays

  Event<PlacementType> PlacementTypeChanged;
  Event<const UndoRedoCommand&> TemplateEditingCommandEvent;

  void Initialize(Ref<TemplatePointer> pointer, Ref<IArPlaneDetector> arPlaneDetector, PlacementControlType control,
                  bool isExistingObject);
  // Puts the pointer somewhere without the user having moved it. What is new and not at a fix starts where he stands:
  // while tracking is lost nobody knows where, and it comes to him afterwards.
  void StartAt(PlacementStrategyType strategy, const Vector3& worldPosition, const TemplateMetaInfoProvider& place);
  bool IsAtStartPosition() const;  // nobody has moved it, or he has taken that back
  // Undoing leads back to where the last step ended. Without an altitude, and sideways, it keeps its height above the
  // ground.
  void MoveToFix(PlacementStrategyType strategy, GeoCoordinate place, const GnssData& fix, double poleHeight);
  void MoveHorizontally(const Vector3& worldPlace);
  void SetHeightAboveGround(float metres);
  bool IsHeightGiven() const { return _strategy->IsHeightGiven; }
  PointDto Place() const { return _strategy->Place.Record(_strategy->ReportedPosition()); }

  // The one door for what is placed at the pointer. It comes to where it would be in this very frame, and its user is
  // told why nothing can be put there: while tracking is lost it can neither be where he stands nor where he looks, and
  // out of his reach it stops before what he aims at. In a scene that may stand elsewhere he is asked first.
  void TryPlace(const std::function<void()>& put);
  bool IsStationary() const;  // it neither follows the user nor the camera
  void UpdatePointerNow();    // one that does comes to where it would be, in this very frame
  // Call this after each corner of a line. A pointer that the user has put somewhere by finger or receiver then follows
  // the user again, as it does after a metre's walk. "Camera" aims until the user switches it off.
  void OnPointPlaced();

  // Ends the present control, where the pointer is.
  void EndControl();
  void UpdatePlacementControl(PlacementControlType type, PlacementType placementType);
  PlacementControlType GetControlType() const { return _controlType; }
  PlacementType GetPlacementType() const { return _placementType; }
  void SwitchPlacementType(PlacementType type);
  void Dispose();

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  // Among monotonic seconds. Its place was never known if the scene may have stood elsewhere as it was put there, and
  // always is once a receiver has measured it or its user was done with it there.
  static constexpr double NEVER = -1, ALWAYS = std::numeric_limits<double>::infinity();
  struct Step {
    PlacementStrategyType Strategy{};
    Vector3 Position{0};  // in the scene's frame, as the scene is moved while the user walks
    bool IsHeightGiven = false;
    TemplateMetaInfoProvider Place;
    double KnownAt = NEVER;
  };
  IPlacementControl& Control() const { return *_controls.at(static_cast<std::size_t>(_controlType)); }
  bool IsFollowing() const;
  void FollowUser();
  void ForgetHeight();
  Step Present() const;
  void GoTo(const Step& step);
  void EndStep();
  bool IsSceneInDoubt() const;
  const char* Question() const;
  void Pressed(const PointerEvent& finger);
  bool IsHiddenByForm() const;
  void Dragged();
  void DragEnded();
  void ShowDistance() const;

  Ref<TemplatePointer> _pointer;
  std::unique_ptr<PlacementStrategy> _strategy;
  std::array<std::unique_ptr<IPlacementControl>, 3> _controls;  // by type
  PlacementControlType _controlType = PlacementControlType::Hand, _defaultControlType = PlacementControlType::Hand;
  PlacementType _placementType = PlacementType::None;
  bool _isExistingObject = false;
  Step _last;                // where it was put last
  double _knownAt = NEVER;   // its place
  Vector3 _startedAt{0};     // in the scene's frame
  Vector3 _stoodAt{0};       // its user, when he put it somewhere: as he has walked
  double _fitsAt = NEVER;    // the scene, as he has said of this thing
  bool _awaitsUser = false;  // he stood where the pointer started, wherever that was
  bool _isDragged = false, _isHidden = false, _hasMoved = false;  // by a finger
};

}  // namespace plom
