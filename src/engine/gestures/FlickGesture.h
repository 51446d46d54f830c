// One finger that is fast when it leaves the screen.
#pragma once

#include "Gesture.h"

namespace plom {

class FlickGesture : public Gesture {
 public:
  enum class Direction { Any, Horizontal, Vertical };

  double MaximumSeconds = 0.1;  // the stretch at the end that counts
  float MinimumMillimetres = 6;
  Direction Allowed = Direction::Any;
  Event<const Vector2& /*pixels*/, double /*seconds*/> Flicked;

  bool ReceivesReleaseFirst() const override { return true; }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnPressed(const PointerEvent& finger) override;
  void OnTick() override;
  void OnReleased(const PointerEvent& finger) override;

 private:
  struct Place {
    double Seconds;
    Vector2 Pixels;
  };
  void Add(const Vector2& pixels);

  std::vector<Place> _way;  // of the stretch that counts
};

}  // namespace plom
