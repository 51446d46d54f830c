#include "DrawingRig.h"
#include "ShaderLibrary.h"
#include "Text.h"

namespace plom {
namespace {

constexpr Colour RED{1, 0, 0, 1};

class Shaders : public DrawingRig {
 protected:
  // What is drawn of a flat thing on the ground, seen from 10 m above it.
  MeshRenderer& Ground(const char* shader) {
    Eye->SetPosition({0, 10, 0});
    Eye->SetEuler({90, 0, 0});
    auto& ground = Shape(PlaneMesh(), {0, 0, 0}, shader, RED);
    ground.Object().SetLocalScale({40, 1, 40});
    return ground;
  }
  bool IsShown(const Vector3& place) { return ColourAt(Draw(), place) != BACKGROUND_COLOUR; }
};

TEST_F(Shaders, AllCompileWithAllTheirKeywords) {
  std::vector<std::string> names;
  for (const auto& file : std::filesystem::directory_iterator(ResourceFolder() / "shaders")) {
    const std::string name = file.path().stem();
    if (ReadFile(file.path()).find("\n//@ vertex") != std::string::npos) names.push_back(name);
  }
  EXPECT_GE(names.size(), 18u);
  for (const std::string& name : names) {
    const auto& keywords = DescribeShader(name).Keywords;
    Shape(CubeMesh(), {0, 0, 5}, name.c_str(), RED);
    Material& withAll = *Shape(CubeMesh(), {0, 0, 5}, name.c_str(), RED).SharedMaterial();
    for (const std::string& keyword : keywords) withAll.EnableKeyword(keyword);
  }
  Draw();  // what does not compile is logged, and the log must stay empty
}

TEST_F(Shaders, FollowTheScenesSliders) {
  auto& ground = Ground("Custom/TransparentSetting");
  Material& material = *ground.SharedMaterial();
  EXPECT_TRUE(IsShown({2, 0, 0}));
  SetGlobalFloat("GlobalTransparency", 0);
  EXPECT_FALSE(IsShown({2, 0, 0}));
  material.SetFloat("GlobalTransparency", 1);  // its own value goes before the global one
  EXPECT_TRUE(IsShown({2, 0, 0}));

  SetGlobalVector("CrossSectionPoint", {0, 0, 1, 0});
  SetGlobalVector("CrossSectionNormal", {0, 0, 1, 0});
  EXPECT_FALSE(IsShown({2, 0, 0}));
  EXPECT_TRUE(IsShown({2, 0, 2}));
  SetGlobalVector("CrossSectionNormal", Vector4(0));

  SetGlobalFloat("GlobalOcclusionRadius", 3);
  EXPECT_TRUE(IsShown({2, 0, 0}));
  EXPECT_FALSE(IsShown({4, 0, 0}));
  material.EnableKeyword("IGNORE_GLOBAL_OCCLUSION");
  EXPECT_TRUE(IsShown({4, 0, 0}));
  SetGlobalFloat("GlobalOcclusionRadius", 0);
  SetGlobalFloat("GlobalTransparency", 1);
}

TEST_F(Shaders, FadeOnlyWhereSomethingIsSeenThrough) {
  for (int i = 0; i < 20; ++i)
    Shape(i % 2 ? CubeMesh() : SphereMesh(), {0, 0, 10 + i * 2}, "Custom/TransparentSetting", RED);
  Draw();
  EXPECT_EQ(LastDrawStatistics().DrawCalls, 2);
  const float red = Draw().At(160, 120).R;
  Shape(QuadMesh(), {0, 0, 2}, "Custom/TransparentSetting", {0, 0, 0, 0.5f});  // drawn last, though others come later
  Shape(SphereMesh(), {0, 0, 60}, "Custom/TransparentSetting", RED);
  EXPECT_NEAR(Draw().At(160, 120).R, red / 2, 0.02);
  SetGlobalFloat("GlobalTransparency", 0.5f);
  Draw();
  EXPECT_EQ(LastDrawStatistics().DrawCalls, 22);  // from far to near
  SetGlobalFloat("GlobalTransparency", 1);
}

TEST_F(Shaders, ShowWhatLiesInThePitOrIsSeenThroughIt) {
  auto& ground = Ground("PitClipping");  // the ground is a layer 2 m deep, below a pit of 2 m
  ground.Object().SetPosition({0, -2, 0});
  SetGlobalVector("PitViewPosition", Vector4(0));
  SetGlobalFloat("PitViewRadius", 1);
  SetGlobalFloat("PitViewHeight", 3);
  for (const char* shader : {"PitClipping", "Selection", "Highlight"}) {
    ground.SharedMaterial()->SetShader(shader);
    EXPECT_TRUE(IsShown({0.9f, -2, 0}));
    EXPECT_FALSE(IsShown({1.1f, -2, 0}));
  }
  ground.SharedMaterial()->SetShader("PitPortal");
  EXPECT_TRUE(IsShown({1.1f, -2, 0}));  // past the opening's rim
  EXPECT_FALSE(IsShown({1.3f, -2, 0}));
  SetGlobalFloat("PitViewHeight", 1);
  EXPECT_FALSE(IsShown({0, -2, 0}));
}

TEST_F(Shaders, CutAtPlanesAndRepeatTextures) {
  auto& ground = Ground("MapClipping");
  Material& material = *ground.SharedMaterial();
  material.SetVector("_ClipPlaneOne", {1, 0, 0, 0});
  EXPECT_TRUE(IsShown({-1, 0, 0}));  // without the keyword nothing is cut
  material.EnableKeyword("CLIP_FOUR");
  EXPECT_FALSE(IsShown({-1, 0, 0}));
  EXPECT_TRUE(IsShown({1, 0, 0}));

  Image halves(2, 1, WHITE);
  halves.Set(0, 0, BLACK);
  material.SetMainColour(WHITE);
  material.SetMainTexture(std::make_shared<Texture>(halves, Texture::Filter::Nearest, Texture::Wrap::Repeat));
  material.SetTextureScale("_MainTex", {10, 1});  // over 40 m: 2 m black, 2 m white
  EXPECT_EQ(ColourAt(Draw(), {1, 0, 0}), "#000000FF");
  EXPECT_EQ(ColourAt(Draw(), {3, 0, 0}), "#FFFFFFFF");
  material.SetTextureOffset("_MainTex", {0.5f, 0});
  EXPECT_EQ(ColourAt(Draw(), {1, 0, 0}), "#FFFFFFFF");
}

// The corners carry what they are marked with wherever triangles are prepared for it.
TEST_F(Shaders, DrawAllEdgesOfATriangleAlongTheirWholeLength) {
  const std::array<Vector3, 3> corners{Vector3(-6, 0, -4), {0, 0, 5}, {6, 0, -4}};
  MeshData triangle;
  triangle.Positions.assign(corners.begin(), corners.end());
  triangle.Uv0 = {{0, 0, 1, 0}, {0, 0, 0.1f, 0}, {0, 0, 0, 1}};
  triangle.Indices() = {0, 1, 2};
  triangle.RecalculateNormals();
  auto& drawn = Ground("Wireframe");
  drawn.Object().SetLocalScale(Vector3(1));
  drawn.SetSharedMesh(std::make_shared<Mesh>(std::move(triangle)));
  for (const char* shader : {"Wireframe", "EdgeOutlines"}) {
    drawn.SharedMaterial()->SetShader(shader);
    const Image picture = Draw();
    const Vector3 middle = (corners[0] + corners[1] + corners[2]) / 3.0f;
    const std::string inside = ColourAt(picture, middle);
    for (std::size_t i = 0; i < corners.size(); ++i)
      for (const float share : {0.15f, 0.5f, 0.85f}) {
        const Vector3 onEdge = glm::mix(corners[i], corners[(i + 1) % corners.size()], share);
        const Vector3 justInside = onEdge + glm::normalize(middle - onEdge) * 0.05f;
        EXPECT_NE(ColourAt(picture, justInside), inside) << shader << " edge " << i << " at " << share;
      }
  }
}

TEST_F(Shaders, MissingOnesAreReportedAndReplaced) {
  Shape(CubeMesh(), {0, 0, 5}, "No Such Shader", RED);
  EXPECT_NE(ColourAt(Draw(), {0, 0, 5}), BACKGROUND_COLOUR);
  EXPECT_EQ(Rig.Logged("The shader \"No Such Shader\" cannot be used"), 1);
  Rig.ClearLog();
}

}  // namespace
}  // namespace plom
