/*
 * Builds the meshes of point objects and manholes as children of a container that the caller
 * supplies. Both public methods make a body, add further parts if the data calls for them, and
 * return the body and the lower part. The body is scaled before anything is fitted to it, because
 * the symbol and the lower part of a manhole take their size and place from it.
 */
#include "PointBuilder.h"

#include "MeshLibraryProvider.h"
#include "Renderer.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

void AddPart(SceneObject& part, SceneObject& container, const char* name, const MaterialPtr& material,
             const Vector3& scale) {
  part.SetName(name);
  // Keeping the local placement lets the part follow the container's position; callers that need
  // an offset set it afterwards.
  part.SetParent(&container, Keep::LocalPlacement);
  part.SetLocalScale(scale);
  part.Get<MeshRenderer>()->SetSharedMaterial(material);
}

}  // namespace

PointParts PointBuilder::CreatePoint(const ObjectPointDataViewModel& pointData, SceneObject& container,
                                     const MaterialPtr& material, float scaleFactor) {
  const auto width = static_cast<float>(pointData.BoundingBoxWidth.value_or(PointsConfig::DEFAULT_POINT_WIDTH));
  const auto height = static_cast<float>(pointData.BoundingBoxHeight.value_or(PointsConfig::DEFAULT_POINT_HEIGHT));
  PointParts parts;
  // value() throws if the data has no shape, so the caller must check for one first.
  parts.Body = PointsConfig::CreateBoundingBox(pointData.BoundingBoxShape.value());
  AddPart(*parts.Body, container, "Body", material, Vector3(width, height, width) * scaleFactor);
  if (!pointData.EnclosedShape.empty()) CreateEnclosedShape(pointData.EnclosedShape, *parts.Body, container, material);
  if (pointData.UndergroundConnectorDepth)
    parts.LowerPart =
        CreateUndergroundConnection(container, *pointData.UndergroundConnectorDepth, material, scaleFactor);
  return parts;
}

Ref<SceneObject> PointBuilder::CreateUndergroundConnection(SceneObject& container, double depth,
                                                           const MaterialPtr& material, float scaleFactor) {
  const auto connector = PointsConfig::CreateBoundingBox(Point3DShape::Cylinder);
  const auto connectorLength = static_cast<float>(depth);
  AddPart(*connector, container, "LowerPart", material,
          Vector3(BELOW_GROUND_CYLINDER_DIAMETER, connectorLength, BELOW_GROUND_CYLINDER_DIAMETER) * scaleFactor);
  // The connector moves down by its scaled length: with depth 2 and scale factor 1, its y scale is
  // 2 and its local y is -2.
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
  // Makes the symbol's diagonal 2.5 times smaller than the body's smallest side. With a side of
  // 0.5 and a diagonal of 2, the divisor is 2 / 0.5 * 2.5 = 10, and the diagonal becomes 0.2.
  symbol->SetLocalScale(symbol->LocalScale() / (diagonal / smallestSide * BODY_TO_SYMBOL_RATIO));
  // The centres are compared after scaling, as scaling can move the centre of a symbol whose
  // origin lies elsewhere.
  symbol->Translate(GetObjectBounds(body).Centre() - GetObjectBounds(*symbol).Centre());
  symbol->SetParent(&container);
}

PointParts PointBuilder::CreateManhole(const ObjectPointDataViewModel& manholeData, SceneObject& container,
                                       const MaterialPtr& material, float scaleFactor) {
  constexpr auto MODEL_HEIGHT = static_cast<float>(PointsConfig::DEFAULT_MANHOLE_HEIGHT);
  const Point3DShape shape = manholeData.BoundingBoxShape.value();
  const auto manholeWidth =
      static_cast<float>(manholeData.BoundingBoxWidth.value_or(PointsConfig::DEFAULT_MANHOLE_WIDTH));
  const auto manholeHeight =
      static_cast<float>(manholeData.BoundingBoxHeight.value_or(PointsConfig::DEFAULT_MANHOLE_HEIGHT));
  // The model extends down. If the manhole's height is positive, the model is mirrored.
  const float yScale = manholeHeight < 0 ? 1.0f : -1.0f;

  PointParts parts;
  parts.Body = PointsConfig::CreateBoundingBox(shape);
  AddPart(*parts.Body, container, "Body", material, Vector3(manholeWidth, yScale, manholeWidth) * scaleFactor);
  if (std::abs(manholeHeight) > MODEL_HEIGHT) {
    const Bounds bodyBounds = GetObjectBounds(*parts.Body);
    // This is the remaining length, counted in model heights. Were the model 1 m high, a height of
    // -3 would give (3 - 1) / 1 = 2 and a height of 3 would give -2, so the lower part is mirrored
    // together with the body.
    const float lowerPartScale = (-manholeHeight - yScale * MODEL_HEIGHT) / MODEL_HEIGHT * scaleFactor;
    parts.LowerPart = PointsConfig::CreateManholeLowerPart(shape);
    // The bounds already contain the scale factor, so it is not applied to the width again.
    AddPart(*parts.LowerPart, container, "LowerPart", material,
            {bodyBounds.Size().x, lowerPartScale, bodyBounds.Size().z});
    parts.LowerPart->SetPosition(bodyBounds.Centre() -
                                 UP * yScale * PointsConfig::MANHOLE_ORIGIN_MODEL_HALF_HEIGHT * scaleFactor);
  }
  return parts;
}

}  // namespace plom
