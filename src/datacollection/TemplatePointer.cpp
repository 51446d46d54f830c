#include "TemplatePointer.h"

#include <cmath>

#include "CameraFollowers.h"
#include "Rays.h"
#include "SceneExtensions.h"
#include "SphereCollider.h"
#include "Text.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

constexpr Colour POINTER_COLOUR{0, 0.67f, 1, 1}, HANDLE_COLOUR{1, 0.75f, 0.1f, 1};
constexpr float CHEVRON_SIZE = 0.05f, FIRST_CHEVRON_DISTANCE = 0.11f;  // metres, if the camera is 2 m away
constexpr int CHEVRON_COUNT = 5;

MaterialPtr CreateMaterial(Colour colour) {
  auto material = std::make_shared<Material>("VertexColour");
  material->SetMainColour(colour);
  material->SetRenderQueue(QUEUE_TRANSPARENT + 50);  // in front of the marks on the ground
  return material;
}

MeshRenderer& AddShape(SceneObject& parent, const char* name, MeshPtr mesh, Colour colour) {
  auto& renderer = SceneObject::Create(name, &parent)->Add<MeshRenderer>();
  renderer.SetSharedMesh(std::move(mesh));
  renderer.SetSharedMaterial(CreateMaterial(colour));
  return renderer;
}

// A horizontal chevron that points along +z.
MeshPtr ChevronMesh() {
  static const MeshPtr mesh = [] {
    MeshData meshData;
    const float s = CHEVRON_SIZE, t = s / 2.5f;
    meshData.Positions = {{-s, 0, 0}, {0, 0, s}, {s, 0, 0}, {s, 0, -t}, {0, 0, s - t}, {-s, 0, -t}};
    meshData.Indices() = {0, 1, 4, 0, 4, 5, 1, 2, 3, 1, 3, 4};
    return std::make_shared<Mesh>(std::move(meshData));
  }();
  return mesh;
}

Ref<FadeEffect> AddArrow(SceneObject& scaledParts, const char* name, float yaw) {
  const auto arrow = SceneObject::Create(name, &scaledParts);
  arrow->SetLocalEuler({0, yaw, 0});
  AddShape(*arrow, "Arrow", ChevronMesh(), POINTER_COLOUR).Object().SetLocalPosition({0, 0, FIRST_CHEVRON_DISTANCE});
  auto& fadeEffect = arrow->Add<FadeEffect>();
  for (int i = 1; i <= CHEVRON_COUNT; ++i) {
    auto& chevron = AddShape(*arrow, "Chevron", ChevronMesh(), POINTER_COLOUR);
    chevron.Object().SetLocalPosition({0, 0, FIRST_CHEVRON_DISTANCE + static_cast<float>(i) * CHEVRON_SIZE * 0.8f});
    fadeEffect.FadingImages.push_back(&chevron);
  }
  return &fadeEffect;
}

}  // namespace

void FadeEffect::SetAlpha(std::size_t imageIndex, float alpha) const {
  Material& material = FadingImages[imageIndex]->OwnMaterial();
  material.SetMainColour(material.MainColour().WithAlpha(alpha));
}

void FadeEffect::Fading() {
  _fadingRoutine.Stop();
  _fadingRoutine = StartRoutine(RunFading(this));
}

void FadeEffect::StopFading() {
  _fadingRoutine.Stop();
  for (std::size_t i = 0; i < FadingImages.size(); ++i) SetAlpha(i, 0);
}

Routine FadeEffect::RunFading(Ref<FadeEffect> effect) {
  const std::size_t imageCount = effect->FadingImages.size(), middleIndex = std::max<std::size_t>(imageCount / 2, 1);
  while (true) {
    for (const bool isFadingIn : {true, false})
      for (std::size_t i = 0; i < imageCount; ++i) {
        const float distanceFromMiddle = std::abs(static_cast<float>(i) - static_cast<float>(middleIndex));
        effect->SetAlpha(i, isFadingIn ? 1 - distanceFromMiddle / static_cast<float>(middleIndex) : 0);
        co_yield Seconds{1 - effect->FadingSpeed};
      }
    if (imageCount == 0) co_return;
  }
}

float TemplatePointer::GetPointerHeight() const { return Position().y - Projection->Position().y; }

