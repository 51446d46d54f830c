/*
 * Holds the table that pairs the name of each listed page with the function that builds it.
 */
#include "GalleryPages.h"

#include "CorePages.h"
#include "EnginePages.h"
#include "LookPage.h"
#include "PlanesPage.h"
#include "SceneModesPage.h"
#include "ShapesPage.h"
#include "SitePage.h"
#include "WidgetKitPages.h"

namespace plom {

const std::vector<GalleryPage>& GalleryPages() {
  // Built on the first call and kept until the program ends, so callers may hold on to the
  // returned reference.
  static const std::vector<GalleryPage> pages{
      {"scene", BuildScenePage},   {"widgets", BuildWidgetsPage},  {"list", BuildListPage},
      {"look", BuildLookPage},     {"kit", BuildWidgetKitPage},    {"toasts", BuildToastsPage},
      {"loader", BuildLoaderPage}, {"shapes", BuildShapesPage},    {"site", BuildSitePage},
      {"planes", BuildPlanesPage}, {"modes", BuildSceneModesPage},
  };
  return pages;
}

}  // namespace plom
