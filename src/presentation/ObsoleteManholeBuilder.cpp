#include "ObsoleteManholeBuilder.h"

#include "Renderer.h"
#include "SceneExtensions.h"

namespace plom {

ManholeParts ObsoleteManholeBuilder::Build(const ManholePointDataViewModel& data, const MaterialPtr& placemarkMaterial,
                                           float altitude, float scaleFactor) {
  const bool hasNoNeck = data.Shape == Point3DShape::Cylinder || data.Shape == Point3DShape::Rectangle;
  const bool isRound = data.Shape != Point3DShape::Rectangle;
  if (!hasNoNeck && data.Shape != Point3DShape::ManholeSymmetric && data.Shape != Point3DShape::ManholeAsymmetric)
    throw std::out_of_range("There is no manhole of the shape " + std::string(ToText(data.Shape)) + ".");

  MaterialPtr material = placemarkMaterial;
  if (data.DefaultMaterial) {
    material = std::make_shared<Material>(placemarkMaterial->Shader());
    material->SetMainTexture(PointsConfig::ManholeTexture(isRound));
  }
  // A body with a neck is 0.5 m long. The lower part adds the remaining length.
  const Point3DShape body = hasNoNeck                                      ? data.Shape
                            : data.Shape == Point3DShape::ManholeSymmetric ? Point3DShape::ManholeSymmetricType2
                                                                           : Point3DShape::ManholeAsymmetricType2;
  const auto diameter = static_cast<float>(data.Diameter.value_or(DEFAULT_DIAMETER));
  const float upOrDown = altitude >= 0 ? 1.0f : -1.0f;
  constexpr auto HANGING_MODEL_HEIGHT = static_cast<float>(PointsConfig::DEFAULT_MANHOLE_HEIGHT);

  ManholeParts parts;
  parts.Body = PointsConfig::CreateBoundingBox(body);
  parts.Body->SetName("Body");
  parts.Body->Get<MeshRenderer>()->SetSharedMaterial(material);
  const float bodyScale = hasNoNeck ? altitude : -upOrDown * MANHOLE_BODY_HEIGHT / HANGING_MODEL_HEIGHT;
  parts.Body->SetLocalScale(Vector3(diameter, bodyScale, diameter) * scaleFactor);

  if (!hasNoNeck && std::abs(altitude) > MANHOLE_BODY_HEIGHT) {
    const Bounds bounds = GetObjectBounds(*parts.Body);
    parts.LowerPart = PointsConfig::CreateBoundingBox(Point3DShape::Cylinder);
    parts.LowerPart->SetName("LowerPart");
    parts.LowerPart->Get<MeshRenderer>()->SetSharedMaterial(material);
    parts.LowerPart->SetLocalScale(
        {bounds.Size().x, (altitude - upOrDown * MANHOLE_BODY_HEIGHT) * scaleFactor, bounds.Size().z});
    parts.LowerPartToBodyOffset = bounds.Centre() + UP * upOrDown * MANHOLE_BODY_HEIGHT / 2.0f * scaleFactor;
  }

  const float coverThickness = isRound ? 0.02f : 0.01f;
  parts.Cover = PointsConfig::CreateManholeCover(isRound);
  parts.Cover->Get<MeshRenderer>()->SetSharedMaterial(placemarkMaterial);
  parts.Cover->SetLocalScale(Vector3(diameter, coverThickness, diameter) * scaleFactor);
  return parts;
}

}  // namespace plom
