// One placemark in the scene: its record and its scene objects.
#pragma once

#include "PlacemarkController.h"
#include "PlacemarkInformationHelper.h"

namespace plom {

class PlacemarkRef {
 public:
  // Throws std::invalid_argument if the container or the projection is null. The root may be null.
  PlacemarkRef(Ref<SceneObject> placemarkContainer, Ref<SceneObject> projection, bool isAbsoluteElevation,
               Ref<SceneObject> placemarkRoot);

  // Returns "{data source}-{id}". All parts of a clipped or split record have the same id.
  static std::string FormUniqueId(const Guid& dataSourceId, const std::string& placemarkId);
  std::string UniquePerCompanyId() const;

  const Ref<SceneObject> PlacemarkContainer;
  const Ref<plom::PlacemarkController> PlacemarkController;
  const PlacemarkPtr PlacemarkViewModel;
  const Ref<SceneObject> PlacemarkProjection;
  const Ref<SceneObject> PlacemarkRoot;
  const bool IsAbsoluteElevation;
  const Ref<plom::PlacemarkInformationHelper> PlacemarkInformationHelper;
  Bounds Extent;                     // in the coordinates of PlacemarkRoot, when the placemark was built
  int PointCountWithoutTerrain = 0;  // when the placemark was built
  float EllipsoidAboveGround = 0;    // metres above the true ground, when the placemark was built
  PlacemarkPtr OriginalRecord;       // as it was loaded; the loader may have changed PlacemarkViewModel

  SceneObject& Placemark() const { return PlacemarkController->Object(); }
  bool IsUnderground() const { return PlacemarkInformationHelper->IsUnderground; }

  // Returns the component of the highlighted copy, or null.
  const Ref<plom::PlacemarkController>& HighlightedPlacemarkController() const { return _highlightedController; }
  void SetHighlightedPlacemarkController(plom::PlacemarkController& controller) {
    _highlightedController = &controller;
  }
  void RemoveHighlightedPlacemarkController() { _highlightedController = nullptr; }
  bool IsHighlighted() const { return static_cast<bool>(_highlightedController); }

 private:
  Ref<plom::PlacemarkController> _highlightedController;
};

using PlacemarkRefPtr = std::shared_ptr<PlacemarkRef>;

}  // namespace plom
