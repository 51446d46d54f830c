// What shows of a placemark in each of the scene's modes: the object, its mark on the ground, or both.
#pragma once

#include "ISceneDisplay.h"
#include "PlacemarkRef.h"

namespace plom {

//                    object                 mark    look of a mark
//   SmartProjections shown                  shown   as built, a manhole's as any point's
//   Infrastructure   shown                  hidden
//   Projections      but for what is buried shown   of what is buried: as built, a manhole's as its cover
//   Visible          shown                  shown   lines and areas: like the objects, the sliders count for them
//   ProjectionsOnly  hidden                 shown   as built, a manhole's as its cover
//
// A hidden object appears while the eye rests on its mark.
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

// By what the record is; none for models.
const ISceneModeObjectDecorator* DecoratorOf(const PlacemarkBaseDataViewModel& placemark);

}  // namespace plom
