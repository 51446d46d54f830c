// Tests the memory of models' textures, and how they are drawn.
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
  return Texture::FromSource(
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
  int Settle(ModelTextures& pictures, const std::vector<TexturePtr>& textures) {
    const auto countReady = [&] {
      return static_cast<int>(
          std::ranges::count_if(textures, [&](const TexturePtr& picture) { return pictures.IsReady(picture); }));
    };
    int maxReady = 0, readyBefore = countReady();
    for (int unchangedFrames = 0; unchangedFrames < 5; ++unchangedFrames) {
      Rig.Wait(0.1);  // waits for the preparation of textures, as that pauses the clock
      pictures.PrepareNext();
      const int ready = countReady();
      if (ready > readyBefore) unchangedFrames = 0;
      maxReady = std::max(maxReady, ready - std::exchange(readyBefore, ready));
    }
    return maxReady;
  }

  TestRig Rig;
};

TEST_F(ModelPicturesTest, LargestTexturesAreHalvedUntilAllFit) {
  constexpr std::int64_t MEGABYTE = 1 << 20;
  ModelTextures pictures(10 * MEGABYTE);
  std::vector<TexturePtr> textures{CreateTexture(512, 512), CreateTexture(1024, 1024)};
  EXPECT_EQ(Settle(pictures, textures), 1);
  EXPECT_EQ(textures[1]->Width(), 1024);  // no halving is needed

  textures.push_back(CreateTexture(2048, 1024));
  textures.push_back(CreateTexture(64, 4));
  EXPECT_EQ(Settle(pictures, textures), 1);
  Settle(pictures, textures);
  std::int64_t bytes = 0;
  for (const TexturePtr& picture : textures) bytes += std::int64_t{4} * picture->Width() * picture->Height();
  EXPECT_LE(bytes, 10 * MEGABYTE);
  EXPECT_EQ(std::pair(textures[2]->Width(), textures[2]->Height()), std::pair(1024, 512));
  EXPECT_EQ(textures[0]->Width(), 512);
  EXPECT_EQ(textures[3]->Width(), 64);

  // Two textures are removed with their building. That frees memory, so a new texture need not be halved.
  textures.erase(textures.begin() + 1, textures.begin() + 3);
  textures.push_back(CreateTexture(1024, 1024));
  Settle(pictures, textures);
  EXPECT_EQ(textures.back()->Width(), 1024);
}

TEST_F(ModelPicturesTest, DamagedTextureBecomesWhite) {
  ModelTextures pictures;
  const TexturePtr damagedTexture = Texture::FromSource(
      64, 64, []() -> Image { throw std::runtime_error("It is damaged."); }, Texture::Wrap::Repeat);
  Settle(pictures, {damagedTexture});
  EXPECT_TRUE(pictures.IsReady(damagedTexture));
  EXPECT_EQ(damagedTexture->Pixels().At(0, 0), WHITE);
  EXPECT_EQ(Rig.LogCount("It is damaged."), 1);
}

TEST_F(ModelPicturesTest, TexturesAreFreedWithTheirModel) {
  BimModelsMaterialsManager materials(Material("Custom/TransparentSetting"), DefaultShadingModes());
  MaterialDescription description;
  std::vector<std::weak_ptr<Texture>> pictures;
  for (TextureMap& map : description.Maps) {
    map.Picture = CreateTexture(4, 4);
    pictures.push_back(map.Picture);
  }
  EXPECT_EQ(materials.GetMaterialForModel({}, description)->GetTexture("_BumpMap"),
            description.Map(TextureMapType::Bump).Picture);
  description = {};
  for (const auto& picture : pictures) EXPECT_TRUE(picture.expired());
}

// ---- drawing ----

class DrawnPicturesTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { Context = std::make_unique<OffscreenContext>(300, 300); }
  static void TearDownTestSuite() { Context.reset(); }

  // Draws a board of 1 × 1 m that fills the view. Its texture is blue, but the lower left quarter is red.
  Image Draw(const std::string& material, const std::string& samplers) {
    MeshData board;
    board.Positions = {{-0.5f, -0.5f, 0}, {0.5f, -0.5f, 0}, {0.5f, 0.5f, 0}, {-0.5f, 0.5f, 0}};
    board.Normals.resize(4, {0, 0, 1});
    board.Uv0 = {{0, 1, 0, 0}, {1, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 0, 0}};
    board.Indices() = {0, 1, 2, 0, 2, 3};
    constexpr int SIDE = 64;
    Image picture(SIDE, SIDE, {0, 0, 1, 1});
    for (int i = 0; i < SIDE * SIDE / 4; ++i) picture.Set(i % (SIDE / 2), i / (SIDE / 2), {1, 0, 0, 1});
    GlbWriter writer;
    const std::string mesh = writer.AddMesh(board);
    const std::string file = writer.File(
        Format(R"("nodes":[{{"mesh":0}}],"meshes":[{{"primitives":[{{{0},"material":0}}]}}],"materials":[{1}],)"
               R"("textures":[{{"source":0,"sampler":0}}],"samplers":[{{{2}}}],"images":[{{"bufferView":{3}}}])",
               mesh, material, samplers, writer.AddPicture(EncodePng(picture))));
    const auto parts =
        GlbModelConverter().CreateConversions({}, {std::make_shared<const std::string>(file), nullptr}).at(0)();

    BimModelsMaterialsManager materials(Material("Custom/TransparentSetting"), DefaultShadingModes());
    const auto object = SceneObject::Create("sign"), camera = SceneObject::Create("eye");
    object->Add<MeshRenderer>().SetSharedMesh(parts.at(0).Shape);
    object->Get<MeshRenderer>()->SetSharedMaterial(materials.GetMaterialForModel({}, parts[0].SubmeshMaterials.at(0)));
    camera->SetPosition({0, 0, 1});
    camera->SetEuler({0, 180, 0});
    auto& cameraComponent = camera->Add<Camera>();
    cameraComponent.IsOrthographic = true;
    cameraComponent.OrthographicHalfHeight = 0.5f;
    Rig.RunFrames();
    DrawFrame({});
    const Image image = CaptureScreen();
    DestroyNow(object);
    DestroyNow(camera);
    return image;
  }

  TestRig Rig;

 private:
  static inline std::unique_ptr<OffscreenContext> Context;
};

std::string TextureMaterial(const std::string& transform) {
  return Format(R"({{"pbrMetallicRoughness":{{"baseColorTexture":{{"index":0,"extensions":{{)"
                R"("KHR_texture_transform":{{{0}}}}}}}}},"extensions":{{"KHR_materials_unlit":{{}}}}}})",
                transform);
}

TEST_F(DrawnPicturesTest, TexturesAreRepeatedAndRotated) {
  constexpr const char* THRICE = R"("scale":[3,3],"offset":[-1,-1])";
  const struct {
    const char *Samplers, *Transform;
    std::string Red;  // which of the board's 6 × 6 fields are red, row by row from the top
  } cases[] = {
      {"", "", "000000000000000000111000111000111000"},
      {"", THRICE, "000000101010000000101010000000101010"},
      {R"("wrapS":33071,"wrapT":33071)", THRICE, "000000000000000000111000111000111000"},
      {R"("wrapS":33648,"wrapT":10497)", THRICE, "000000011001000000011001000000011001"},
      {"", R"("rotation":1.5707963)", "111000111000111000000000000000000000"},
  };
  for (const auto& [samplers, transform, red] : cases) {
    const Image image = Draw(TextureMaterial(transform), samplers);
    std::string found;
    for (int row = 5; row >= 0; --row)
      for (int column = 0; column < 6; ++column) {
        const Colour colour = image.At(25 + 50 * column, 25 + 50 * row);
        found += colour.R > colour.B ? '1' : '0';
      }
    EXPECT_EQ(found, red) << samplers << transform;
  }
}

// Each part has its own renderer. Parts with the same texture and material must be drawn in one call.
TEST_F(DrawnPicturesTest, EqualMaterialsShareADrawCall) {
  const auto file = std::make_shared<const std::string>(DemoBuilding(6).Glb());
  const auto parts = GlbModelConverter().CreateConversions({}, {file, nullptr}).at(0)();
  ModelTextures pictures;
  const auto isReady = [&](const ConvertedMesh& part) {
    return pictures.IsReady(part.SubmeshMaterials.at(0).Map(TextureMapType::Main).Picture);
  };
  ASSERT_TRUE(Rig.RunUntil([&] {
    pictures.PrepareNext();
    return std::ranges::count_if(parts, isReady) == std::ssize(parts);
  }));

  BimModelsMaterialsManager materials(Material("Custom/TransparentSetting"), DefaultShadingModes());
  const auto hall = SceneObject::Create("hall"), camera = SceneObject::Create("eye");
  for (const ConvertedMesh& part : parts) {
    auto& renderer = SceneObject::Create(part.ElementId, hall.Get())->Add<MeshRenderer>();
    renderer.SetSharedMesh(part.Shape);
    renderer.SetSharedMaterial(materials.GetMaterialForModel({}, part.SubmeshMaterials[0]));
  }
  camera->SetPosition({-3, 3, -30});
  camera->Add<Camera>();
  const auto countCalls = [&] {
    Rig.RunFrames();
    DrawFrame({});
    return LastDrawStatistics().DrawCalls;
  };
  const int callsBefore = countCalls();
  EXPECT_GT(callsBefore, 30);
  hall->Add<MeshBatch>().MergeWhenStable();
  Rig.Wait(2);
  const auto isGlass = [](const ConvertedMesh& part) { return part.SubmeshMaterials[0].IsTransparent; };
  EXPECT_LE(countCalls(), std::ranges::count_if(parts, isGlass) + 4);  // four for tiles, bricks, wood and steel
}

}  // namespace
}  // namespace plom
