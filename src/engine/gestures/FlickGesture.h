// Recognises a single pointer that moves fast when it is released.
#pragma once

#include "Gesture.h"

namespace plom {

class FlickGesture : public Gesture {
 public:
  enum class Direction { Any, Horizontal, Vertical };

  double MaximumSeconds = 0.1;  // only the movement in this time before the release counts
  float MinimumMoveMillimetres = 6;
  Direction AllowedDirection = Direction::Any;
  Event<const Vector2& /*pixels*/, double /*seconds*/> Flicked;

  bool ReceivesReleaseFirst() const override { return true; }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& pointer) override;
  void OnTick() override;
  void OnReleased(const PointerEvent& pointer) override;

 private:
  struct PathPoint {
    double ReachedAt;
    Vector2 Position;
  };
  void AddPoint(const Vector2& position);

  std::vector<PathPoint> _recentPoints;  // the path in the last MaximumSeconds, and the last point before this time
};

}  // namespace plom
