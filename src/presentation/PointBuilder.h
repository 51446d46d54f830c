// Makes the bodies of point objects and manholes from their data. Sizes in metres, times the scale factor.
#pragma once

#include "Material.h"
#include "PointsConfig.h"

namespace plom {

struct PointParts {
  Ref<SceneObject> Body;
  Ref<SceneObject> LowerPart;  // or none
};

struct PointBuilder {
  static constexpr float BELOW_GROUND_CYLINDER_DIAMETER = 0.035f;

  // Below the container, with a symbol inside and a connector down into the ground when the data asks for them.
  static PointParts CreatePoint(const ObjectPointDataViewModel& configuration, SceneObject& container,
                                const MaterialPtr& material, float scaleFactor);
  // A negative height reaches down from the container, a positive one up.
  static PointParts CreateManhole(const ObjectPointDataViewModel& configuration, SceneObject& container,
                                  const MaterialPtr& material, float scaleFactor);

 private:
  static Ref<SceneObject> CreateUndergroundConnection(SceneObject& container, double depth, const MaterialPtr& material,
                                                      float scaleFactor);
  static void CreateEnclosedShape(const std::string& name, SceneObject& body, SceneObject& container,
                                  const MaterialPtr& material);
};

struct ManholeParts {
  Ref<SceneObject> Body;
  Ref<SceneObject> Cover;
  Ref<SceneObject> LowerPart;        // or none
  Vector3 LowerPartToBodyOffset{0};  // the lower part is not placed yet
};

// Manholes that are described by their own kind of data: body, cover and, below or above half a metre, a lower part.
struct ObsoleteManholeBuilder {
  static constexpr double DEFAULT_DIAMETER = 0.6;
  static constexpr float MANHOLE_BODY_HEIGHT = 0.5f;

  // std::out_of_range for other shapes than Cylinder, Rectangle, ManholeSymmetric and ManholeAsymmetric.
  static ManholeParts Build(const ManholePointDataViewModel& data, const MaterialPtr& placemarkMaterial, float altitude,
                            float scaleFactor);
};

// Meshes that the records name as symbols: text files in resources/MeshLibrary/Meshes.
struct MeshLibraryProvider {
  // A new object. std::invalid_argument for a name that is no plain file name or has no file.
  static Ref<SceneObject> CreateMesh(const std::string& fileName);
  // Its picture, a PNG file in resources/MeshLibrary/Images, or the default where there is none.
  static TexturePtr GetMeshSpriteTemplate(const std::string& fileName);
  inline static TexturePtr DefaultMeshSprite;
};

}  // namespace plom
