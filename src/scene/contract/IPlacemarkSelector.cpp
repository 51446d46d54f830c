#include "IPlacemarkSelector.h"

#include "IPlacemarksManager.h"
#include "Scene.h"

namespace plom {

void SelectPlacemarkOrModel(PlacemarkController& controller) {
  if (!controller.PlacemarkViewModel) return;
  auto& selector = SingletonOf<IPlacemarkSelector>();
  if (controller.PlacemarkViewModel->GeometryType == GeometryType::Mesh) return selector.SelectBimModel(controller);
  if (const auto placemark = SingletonOf<IPlacemarksManager>().FindPlacemarkRef(controller))
    selector.SelectPlacemark(placemark);
}

}  // namespace plom
