// Classes that show or hide a placemark's object and its mark on the ground, depending on the scene mode.
#pragma once

#include "ISceneDisplay.h"
#include "PlacemarkRef.h"

namespace plom {

//                    object                 mark     appearance of the mark
//   SmartProjections visible                visible  as created. Manholes have the mark of ordinary points
//   Infrastructure   visible                hidden
//   Projections      hidden if underground  visible  as in ProjectionsOnly if the object is hidden, otherwise unchanged
//   Visible          visible                visible  lines and areas: the objects' shader, which the sliders affect
//   ProjectionsOnly  hidden                 visible  as created. Manholes have the outline of their cover
//
// A hidden object becomes visible while the user aims at its mark.
class ISceneModeObjectDecorator {
 public:
  virtual ~ISceneModeObjectDecorator() = default;
  virtual void DecorateObject(const PlacemarkRef& placemark, SceneMode mode) const = 0;
};

class PointObjectDecorator : public ISceneModeObjectDecorator {
 public:
  void DecorateObject(const PlacemarkRef& placemark, SceneMode mode) const override;
};

class LineObjectDecorator : public ISceneModeObjectDecorator {
 public:
  void DecorateObject(const PlacemarkRef& placemark, SceneMode mode) const override;
};

using AreaObjectDecorator = LineObjectDecorator;

// Returns the decorator for this type of record, or nullptr for models.
const ISceneModeObjectDecorator* SceneModeDecoratorOf(const PlacemarkBaseDataViewModel& placemark);

}  // namespace plom
