// A screen that has a portrait and a landscape variant.
#pragma once

#include "WidgetEvents.h"

namespace plom {

class IOrientationController {
 public:
  virtual ~IOrientationController() = default;

  SceneObjectEvent OrientationChanged;  // with the new current variant
  virtual SceneObject* PreviousMenu() const = 0;
  virtual SceneObject* CurrentMenu() const = 0;

  // Returns a component of the current variant, even if the variant is inactive, or null.
  template <class T>
  T* TryGetComponentFromMenu() const {
    SceneObject* menu = CurrentMenu();
    return menu ? menu->Get<T>() : nullptr;
  }
};

}  // namespace plom
