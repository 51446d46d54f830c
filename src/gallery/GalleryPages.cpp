#include "GalleryPages.h"

#include "EnginePages.h"

namespace plom {

const std::vector<GalleryPage>& GalleryPages() {
  static const std::vector<GalleryPage> pages{
      {"scene", BuildScenePage},
      {"widgets", BuildWidgetsPage},
      {"list", BuildListPage},
  };
  return pages;
}

}  // namespace plom
