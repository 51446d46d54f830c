// The pages of the gallery: each is a template, opened by its name. Add yours to the list in GalleryPages.cpp.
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
