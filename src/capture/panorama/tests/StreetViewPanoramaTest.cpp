#include "StreetViewPanorama.h"

#include "RoomTest.h"

namespace plom {
namespace {

// Its pictures are smaller than what was asked for.
struct Street : IStreetViewProvider {
  mutable std::vector<std::string> Asked;
  std::size_t Pictures = 6;

  RoutineOf<std::shared_ptr<Image>> GetStreetViewImage(GeoCoordinate, int width, int height, double heading,
                                                       double pitch, double fov) const override {
    Asked.push_back(Format("{0}x{1} {2} {3} {4}", width, height, heading, pitch, fov));
    return Answer(Asked.size() <= Pictures);
  }
  static RoutineOf<std::shared_ptr<Image>> Answer(bool hasPicture) {
    if (!hasPicture) throw std::runtime_error("There is no picture.");
    co_yield std::make_shared<Image>(2, 3, WHITE);
  }
};

TEST_F(RoomTest, APanoramaHasSixPicturesOrStaysAsItWas) {
  const auto street = std::make_shared<Street>();
  const auto material = std::make_shared<Material>("Panorama");
  const CubemapStreetViewVisualizer visualizer(street, material, 640);
  EXPECT_FALSE(Run(visualizer.CreateStreetViewVisualization({51.5, -0.1}, 300)).IsFaulted());
  EXPECT_EQ(street->Asked, (std::vector<std::string>{"640x640 300 0 90", "640x640 390 0 90", "640x640 480 0 90",
                                                     "640x640 570 0 90", "640x640 300 90 90", "640x640 300 -90 90"}));
  const TexturePtr cube = material->GetTexture("_Cube");
  EXPECT_TRUE(cube);

  street->Asked.clear();
  street->Pictures = 3;
  EXPECT_TRUE(Run(visualizer.CreateStreetViewVisualization({51.5, -0.1}, 0)).IsFaulted());
  EXPECT_EQ(street->Asked.size(), 4u);
  EXPECT_EQ(material->GetTexture("_Cube"), cube);
}

}  // namespace
}  // namespace plom
