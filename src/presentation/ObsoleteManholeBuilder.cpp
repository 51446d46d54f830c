/*
 * Assembles a manhole from scaled ready-made models: a body, a cover and, for a long manhole with
 * a neck, a cylinder that continues the body. The sign of altitude decides whether the body
 * extends up or down. The shape is checked before anything is created. The body must be scaled
 * before the lower part is made, which takes its width and offset from the body's bounds.
 */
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

  MaterialPtr bodyMaterial = placemarkMaterial;
  if (data.DefaultMaterial) {
    // A new material, because the texture would otherwise also appear on the cover, which keeps
    // placemarkMaterial.
    bodyMaterial = std::make_shared<Material>(placemarkMaterial->Shader());
    bodyMaterial->SetMainTexture(PointsConfig::ManholeTexture(isRound));
  }
  // Bodies with a neck are always 0.5 m high. If the manhole is longer, the lower part adds the remaining length.
  const Point3DShape bodyShape = hasNoNeck                                      ? data.Shape
                                 : data.Shape == Point3DShape::ManholeSymmetric ? Point3DShape::ManholeSymmetricType2
                                                                                : Point3DShape::ManholeAsymmetricType2;
  const auto diameter = static_cast<float>(data.Diameter.value_or(DEFAULT_DIAMETER));
  const float verticalSign = altitude >= 0 ? 1.0f : -1.0f;
  constexpr auto MODEL_HEIGHT = static_cast<float>(PointsConfig::DEFAULT_MANHOLE_HEIGHT);

  ManholeParts parts;
  parts.Body = PointsConfig::CreateBoundingBox(bodyShape);
  parts.Body->SetName("Body");
  parts.Body->Get<MeshRenderer>()->SetSharedMaterial(bodyMaterial);
  // Without a neck, the body takes the whole length: for an altitude of -2, the scale is -2. With
  // a neck, the sign is reversed and the height is fixed.
  const float bodyHeightScale = hasNoNeck ? altitude : -verticalSign * MANHOLE_BODY_HEIGHT / MODEL_HEIGHT;
  parts.Body->SetLocalScale(Vector3(diameter, bodyHeightScale, diameter) * scaleFactor);

  if (!hasNoNeck && std::abs(altitude) > MANHOLE_BODY_HEIGHT) {
    const Bounds bodyBounds = GetObjectBounds(*parts.Body);
    parts.LowerPart = PointsConfig::CreateBoundingBox(Point3DShape::Cylinder);
    parts.LowerPart->SetName("LowerPart");
    parts.LowerPart->Get<MeshRenderer>()->SetSharedMaterial(bodyMaterial);
    // The bounds already include scaleFactor, so only the height is multiplied by it. An altitude
    // of -2 leaves -2 + 0.5 = -1.5 for this part.
    parts.LowerPart->SetLocalScale(
        {bodyBounds.Size().x, (altitude - verticalSign * MANHOLE_BODY_HEIGHT) * scaleFactor, bodyBounds.Size().z});
    // Half the body's height from its centre is its far end: 0.25 m below the centre for a
    // negative altitude and a scaleFactor of 1.
    parts.LowerPartToBodyOffset = bodyBounds.Centre() + UP * verticalSign * MANHOLE_BODY_HEIGHT / 2.0f * scaleFactor;
  }

  const float coverThickness = isRound ? 0.02f : 0.01f;
  parts.Cover = PointsConfig::CreateManholeCover(isRound);
  parts.Cover->Get<MeshRenderer>()->SetSharedMaterial(placemarkMaterial);
  parts.Cover->SetLocalScale(Vector3(diameter, coverThickness, diameter) * scaleFactor);
  return parts;
}

}  // namespace plom
