/*
 * Sets up the AR planes on the page's own object in its first frame. BuildArPlanes must run first,
 * because the two Get calls expect their components there.
 */
#include "PlanesPage.h"

#include "ArPlaneDetector.h"
#include "Phone.h"
#include "SpatialIntersectionDetector.h"

namespace plom {
namespace {

class PlanesPage : public Component {
 public:
  void OnFirstFrame() override {
    BuildArPlanes(Object(), CurrentPhone().Ar);
    Object().Get<ArPlaneDetector>()->VizualizePlanes();
    Object().Get<SpatialIntersectionDetector>()->StartIntersectionVisualization();
  }
};

}  // namespace

void BuildPlanesPage(SceneObject& root) { SceneObject::Create("Planes", &root)->Add<PlanesPage>(); }

}  // namespace plom
