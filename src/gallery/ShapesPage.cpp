/*
 * Lays out a model and a name label for each shape that it does not skip, as a grid in front of
 * the camera. The models share one material, so a change to its colour shows on all of them.
 */
#include "ShapesPage.h"

#include "PointBuilder.h"
#include "Renderer.h"
#include "Text.h"
#include "Text3d.h"

namespace plom {

void BuildShapesPage(SceneObject& root) {
  constexpr int COLUMN_COUNT = 5;
  constexpr float SHAPE_SPACING = 1.6f, CAMERA_DISTANCE = 17, HIGHEST_ROW_HEIGHT = 3;  // metres
  const auto material = std::make_shared<Material>();
  material->SetMainColour({0.35f, 0.6f, 0.85f, 1});
  int cellIndex = 0;
  for (const auto& [shape, shapeName] : EnumEntries<Point3DShape>()) {
    if (shape == Point3DShape::ManholeSymmetric || shape == Point3DShape::ManholeAsymmetric) continue;
    const auto shapeObject = SceneObject::Create(std::string(shapeName), &root);
    // Skipped shapes do not advance the index, so the grid has no gaps. Cell 7 gets row 1 and
    // column 2, which gives x = (2 - 2) * 1.6 = 0 and y = 3 - 1.6 = 1.4.
    const int row = cellIndex / COLUMN_COUNT, column = cellIndex % COLUMN_COUNT;
    shapeObject->SetPosition({static_cast<float>(column - COLUMN_COUNT / 2) * SHAPE_SPACING,
                              HIGHEST_ROW_HEIGHT - static_cast<float>(row) * SHAPE_SPACING, CAMERA_DISTANCE});
    shapeObject->SetEuler({-15, 25, 0});
    ++cellIndex;
    const auto body = SceneObject::Create("Body", &*shapeObject);
    body->Add<MeshRenderer>().SetSharedMesh(PointsConfig::ShapeMesh(shape));
    body->Get<MeshRenderer>()->SetSharedMaterial(material);
    if (PointsConfig::IsManhole(shape)) {
      body->SetLocalScale(Vector3(0.7f));
      body->SetLocalPosition({0, 1, 0});
    }
    // The label belongs to the root and not to the shape, so the shape's tilt does not turn the
    // text.
    const auto nameLabel = SceneObject::Create("Name", &root);
    nameLabel->SetPosition(shapeObject->Position() + Vector3(0, -0.2f, -0.6f));
    auto& text = nameLabel->Add<TextRenderer>();
    text.SetFormat({.Size = 0.18f, .Alignment = TextAlignment::Centre, .Wrap = false});
    text.SetText(Replace(std::string(shapeName), "Manhole", ""));
  }
}

}  // namespace plom
