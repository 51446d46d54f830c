// Tests how much memory the textures of models use, and how the textures are drawn.
#include <gtest/gtest.h>

#include "BimModelsMaterialsManager.h"
#include "DemoBuilding.h"
#include "MeshBatch.h"
#include "MeshConverters.h"
#include "ModelTextures.h"
#include "OffscreenContext.h"
#include "Renderer.h"
#include "TestRig.h"

// Switches off the leak check, as the graphics driver frees some of its memory only when the process ends.
extern "C" const char* __asan_default_options() { return "detect_leaks=0"; }

namespace plom {
namespace {

TexturePtr CreateTexture(int width, int height, std::shared_ptr<int> creationCount = std::make_shared<int>()) {
  return Texture::CreateFromPixelSource(
      width, height,
      [=] {
        ++*creationCount;
        return Image(width, height, WHITE);
      },
      Texture::Wrap::Repeat);
}

class ModelPicturesTest : public testing::Test {
 protected:
  // Runs frames until no more textures become ready. Returns the maximum number that became ready in one frame.
  int PrepareAllTextures(ModelTextures& modelTextures, const std::vector<TexturePtr>& textures) {
    const auto countReadyTextures = [&] {
      return static_cast<int>(
          std::ranges::count_if(textures, [&](const TexturePtr& texture) { return modelTextures.IsReady(texture); }));
    };
    int maxNewlyReadyCount = 0, previousReadyCount = countReadyTextures();
    for (int unchangedFrameCount = 0; unchangedFrameCount < 5; ++unchangedFrameCount) {
      Rig.Wait(0.1);  // also waits for textures in preparation, as the clock is paused meanwhile
      modelTextures.PrepareNextTextures();
      const int readyCount = countReadyTextures();
      if (readyCount > previousReadyCount) unchangedFrameCount = 0;
      maxNewlyReadyCount = std::max(maxNewlyReadyCount, readyCount - std::exchange(previousReadyCount, readyCount));
    }
    return maxNewlyReadyCount;
  }

  TestRig Rig;
};

TEST_F(ModelPicturesTest, LargestTexturesAreHalvedUntilAllFit) {
  constexpr std::int64_t MEGABYTE = 1 << 20;
  ModelTextures modelTextures(10 * MEGABYTE);
  std::vector<TexturePtr> textures{CreateTexture(512, 512), CreateTexture(1024, 1024)};
  EXPECT_EQ(PrepareAllTextures(modelTextures, textures), 1);
  EXPECT_EQ(textures[1]->Width(), 1024);  // no halving is needed

  textures.push_back(CreateTexture(2048, 1024));
  textures.push_back(CreateTexture(64, 4));
  EXPECT_EQ(PrepareAllTextures(modelTextures, textures), 1);
  PrepareAllTextures(modelTextures, textures);
  std::int64_t totalBytes = 0;
  for (const TexturePtr& texture : textures) totalBytes += std::int64_t{4} * texture->Width() * texture->Height();
  EXPECT_LE(totalBytes, 10 * MEGABYTE);
  EXPECT_EQ(std::pair(textures[2]->Width(), textures[2]->Height()), std::pair(1024, 512));
  EXPECT_EQ(textures[0]->Width(), 512);
  EXPECT_EQ(textures[3]->Width(), 64);

  // Two textures are removed with their building. That frees memory, so a new texture need not be halved.
  textures.erase(textures.begin() + 1, textures.begin() + 3);
  textures.push_back(CreateTexture(1024, 1024));
  PrepareAllTextures(modelTextures, textures);
  EXPECT_EQ(textures.back()->Width(), 1024);
}

TEST_F(ModelPicturesTest, DamagedTextureBecomesWhite) {
  ModelTextures modelTextures;
  const TexturePtr damagedTexture = Texture::CreateFromPixelSource(
      64, 64, []() -> Image { throw std::runtime_error("It is damaged."); }, Texture::Wrap::Repeat);
  PrepareAllTextures(modelTextures, {damagedTexture});
  EXPECT_TRUE(modelTextures.IsReady(damagedTexture));
  EXPECT_EQ(damagedTexture->Pixels().PixelAt(0, 0), WHITE);
  EXPECT_EQ(Rig.LogCount("It is damaged."), 1);
}

TEST_F(ModelPicturesTest, TexturesAreFreedWithTheirModel) {
  BimModelsMaterialsManager materialsManager(Material("Custom/TransparentSetting"), DefaultShadingModes());
  MaterialDescription description;
  std::vector<std::weak_ptr<Texture>> weakTextures;
  for (TextureMap& textureMap : description.TextureMaps) {
    textureMap.Texture = CreateTexture(4, 4);
    weakTextures.push_back(textureMap.Texture);
  }
  EXPECT_EQ(materialsManager.GetMaterialForModel({}, description)->GetTexture("_BumpMap"),
            description.Map(TextureMapType::Bump).Texture);
  description = {};
  for (const auto& texture : weakTextures) EXPECT_TRUE(texture.expired());
}

// ---- drawing ----

class DrawnPicturesTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { Context = std::make_unique<OffscreenContext>(300, 300); }
  static void TearDownTestSuite() { Context.reset(); }

