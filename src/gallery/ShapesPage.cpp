#include "ShapesPage.h"

#include "PointBuilder.h"
#include "Renderer.h"
#include "Text.h"
#include "Text3d.h"

namespace plom {

void BuildShapesPage(SceneObject& root) {
  constexpr int COLUMNS = 5;
  constexpr float SHAPE_SPACING = 1.6f, CAMERA_DISTANCE = 17, LOWEST_ROW_HEIGHT = -5;  // metres
  const auto material = std::make_shared<Material>();
  material->SetMainColour({0.35f, 0.6f, 0.85f, 1});
  int cellIndex = 0;
  for (int i = 0; i <= static_cast<int>(Point3DShape::ManholeBoxType1); ++i) {
    const auto shape = static_cast<Point3DShape>(i);
    if (shape == Point3DShape::ManholeSymmetric || shape == Point3DShape::ManholeAsymmetric) continue;
    const auto object = SceneObject::Create(std::string(ToText(shape)), &root);
    const int row = cellIndex / COLUMNS, column = cellIndex % COLUMNS;
    object->SetPosition({static_cast<float>(column - COLUMNS / 2) * SHAPE_SPACING,
                         LOWEST_ROW_HEIGHT + static_cast<float>(5 - row) * SHAPE_SPACING, CAMERA_DISTANCE});
    object->SetEuler({-15, 25, 0});
    ++cellIndex;
    const auto body = SceneObject::Create("Body", &*object);
    body->Add<MeshRenderer>().SetSharedMesh(PointsConfig::ShapeMesh(shape));
    body->Get<MeshRenderer>()->SetSharedMaterial(material);
    if (PointsConfig::IsManhole(shape)) {
      body->SetLocalScale(Vector3(0.7f));
      body->SetLocalPosition({0, 1, 0});
    }
    const auto label = SceneObject::Create("Name", &root);
    label->SetPosition(object->Position() + Vector3(0, -0.2f, -0.6f));
    auto& text = label->Add<TextRenderer>();
    text.SetFormat({.Size = 0.18f, .Alignment = TextAlignment::Centre, .Wrap = false});
    text.SetText(Replace(std::string(ToText(shape)), "Manhole", ""));
  }
}

}  // namespace plom