void TemplatePointer::SetProjectionOnSurface(const Vector3& position) {
  Projection->SetPosition(position);
  const float pointerHeight = GetPointerHeight();
  const bool isProjectionVisible = std::abs(pointerHeight) >= PROJECTION_VISIBILITY_THRESHOLD;
  for (SceneObject* projectionPart : {&*Projection, &*ProjectionLine, &ElevationText->Object()})
    projectionPart->SetActive(isProjectionVisible);
  if (!isProjectionVisible) return;
  const Vector3 lineCentre = (position + Position()) / 2.0f;
  ProjectionLine->SetPosition(lineCentre);
  ProjectionLine->SetLocalScale(
      {ProjectionLine->LocalScale().x, std::abs(pointerHeight), ProjectionLine->LocalScale().z});
  ElevationText->Object().SetPosition(lineCentre + RIGHT * ELEVATION_TEXT_OFFSET);
  ElevationText->SetText(NumberText(std::nearbyint(pointerHeight * 100) / 100) + "m");
}

void TemplatePointer::ShowFadeEffect(FadeDirection direction) {
  if (direction == std::exchange(_fadeEffectDirection, direction)) return;
  for (const auto& arrow : Arrows)
    if (arrow->IsFading()) arrow->StopFading();
  if (direction != FadeDirection::None) Arrows.at(static_cast<std::size_t>(direction) - 1)->Fading();
}

void TemplatePointer::SetHandleHighlighted(bool isHighlighted) {
  HeightHandleRenderer->OwnMaterial().SetMainColour(isHighlighted ? WHITE : HANDLE_COLOUR);
}

void TemplatePointer::LookAtCamera() {
  constexpr float MIN_CAMERA_DISTANCE = 0.3f;  // metres
  const SceneObject& camera = MainCamera();
  const Vector3 directionFromCamera = SkipY(Position() - camera.Position());
  if (glm::length(directionFromCamera) > MIN_CAMERA_DISTANCE)
    Object().SetRotation(LookRotation(directionFromCamera));
  else
    Object().SetEuler({0, camera.Heading(), 0});
  ElevationText->Object().SetRotation(Object().Rotation());
}

void BuildTemplatePointer(SceneObject& root) {
  auto& pointer = root.Add<TemplatePointer>();
  const auto scaledParts = SceneObject::Create("Elements", &root);
  scaledParts->Add<LinearScale>();
  AddShape(*scaledParts, "Dot", SphereMesh(), POINTER_COLOUR).Object().SetLocalScale(Vector3(0.06f));
  pointer.Arrows = {AddArrow(*scaledParts, "Left", -90), AddArrow(*scaledParts, "Right", 90),
                    AddArrow(*scaledParts, "Top", 0), AddArrow(*scaledParts, "Bottom", 180)};

  auto& heightHandle = AddShape(*scaledParts, "YAxis", SphereMesh(), HANDLE_COLOUR);
  heightHandle.Object().SetLocalPosition(UP * 0.22f);
  heightHandle.Object().SetLocalScale(Vector3(0.09f));
  auto& stem = AddShape(heightHandle.Object(), "Stem", CylinderMesh(), HANDLE_COLOUR);
  stem.Object().SetLocalPosition(UP * -1.2f);
  stem.Object().SetLocalScale({0.12f, 2, 0.12f});
  auto& touchCollider = heightHandle.Object().Add<SphereCollider>();
  touchCollider.Radius = 1;  // larger than the handle, so that it is easy to tap
  pointer.HeightHandle = &touchCollider;
  pointer.HeightHandleRenderer = &heightHandle;

  auto& groundMark = AddShape(root, "Projection", CylinderMesh(), POINTER_COLOUR.WithAlpha(0.5f));
  groundMark.Object().SetLocalScale({0.16f, 0.004f, 0.16f});
  pointer.Projection = &groundMark.Object();
  auto& heightLine = AddShape(root, "ProjectionLine", CylinderMesh(), POINTER_COLOUR);
  heightLine.Object().SetLocalScale({0.008f, 1, 0.008f});
  pointer.ProjectionLine = &heightLine.Object();
  auto& heightText = SceneObject::Create("Elevation", &root)->Add<TextRenderer>();
  heightText.SetFormat({.Size = 0.08f, .Alignment = TextAlignment::Left, .Tint = WHITE, .Wrap = false});
  pointer.ElevationText = &heightText;
}

void BuildArrowToObject(SceneObject& root) {
  constexpr float CHEVRON_TILT = -50;  // degrees; a horizontal chevron would be visible only from its edge
  for (int i = 0; i < 3; ++i) {
    SceneObject& chevron = AddShape(root, "Chevron", ChevronMesh(), POINTER_COLOUR).Object();
    chevron.SetLocalPosition({0, 0, static_cast<float>(i) * CHEVRON_SIZE / 3});
    chevron.SetLocalScale(Vector3(0.4f));
    chevron.SetLocalEuler({CHEVRON_TILT, 0, 0});
  }
}

}  // namespace plom