  // Draws a board of 1 × 1 m that fills the view. Its texture is blue, but the lower left quarter is red.
  Image DrawBoard(const std::string& materialJson, const std::string& samplerMembers) {
    MeshData boardMesh;
    boardMesh.Positions = {{-0.5f, -0.5f, 0}, {0.5f, -0.5f, 0}, {0.5f, 0.5f, 0}, {-0.5f, 0.5f, 0}};
    boardMesh.Normals.resize(4, {0, 0, 1});
    boardMesh.Uv0 = {{0, 1, 0, 0}, {1, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 0, 0}};
    boardMesh.Indices() = {0, 1, 2, 0, 2, 3};
    constexpr int IMAGE_SIDE = 64;
    Image boardImage(IMAGE_SIDE, IMAGE_SIDE, {0, 0, 1, 1});
    for (int i = 0; i < IMAGE_SIDE * IMAGE_SIDE / 4; ++i)
      boardImage.SetPixel(i % (IMAGE_SIDE / 2), i / (IMAGE_SIDE / 2), {1, 0, 0, 1});
    GlbWriter writer;
    const std::string primitive = writer.AddMesh(boardMesh);
    const std::string glbFile = writer.CreateFile(
        Format(R"("nodes":[{{"mesh":0}}],"meshes":[{{"primitives":[{{{0},"material":0}}]}}],"materials":[{1}],)"
               R"("textures":[{{"source":0,"sampler":0}}],"samplers":[{{{2}}}],"images":[{{"bufferView":{3}}}])",
               primitive, materialJson, samplerMembers, writer.AddPicture(EncodePng(boardImage))));
    const auto convertedParts =
        GlbModelConverter().CreateConversions({}, {std::make_shared<const std::string>(glbFile), nullptr}).at(0)();

    BimModelsMaterialsManager materialsManager(Material("Custom/TransparentSetting"), DefaultShadingModes());
    const auto boardObject = SceneObject::Create("sign"), camera = SceneObject::Create("eye");
    boardObject->Add<MeshRenderer>().SetSharedMesh(convertedParts.at(0).Shape);
    boardObject->Get<MeshRenderer>()->SetSharedMaterial(
        materialsManager.GetMaterialForModel({}, convertedParts[0].SubmeshMaterials.at(0)));
    camera->SetPosition({0, 0, 1});
    camera->SetEuler({0, 180, 0});
    auto& cameraComponent = camera->Add<Camera>();
    cameraComponent.IsOrthographic = true;
    cameraComponent.OrthographicHalfHeight = 0.5f;
    Rig.RunFrames();
    DrawFrame({});
    const Image drawnImage = CaptureScreen();
    DestroyNow(boardObject);
    DestroyNow(camera);
    return drawnImage;
  }

  TestRig Rig;

