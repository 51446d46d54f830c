// The pages of the gallery. Each has a name and a function that builds it. To add a page, append it to the list in
// GalleryPages.cpp.
#pragma once

#include <string>
#include <vector>

#include "SceneObject.h"

namespace plom {

struct GalleryPage {
  std::string Name;
  Template Build;
};

const std::vector<GalleryPage>& GalleryPages();

}  // namespace plom
