#include "PlacemarkRef.h"

#include "Text.h"

namespace plom {
namespace {

Ref<SceneObject> RequireNotNull(Ref<SceneObject> object, const char* name) {
  if (!object) throw std::invalid_argument(std::string("Value cannot be null: ") + name);
  return object;
}

}  // namespace

PlacemarkRef::PlacemarkRef(Ref<SceneObject> placemarkContainer, Ref<SceneObject> projection, bool isAbsoluteElevation,
                           Ref<SceneObject> placemarkRoot)
    : PlacemarkContainer(RequireNotNull(placemarkContainer, "placemarkContainer")),
      PlacemarkController(placemarkContainer->GetInChildren<plom::PlacemarkController>(true)),
      PlacemarkViewModel(PlacemarkController->PlacemarkViewModel),
      PlacemarkProjection(RequireNotNull(projection, "projection")),
      PlacemarkRoot(placemarkRoot),
      IsAbsoluteElevation(isAbsoluteElevation),
      PlacemarkInformationHelper(placemarkContainer->Get<plom::PlacemarkInformationHelper>()) {}

std::string PlacemarkRef::FormUniqueId(const Guid& dataSourceId, const std::string& placemarkId) {
  return Format("{0}-{1}", dataSourceId, placemarkId);
}

std::string PlacemarkRef::UniquePerCompanyId() const {
  return FormUniqueId(PlacemarkViewModel->DataSourceId, PlacemarkViewModel->Id);
}

}  // namespace plom
