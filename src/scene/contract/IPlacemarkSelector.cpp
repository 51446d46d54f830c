#include "IPlacemarkSelector.h"

#include "IPlacemarksManager.h"
#include "Scene.h"

namespace plom {

void SelectPlacemarkOrModel(PlacemarkController& thing) {
  if (!thing.PlacemarkViewModel) return;
  auto& selector = SingletonOf<IPlacemarkSelector>();
  if (thing.PlacemarkViewModel->GeometryType == GeometryType::Mesh) return selector.SelectBimModel(thing);
  if (const auto found = SingletonOf<IPlacemarksManager>().FindPlacemarkRef(thing)) selector.SelectPlacemark(found);
}

}  // namespace plom
