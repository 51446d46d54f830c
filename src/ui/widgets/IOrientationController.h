// A screen that exists in an upright and a lying variant.
#pragma once

#include "WidgetEvents.h"

namespace plom {

class IOrientationController {
 public:
  virtual ~IOrientationController() = default;

  SceneObjectEvent OrientationChanged;  // with the variant that has just become current
  virtual SceneObject* PreviousMenu() const = 0;
  virtual SceneObject* CurrentMenu() const = 0;

  // A component of the current variant, active or not; or none.
  template <class T>
  T* TryGetComponentFromMenu() const {
    SceneObject* menu = CurrentMenu();
    return menu ? menu->Get<T>() : nullptr;
  }
};

}  // namespace plom
