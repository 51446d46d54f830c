// Moves, turns and zooms a map under the fingers, each by a transform of its own, and lets it glide to its place.
#pragma once

#include "Recognisers.h"
#include "SceneObject.h"

namespace plom {

enum class TransformerState { Idle, Manual, Automatic };

// Hears the transform gesture on its own object. Which part of the map a gesture moves, the derived class says.
class MapTransformer : public Component {
 public:
  Ref<SceneObject> TranslationTransform, RotationTransform, ScalingTransform;
  float MinScale = 0.1f, MaxScale = 10;  // the scale stays between them, neither included
  float Sensitive = 1;                   // canvas units of the map for each that a finger moves

  bool EnableSmoothing = false;
  float SmoothingFactor = 1;       // 100,000th parts of the way that are left after a second
  float PositionThreshold = 0.1f;  // how near to its target the map may come to rest
  float RotationThreshold = 0.1f;  // degrees
  float ScaleThreshold = 0.1f;
  bool AllowChangingFromOutside = false;  // what others do to the transforms is where they glide to

  TransformerState State() const { return _state; }

  void OnEnabled() override;
  void OnDisabled() override;

 protected:
  enum Part : int { POSITION = 1, ROTATION = 2, SCALE = 4 };
  struct Pose {
    Vector3 Position{0};
    Quaternion Rotation{1, 0, 0, 0};
    Vector3 Scale{1};
  };
  // Moves the target by what the gesture has done since its last event; says which parts of it.
  virtual int ApplyGesture(const TransformGesture& gesture, Pose& target) const = 0;
  Vector3 MovedBy(const TransformGesture& gesture) const;  // canvas units
  Vector3 FromMiddle(const Vector2& pixel) const;          // canvas units from where the map is zoomed and turned
  float ScaleOf(const Pose& pose) const;                   // what the limits leave of it
  // Two fingers have come since the map was at rest: also while the last of them is about to leave.
  bool IsPinched() const { return _isPinched; }

 private:
  void GestureChanged(GestureState now, GestureState before);
  void BeginManual();
  void FollowFingers();
  void BeginAutomatic();
  void BeginIdle();
  void Glide();
  bool GlideTo(const Pose& target, float share);
  Pose Current() const;
  void Apply(int parts);
  void SetScale(const Vector3& scale);
  bool IsAllowed(const Vector3& scale) const { return scale.x > MinScale && scale.x < MaxScale; }
  float UnitsPerPixel() const;

  TransformerState _state = TransformerState::Idle;
  Ref<TransformGesture> _gesture;
  bool _isPinched = false;
  int _parts = 0;  // moved since the map was at rest
  Pose _target, _last;
};

}  // namespace plom
