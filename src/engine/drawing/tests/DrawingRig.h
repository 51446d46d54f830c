// A scene with a camera at its origin, and what is drawn of it.
#pragma once

#include <gtest/gtest.h>

#include "Files.h"
#include "OffscreenContext.h"
#include "TestRig.h"

namespace plom {

class DrawingRig : public ::testing::Test {
 protected:
  TestRig Rig;
  Ref<SceneObject> Eye = SceneObject::Create("eye");
  Camera& View = Eye->Add<Camera>();

  static void SetUpTestSuite() { Context = std::make_unique<OffscreenContext>(); }
  static void TearDownTestSuite() { Context.reset(); }

  void SetUp() override {
    Eye->SetTag("MainCamera");
    View.ClearColour = {0.2f, 0.3f, 0.4f, 1};
  }
  void TearDown() override { EXPECT_EQ(Rig.Log().size(), 0u) << Rig.Log().front().Text; }

  // Also written to the folder PLOM_PICTURES, for people to look at.
  Image Draw(const std::vector<std::shared_ptr<const CanvasDrawing>>& canvases = {}) {
    Rig.RunFrames();
    DrawFrame(canvases);
    Image image = CaptureScreen();
    if (const char* folder = std::getenv("PLOM_PICTURES")) {
      const auto* test = ::testing::UnitTest::GetInstance()->current_test_info();
      ReplaceFile(std::filesystem::path(folder) / (std::string(test->name()) + ".png"), EncodePng(image));
    }
    return image;
  }

  static void RenewContext() { Context->Renew(); }

  static MeshRenderer& Shape(MeshPtr mesh, const Vector3& position, const char* shader, Colour colour) {
    auto& renderer = SceneObject::Create("shape")->Add<MeshRenderer>();
    renderer.SetSharedMesh(std::move(mesh));
    renderer.SetSharedMaterial(std::make_shared<Material>(shader));
    renderer.SharedMaterial()->SetMainColour(colour);
    renderer.Object().SetPosition(position);
    return renderer;
  }

  std::string ColourAt(const Image& image, const Vector3& place) const {
    const Vector3 pixel = View.WorldToScreen(place);
    return ToText(image.At(static_cast<int>(pixel.x), static_cast<int>(pixel.y)));
  }

 private:
  static inline std::unique_ptr<OffscreenContext> Context;
};

inline constexpr const char* BACKGROUND_COLOUR = "#334C66FF";  // the clear colour

}  // namespace plom
