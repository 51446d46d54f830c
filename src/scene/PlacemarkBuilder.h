// Builds the scene objects of a placemark: the object itself and its mark on the ground. The loader for the record's
// type creates their shapes. The builder lets them react to focus and taps, and applies the scene's display settings.
#pragma once

#include <map>

#include "ICursorState.h"
#include "ISceneManager.h"
#include "PlacemarkLoader.h"
#include "PlacemarkRef.h"

namespace plom {

class PlacemarkBuilder {
 public:
  PlacemarkBuilder();
  void Initialize(ISceneManager& sceneManager, ICursorState& cursorState);

  plom::RenderMode RenderMode = plom::RenderMode::TransparentMode;
  bool IsRenderModeJustForUnderground = false;

  // Builds the scene objects of a record. If the loader for its type fails, a placeholder is built instead, which is
  // red if highlightsPlaceholders is true. Returns null if the placeholder fails, too. With isPartOfMultiGeometry, the
  // object is added to the container that all parts of the record share.
  PlacemarkRefPtr Build(const PlacemarkPtr& record, const GeoCoordinate& origin, bool isPartOfMultiGeometry,
                        bool highlightsPlaceholders) const;
  // False if the placemark's depth below the ground may be wrong, for example because terrain was loaded later, or
  // because the ellipsoid's height in the scene has changed since the placemark was built. Also false if the
  // placemark's objects were destroyed.
  bool IsHeightUpToDate(const PlacemarkRef& placemark) const;
  // True if the placemark has an absolute height, and the ellipsoid has risen or sunk by over 20 cm since the build.
  // ellipsoidHeight is the ellipsoid's current height above the true ground, in metres.
  static bool IsAbsoluteHeightOutOfDate(const PlacemarkRef& placemark, float ellipsoidHeight);
  // Applies the scene's render mode. If the mode is only for underground placemarks, all others stay as they are.
  void ApplyCurrentRenderMode(const PlacemarkRef& placemark) const;

 private:
  PlacemarkRefPtr BuildOrCreatePlaceholder(const PlacemarkPtr& record, const GeoCoordinate& origin,
                                           bool isPartOfMultiGeometry, bool highlightsPlaceholders) const;
  PlacemarkRefPtr BuildWithLoader(PlacemarkLoader& loader, const PlacemarkPtr& record, const GeoCoordinate& origin,
                                  bool isPartOfMultiGeometry) const;
  void ApplyDisplaySettings(const PlacemarkRef& placemark) const;
  int CountPointsWithoutTerrain(const PlacemarkRef& placemark) const;

  Ref<ISceneManager> _sceneManager;
  Ref<ICursorState> _cursorState;
  std::map<ObjectType, std::unique_ptr<PlacemarkLoader>> _loaders;
  std::unique_ptr<PlacemarkLoader> _defaultLoader;  // for types without a loader, and if a loader fails
  const LogPtr _log;
};

}  // namespace plom
