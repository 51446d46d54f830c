// A screen that has a portrait and a landscape variant.
#pragma once

#include "WidgetEvents.h"

namespace plom {

class IOrientationController {
 public:
  virtual ~IOrientationController() = default;

  SceneObjectEvent OrientationChanged;  // raised after a rotation, with the variant that is now visible
  virtual SceneObject* PreviousMenu() const = 0;
  virtual SceneObject* CurrentMenu() const = 0;

  // Returns a component of the variant for the current orientation, even if this variant is hidden. Returns null if the
  // variant has no such component.
  template <class T>
  T* TryGetComponentFromMenu() const {
    SceneObject* menu = CurrentMenu();
    return menu ? menu->Get<T>() : nullptr;
  }
};

}  // namespace plom