 private:
  static inline std::unique_ptr<OffscreenContext> Context;
};

std::string TextureMaterialJson(const std::string& transform) {
  return Format(R"({{"pbrMetallicRoughness":{{"baseColorTexture":{{"index":0,"extensions":{{)"
                R"("KHR_texture_transform":{{{0}}}}}}}}},"extensions":{{"KHR_materials_unlit":{{}}}}}})",
                transform);
}

TEST_F(DrawnPicturesTest, TexturesAreRepeatedAndRotated) {
  constexpr const char* SCALE_BY_3 = R"("scale":[3,3],"offset":[-1,-1])";
  const struct {
    const char *SamplerMembers, *Transform;
    std::string ExpectedRedFields;  // the board's 6 × 6 fields from the top left; 1: red, 0: blue
  } cases[] = {
      {"", "", "000000000000000000111000111000111000"},
      {"", SCALE_BY_3, "000000101010000000101010000000101010"},
      {R"("wrapS":33071,"wrapT":33071)", SCALE_BY_3, "000000000000000000111000111000111000"},
      {R"("wrapS":33648,"wrapT":10497)", SCALE_BY_3, "000000011001000000011001000000011001"},
      {"", R"("rotation":1.5707963)", "111000111000111000000000000000000000"},
  };
  for (const auto& [samplerMembers, transform, expectedRedFields] : cases) {
    const Image drawnImage = DrawBoard(TextureMaterialJson(transform), samplerMembers);
    std::string redFields;
    for (int row = 5; row >= 0; --row)
      for (int column = 0; column < 6; ++column) {
        const Colour colour = drawnImage.PixelAt(25 + 50 * column, 25 + 50 * row);
        redFields += colour.R > colour.B ? '1' : '0';
      }
    EXPECT_EQ(redFields, expectedRedFields) << samplerMembers << transform;
  }
}

// Each part has its own renderer. Parts with the same texture and material must be drawn in one call.
TEST_F(DrawnPicturesTest, EqualMaterialsShareADrawCall) {
  const auto glbFile = std::make_shared<const std::string>(DemoBuilding(6).CreateGlb());
  const auto convertedParts = GlbModelConverter().CreateConversions({}, {glbFile, nullptr}).at(0)();
  ModelTextures modelTextures;
  const auto isTextureReady = [&](const ConvertedMesh& part) {
    return modelTextures.IsReady(part.SubmeshMaterials.at(0).Map(TextureMapType::Main).Texture);
  };
  ASSERT_TRUE(Rig.RunUntil([&] {
    modelTextures.PrepareNextTextures();
    return std::ranges::count_if(convertedParts, isTextureReady) == std::ssize(convertedParts);
  }));

  BimModelsMaterialsManager materialsManager(Material("Custom/TransparentSetting"), DefaultShadingModes());
  const auto buildingObject = SceneObject::Create("hall"), camera = SceneObject::Create("eye");
  for (const ConvertedMesh& part : convertedParts) {
    auto& renderer = SceneObject::Create(part.ElementId, buildingObject.Get())->Add<MeshRenderer>();
    renderer.SetSharedMesh(part.Shape);
    renderer.SetSharedMaterial(materialsManager.GetMaterialForModel({}, part.SubmeshMaterials[0]));
  }
  camera->SetPosition({-3, 3, -30});
  camera->Add<Camera>();
  const auto countDrawCalls = [&] {
    Rig.RunFrames();
    DrawFrame({});
    return LastDrawStatistics().DrawCallCount;
  };
  const int drawCallsBefore = countDrawCalls();
  EXPECT_GT(drawCallsBefore, 30);
  buildingObject->Add<MeshBatch>().MergeAfterDelay();
  Rig.Wait(2);
  const auto isGlass = [](const ConvertedMesh& part) { return part.SubmeshMaterials[0].IsTransparent; };
  // At most one draw call for each glass part, and one for each other material: tiles, bricks, wood and steel.
  EXPECT_LE(countDrawCalls(), std::ranges::count_if(convertedParts, isGlass) + 4);
}

}  // namespace
}  // namespace plom
