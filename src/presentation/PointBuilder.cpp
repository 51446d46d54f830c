#include "PointBuilder.h"

#include "MeshLibraryProvider.h"
#include "Renderer.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

void AddPart(SceneObject& part, SceneObject& container, const char* name, const MaterialPtr& material,
             const Vector3& scale) {
  part.SetName(name);
  part.SetParent(&container, Keep::LocalPlacement);
  part.SetLocalScale(scale);
  part.Get<MeshRenderer>()->SetSharedMaterial(material);
}

}  // namespace

PointParts PointBuilder::CreatePoint(const ObjectPointDataViewModel& configuration, SceneObject& container,
                                     const MaterialPtr& material, float scaleFactor) {
  const auto width = static_cast<float>(configuration.BoundingBoxWidth.value_or(PointsConfig::DEFAULT_POINT_WIDTH));
  const auto height = static_cast<float>(configuration.BoundingBoxHeight.value_or(PointsConfig::DEFAULT_POINT_HEIGHT));
  PointParts parts;
  parts.Body = PointsConfig::CreateBoundingBox(configuration.BoundingBoxShape.value());
  AddPart(*parts.Body, container, "Body", material, Vector3(width, height, width) * scaleFactor);
  if (!configuration.EnclosedShape.empty())
    CreateEnclosedShape(configuration.EnclosedShape, *parts.Body, container, material);
  if (configuration.UndergroundConnectorDepth)
    parts.LowerPart =
        CreateUndergroundConnection(container, *configuration.UndergroundConnectorDepth, material, scaleFactor);
  return parts;
}

Ref<SceneObject> PointBuilder::CreateUndergroundConnection(SceneObject& container, double depth,
                                                           const MaterialPtr& material, float scaleFactor) {
  const auto connector = PointsConfig::CreateBoundingBox(Point3DShape::Cylinder);
  const auto connectorLength = static_cast<float>(depth);
  AddPart(*connector, container, "LowerPart", material,
          Vector3(BELOW_GROUND_CYLINDER_DIAMETER, connectorLength, BELOW_GROUND_CYLINDER_DIAMETER) * scaleFactor);
  connector->SetLocalPosition(-UP * connectorLength * scaleFactor);
  return connector;
}

void PointBuilder::CreateEnclosedShape(const std::string& name, SceneObject& body, SceneObject& container,
                                       const MaterialPtr& material) {
  constexpr float BODY_TO_SYMBOL_RATIO = 2.5f;
  const auto symbol = MeshLibraryProvider::CreateMeshObject(name);
  symbol->Get<MeshRenderer>()->SetSharedMaterial(std::make_shared<Material>(material->Shader()));
  const Vector3 bodySize = glm::abs(body.LocalScale());
  const float smallestSide = std::min({bodySize.x, bodySize.y, bodySize.z}),
              diagonal = glm::length(GetObjectBounds(*symbol).Size());
  symbol->SetLocalScale(symbol->LocalScale() / (diagonal / smallestSide * BODY_TO_SYMBOL_RATIO));
  symbol->Translate(GetObjectBounds(body).Centre() - GetObjectBounds(*symbol).Centre());
  symbol->SetParent(&container);
}

PointParts PointBuilder::CreateManhole(const ObjectPointDataViewModel& configuration, SceneObject& container,
                                       const MaterialPtr& material, float scaleFactor) {
  constexpr auto MODEL_HEIGHT = static_cast<float>(PointsConfig::DEFAULT_MANHOLE_HEIGHT);
  const Point3DShape shape = configuration.BoundingBoxShape.value();
  const auto width = static_cast<float>(configuration.BoundingBoxWidth.value_or(PointsConfig::DEFAULT_MANHOLE_WIDTH));
  const auto height =
      static_cast<float>(configuration.BoundingBoxHeight.value_or(PointsConfig::DEFAULT_MANHOLE_HEIGHT));
  const float yScale = height < 0 ? 1.0f : -1.0f;  // the model extends down; with a positive height it is mirrored

  PointParts parts;
  parts.Body = PointsConfig::CreateBoundingBox(shape);
  AddPart(*parts.Body, container, "Body", material, Vector3(width, yScale, width) * scaleFactor);
  if (std::abs(height) > MODEL_HEIGHT) {
    const Bounds bodyBounds = GetObjectBounds(*parts.Body);
    const float lowerPartScale = (-height - yScale * MODEL_HEIGHT) / MODEL_HEIGHT * scaleFactor;
    parts.LowerPart = PointsConfig::CreateManholeLowerPart(shape);
    AddPart(*parts.LowerPart, container, "LowerPart", material,
            {bodyBounds.Size().x, lowerPartScale, bodyBounds.Size().z});
    parts.LowerPart->SetPosition(bodyBounds.Centre() -
                                 UP * yScale * PointsConfig::MANHOLE_ORIGIN_MODEL_HALF_HEIGHT * scaleFactor);
  }
  return parts;
}

}  // namespace plom
