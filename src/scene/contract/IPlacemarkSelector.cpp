#include "IPlacemarkSelector.h"

#include "IPlacemarksManager.h"
#include "Scene.h"

namespace plom {

void SelectPlacemarkOrModel(PlacemarkController& controller) {
  if (!controller.PlacemarkViewModel) return;
  auto& selector = SingletonOf<IPlacemarkSelector>();
  if (controller.PlacemarkViewModel->GeometryType == GeometryType::Mesh) return selector.SelectBimModel(controller);
  if (const auto found = SingletonOf<IPlacemarksManager>().FindPlacemarkRef(controller))
    selector.SelectPlacemark(found);
}

}  // namespace plom
