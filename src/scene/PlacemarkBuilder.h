// Builds what stands for a record: body and mark, shaped by the loader of its kind, with what answers to the eye and to
// fingers, and with the look that the scene has by now.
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

  // What cannot be built as its record says gets a stand-in, in red if it is to be marked. None when that fails, too.
  // The parts of a record of several geometries share a container.
  PlacemarkRefPtr Build(const PlacemarkPtr& record, const GeoCoordinate& origin, bool isPart,
                        bool highlightsPlaceholders) const;
  // Whether it was built on the terrain that there is now, and as high above it: by that its depth is judged.
  bool IsHeightUpToDate(const PlacemarkRef& placemark) const;
  // With the ellipsoid so many metres above the true ground.
  static bool IsHeightOutOfDate(const PlacemarkRef& placemark, float ellipsoidHeight);
  // In the present one, if that is meant for it.
  void ShowInRenderMode(const PlacemarkRef& placemark) const;

 private:
  PlacemarkRefPtr BuildOrStandIn(const PlacemarkPtr& record, const GeoCoordinate& origin, bool isPart,
                                 bool highlightsPlaceholders) const;
  PlacemarkRefPtr BuildWith(PlacemarkLoader& loader, const PlacemarkPtr& record, const GeoCoordinate& origin,
                            bool isPart) const;
  void ApplyDisplay(const PlacemarkRef& placemark) const;  // what the scene has chosen by now
  int CountWithoutTerrain(const PlacemarkRef& placemark) const;

  Ref<ISceneManager> _sceneManager;
  Ref<ICursorState> _cursorState;
  std::map<ObjectType, std::unique_ptr<PlacemarkLoader>> _loaders;
  std::unique_ptr<PlacemarkLoader> _defaultLoader;  // for kinds without a loader, and records that theirs refuses
  const LogPtr _log;
};

}  // namespace plom
