/*
 * Checks the shaders by what they leave visible on a surface below the camera or on shapes in
 * front of it. Tests change keywords, material values or global values and then compare the colour
 * at a world position with the background. Global values apply to all materials, so a value set in
 * one step still acts on the following ones until it is set again. Other tests compile the shaders
 * found in the resource folder, count draw calls and request a shader that does not exist.
 */
#include "DrawingRig.h"
#include "ShaderLibrary.h"
#include "Text.h"

namespace plom {
namespace {

constexpr Colour RED{1, 0, 0, 1};

class Shaders : public DrawingRig {
 protected:
  // Adds a surface of 40 × 40 m on the ground, and looks down at it from 10 m above.
  MeshRenderer& AddGround(const char* shader) {
    CameraObject->SetPosition({0, 10, 0});
    CameraObject->SetEuler({90, 0, 0});
    auto& ground = AddShape(PlaneMesh(), {0, 0, 0}, shader, RED);
    ground.Object().SetLocalScale({40, 1, 40});
    return ground;
  }
  // Draws a new frame for each call, so that values changed just before take effect.
  bool IsVisibleAt(const Vector3& position) { return ColourAt(Draw(), position) != BACKGROUND_COLOUR; }
};

TEST_F(Shaders, ShadersCompileWithAllKeywords) {
  std::vector<std::string> shaderNames;
  for (const auto& file : std::filesystem::directory_iterator(ResourceFolder() / "shaders")) {
    const std::string shaderName = file.path().stem();
    // Only files with a vertex section are complete shaders; the folder may hold other files too.
    if (ReadFile(file.path()).find("\n//@ vertex") != std::string::npos) shaderNames.push_back(shaderName);
  }
  // Without a minimum the test would also succeed if the search found no shaders at all.
  EXPECT_GE(shaderNames.size(), 18u);
  for (const std::string& shaderName : shaderNames) {
    const auto& keywords = DescribeShader(shaderName).Keywords;
    // Each shader is drawn in two variants: this cube has no keywords enabled, the next one has
    // all of them.
    AddShape(CubeMesh(), {0, 0, 5}, shaderName.c_str(), RED);
    Material& material = *AddShape(CubeMesh(), {0, 0, 5}, shaderName.c_str(), RED).SharedMaterial();
    for (const std::string& keyword : keywords) material.EnableKeyword(keyword);
  }
  Draw();  // errors are logged, and the test fails if the log is not empty
}

// The global opacity hides complete objects. The cross section and the occlusion radius hide parts of objects.
TEST_F(Shaders, GlobalShaderValuesHideObjects) {
  auto& ground = AddGround("Custom/TransparentSetting");
  Material& material = *ground.SharedMaterial();
  EXPECT_TRUE(IsVisibleAt({2, 0, 0}));
  SetGlobalShaderFloat("GlobalTransparency", 0);
  EXPECT_FALSE(IsVisibleAt({2, 0, 0}));
  // The global opacity stays 0 until the end of the test, so from here on the ground is visible
  // only thanks to this value.
  material.SetFloat("GlobalTransparency", 1);  // the material's own value has priority
  EXPECT_TRUE(IsVisibleAt({2, 0, 0}));

  // The plane goes through z = 1 and its normal points to +z. The side to which the normal points
  // remains: z = 2 is visible, z = 0 is not.
  SetGlobalShaderVector("CrossSectionPoint", {0, 0, 1, 0});
  SetGlobalShaderVector("CrossSectionNormal", {0, 0, 1, 0});
  EXPECT_FALSE(IsVisibleAt({2, 0, 0}));
  EXPECT_TRUE(IsVisibleAt({2, 0, 2}));
  // A normal of length zero switches the cross section off, as the check at (2, 0, 0) below needs.
  SetGlobalShaderVector("CrossSectionNormal", Vector4(0));

  SetGlobalShaderFloat("GlobalOcclusionRadius", 3);
  EXPECT_TRUE(IsVisibleAt({2, 0, 0}));
  EXPECT_FALSE(IsVisibleAt({4, 0, 0}));
  material.EnableKeyword("IGNORE_GLOBAL_OCCLUSION");
  EXPECT_TRUE(IsVisibleAt({4, 0, 0}));
  SetGlobalShaderFloat("GlobalOcclusionRadius", 0);
  SetGlobalShaderFloat("GlobalTransparency", 1);
}

TEST_F(Shaders, OnlyTransparentObjectsAreSortedByDistance) {
  // Cubes and spheres alternate in depth. Grouped by mesh they need 2 draw calls; sorted by
  // distance, neighbours would differ and each object would need its own.
  for (int i = 0; i < 20; ++i)
    AddShape(i % 2 ? CubeMesh() : SphereMesh(), {0, 0, 10 + i * 2}, "Custom/TransparentSetting", RED);
  Draw();
  EXPECT_EQ(LastDrawStatistics().DrawCallCount, 2);
  const float redBefore = Draw().PixelAt(160, 120).R;
  AddShape(QuadMesh(), {0, 0, 2}, "Custom/TransparentSetting", {0, 0, 0, 0.5f});  // a dark pane in front, drawn last
  AddShape(SphereMesh(), {0, 0, 60}, "Custom/TransparentSetting", RED);
  // The pane is black with an alpha of 0.5, so it lets half of the red through.
  EXPECT_NEAR(Draw().PixelAt(160, 120).R, redBefore / 2, 0.02);
  // Half opacity makes all objects transparent. The 20 shapes, the pane and the far sphere then
  // need 22 calls.
  SetGlobalShaderFloat("GlobalTransparency", 0.5f);
  Draw();
  EXPECT_EQ(LastDrawStatistics().DrawCallCount, 22);  // each object separately, from far to near
  SetGlobalShaderFloat("GlobalTransparency", 1);
}

TEST_F(Shaders, PitViewHidesObjectsOutsidePit) {
  // The surface lies 2 m below the ground, in a pit that is 3 m deep.
  auto& ground = AddGround("PitClipping");
  ground.Object().SetPosition({0, -2, 0});
  SetGlobalShaderVector("PitViewPosition", Vector4(0));
  SetGlobalShaderFloat("PitViewRadius", 1);
  SetGlobalShaderFloat("PitViewHeight", 3);
  for (const char* shader : {"PitClipping", "Selection", "Highlight"}) {
    ground.SharedMaterial()->SetShader(shader);
    EXPECT_TRUE(IsVisibleAt({0.9f, -2, 0}));
    EXPECT_FALSE(IsVisibleAt({1.1f, -2, 0}));
  }
  ground.SharedMaterial()->SetShader("PitPortal");
  // The camera is 10 m above the opening and 12 m above the surface. A ray past the rim at 1 m
  // therefore reaches the surface at 1 × 12 / 10 = 1.2 m, between the two checked points.
  EXPECT_TRUE(IsVisibleAt({1.1f, -2, 0}));  // outside the pit's radius, but visible through its opening
  EXPECT_FALSE(IsVisibleAt({1.3f, -2, 0}));
  // The surface, 2 m down, now lies below the bottom of the pit, so even its centre is hidden.
  SetGlobalShaderFloat("PitViewHeight", 1);
  EXPECT_FALSE(IsVisibleAt({0, -2, 0}));
}

TEST_F(Shaders, ClipsAtPlanesAndRepeatsTextures) {
  auto& ground = AddGround("MapClipping");
  Material& material = *ground.SharedMaterial();
  // A plane keeps the points where its product with the position is not negative. For (1, 0, 0, 0)
  // this is x, so -1 is cut away and 1 remains.
  material.SetVector("_ClipPlaneOne", {1, 0, 0, 0});
  EXPECT_TRUE(IsVisibleAt({-1, 0, 0}));  // without the keyword nothing is clipped
  material.EnableKeyword("CLIP_FOUR");
  EXPECT_FALSE(IsVisibleAt({-1, 0, 0}));
  EXPECT_TRUE(IsVisibleAt({1, 0, 0}));

  Image blackAndWhiteImage(2, 1, WHITE);
  blackAndWhiteImage.SetPixel(0, 0, BLACK);
  material.SetMainColour(WHITE);
  // Nearest keeps black and white from mixing at the borders, and Repeat continues the picture
  // beyond its first copy.
  material.SetMainTexture(
      std::make_shared<Texture>(blackAndWhiteImage, Texture::Filter::Nearest, Texture::Wrap::Repeat));
  material.SetTextureScale("_MainTex", {10, 1});  // 10 repeats in 40 m: 2 m black, 2 m white
  EXPECT_EQ(ColourAt(Draw(), {1, 0, 0}), "#000000FF");
  EXPECT_EQ(ColourAt(Draw(), {3, 0, 0}), "#FFFFFFFF");
  // Half a repeat is 2 m, so black and white change places.
  material.SetTextureOffset("_MainTex", {0.5f, 0});
  EXPECT_EQ(ColourAt(Draw(), {1, 0, 0}), "#FFFFFFFF");
}

// The shaders find the edges by Uv0.zw, which differs at each vertex of a triangle.
TEST_F(Shaders, WireframeDrawsAllTriangleEdges) {
  const std::array<Vector3, 3> corners{Vector3(-6, 0, -4), {0, 0, 5}, {6, 0, -4}};
  MeshData triangle;
  triangle.Positions.assign(corners.begin(), corners.end());
  triangle.Uv0 = {{0, 0, 1, 0}, {0, 0, 0.1f, 0}, {0, 0, 0, 1}};
  triangle.Indices() = {0, 1, 2};
  triangle.RecalculateNormals();
  auto& triangleRenderer = AddGround("Wireframe");
  // Undoes the scale of 40 from AddGround, so that the corners are positions in metres.
  triangleRenderer.Object().SetLocalScale(Vector3(1));
  triangleRenderer.SetSharedMesh(std::make_shared<Mesh>(std::move(triangle)));
  for (const char* shader : {"Wireframe", "EdgeOutlines"}) {
    triangleRenderer.SharedMaterial()->SetShader(shader);
    const Image picture = Draw();
    const Vector3 centre = (corners[0] + corners[1] + corners[2]) / 3.0f;
    const std::string colourInside = ColourAt(picture, centre);
    for (std::size_t i = 0; i < corners.size(); ++i)
      for (const float ratioAlongEdge : {0.15f, 0.5f, 0.85f}) {
        const Vector3 edgePoint = glm::mix(corners[i], corners[(i + 1) % corners.size()], ratioAlongEdge);
        // The point is moved 5 cm from the edge towards the centre, so that it lies on the drawn
        // line and not on the outer border of the triangle.
        const Vector3 pointInside = edgePoint + glm::normalize(centre - edgePoint) * 0.05f;
        EXPECT_NE(ColourAt(picture, pointInside), colourInside) << shader << " edge " << i << " at " << ratioAlongEdge;
      }
  }
}

TEST_F(Shaders, MissingShadersAreLoggedAndReplaced) {
  AddShape(CubeMesh(), {0, 0, 5}, "No Such Shader", RED);
  EXPECT_NE(ColourAt(Draw(), {0, 0, 5}), BACKGROUND_COLOUR);
  EXPECT_EQ(Rig.LogCount("The shader \"No Such Shader\" cannot be used"), 1);
  // The message was expected. If it stayed in the log, the test would fail at its end.
  Rig.ClearLog();
}

}  // namespace
}  // namespace plom
