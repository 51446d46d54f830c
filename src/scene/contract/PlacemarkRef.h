// One placemark that stands in the scene: its record and the objects made for it.
#pragma once

#include "PlacemarkController.h"
#include "PlacemarkInformationHelper.h"

namespace plom {

class PlacemarkRef {
 public:
  // A missing container or projection is an std::invalid_argument; the root may be none.
  PlacemarkRef(Ref<SceneObject> placemarkContainer, Ref<SceneObject> projection, bool isAbsoluteElevation,
               Ref<SceneObject> placemarkRoot);

  // "{data source}-{id}"; the parts of a clipped or split record share it.
  static std::string FormUniqueId(const Guid& dataSourceId, const std::string& placemarkId);
  std::string UniquePerCompanyId() const;

  const Ref<SceneObject> PlacemarkContainer;
  const Ref<plom::PlacemarkController> PlacemarkController;
  const PlacemarkPtr PlacemarkViewModel;
  const Ref<SceneObject> PlacemarkProjection;
  const Ref<SceneObject> PlacemarkRoot;
  const bool IsAbsoluteElevation;
  const Ref<plom::PlacemarkInformationHelper> PlacemarkInformationHelper;
  Bounds Extent;                 // in its root, when it was built
  int PointsWithoutTerrain = 0;  // along it, when it was built
  float EllipsoidHeight = 0;     // above the true ground, when it was built
  PlacemarkPtr OriginalRecord;   // into the other one its loader may have written

  SceneObject& Placemark() const { return PlacemarkController->Object(); }
  bool IsUnderground() const { return PlacemarkInformationHelper->IsUnderground; }

  // The copy that shows the placemark highlighted, while there is one.
  const Ref<plom::PlacemarkController>& HighlightedPlacemarkController() const { return _highlighted; }
  void SetHighlightedPlacemarkController(plom::PlacemarkController& controller) { _highlighted = &controller; }
  void RemoveHighlightedPlacemarkController() { _highlighted = nullptr; }
  bool IsHighlighted() const { return static_cast<bool>(_highlighted); }

 private:
  Ref<plom::PlacemarkController> _highlighted;
};

using PlacemarkRefPtr = std::shared_ptr<PlacemarkRef>;

}  // namespace plom
