// A screen that has a portrait and a landscape variant.
#pragma once

#include "WidgetEvents.h"

namespace plom {

class IOrientationController {
 public:
  virtual ~IOrientationController() = default;

  SceneObjectEvent OrientationChanged;            // raised after a rotation, with the new CurrentMenu()
  virtual SceneObject* PreviousMenu() const = 0;  // the variant that was hidden at the last switch
  // Returns the variant for the current orientation. While the screen is hidden, this may still be the variant for an
  // earlier orientation.
  virtual SceneObject* CurrentMenu() const = 0;

  // Returns a component of CurrentMenu(), even if this variant is hidden, or null if the variant has no such component.
  template <class T>
  T* TryGetComponentFromMenu() const {
    SceneObject* menu = CurrentMenu();
    return menu ? menu->Get<T>() : nullptr;
  }
};

}  // namespace plom
