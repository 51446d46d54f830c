// A fixture with a camera at the origin of the scene. Draw() returns the picture.
#pragma once

#include <gtest/gtest.h>

#include "Files.h"
#include "OffscreenContext.h"
#include "TestRig.h"

namespace plom {

class DrawingRig : public ::testing::Test {
 protected:
  TestRig Rig;
  Ref<SceneObject> CameraObject = SceneObject::Create("camera");
  Camera& SceneCamera = CameraObject->Add<Camera>();

  static void SetUpTestSuite() { Context = std::make_unique<OffscreenContext>(); }
  static void TearDownTestSuite() { Context.reset(); }

  void SetUp() override {
    CameraObject->SetTag("MainCamera");
    SceneCamera.ClearColour = {0.2f, 0.3f, 0.4f, 1};
  }
  void TearDown() override { EXPECT_EQ(Rig.Log().size(), 0u) << Rig.Log().front().Text; }

  // Draws a frame and returns the screen. Also saves it as PNG if the environment variable PLOM_PICTURES names a
  // folder.
  Image Draw(const std::vector<std::shared_ptr<const CanvasDrawing>>& canvases = {}) {
    Rig.RunFrames();
    DrawFrame(canvases);
    Image image = CaptureScreen();
    if (const char* folder = std::getenv("PLOM_PICTURES")) {
      const auto* testInfo = ::testing::UnitTest::GetInstance()->current_test_info();
      ReplaceFile(std::filesystem::path(folder) / (std::string(testInfo->name()) + ".png"), EncodePng(image));
    }
    return image;
  }

  static void RenewContext() { Context->Renew(); }

  static MeshRenderer& AddShape(MeshPtr mesh, const Vector3& position, const char* shader, Colour colour) {
    auto& renderer = SceneObject::Create("shape")->Add<MeshRenderer>();
    renderer.SetSharedMesh(std::move(mesh));
    renderer.SetSharedMaterial(std::make_shared<Material>(shader));
    renderer.SharedMaterial()->SetMainColour(colour);
    renderer.Object().SetPosition(position);
    return renderer;
  }

  std::string ColourAt(const Image& image, const Vector3& worldPoint) const {
    const Vector3 pixel = SceneCamera.WorldToScreen(worldPoint);
    return ToText(image.PixelAt(static_cast<int>(pixel.x), static_cast<int>(pixel.y)));
  }

 private:
  static inline std::unique_ptr<OffscreenContext> Context;
};

inline constexpr const char* BACKGROUND_COLOUR = "#334C66FF";  // the camera's clear colour

}  // namespace plom
