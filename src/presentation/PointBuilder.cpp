#include "PointBuilder.h"

#include <sstream>

#include "Files.h"
#include "Graphics.h"
#include "Rays.h"
#include "Renderer.h"
#include "SceneExtensions.h"
#include "SymbolsCache.h"
#include "Text.h"

namespace plom {
namespace {

void Finish(SceneObject& part, SceneObject& container, const char* name, const MaterialPtr& material,
            const Vector3& scale) {
  part.SetName(name);
  part.SetParent(&container, Keep::LocalPlacement);
  part.SetLocalScale(scale);
  part.Get<MeshRenderer>()->SetSharedMaterial(material);
}

// Records come from outside: their names must not lead out of the folder.
bool IsPlainName(const std::string& fileName) {
  return fileName.find_first_of("/\\") == std::string::npos && !fileName.starts_with('.');
}

// Vertices ("v X Y Z") and clockwise faces ("f A B C …") of a text file.
MeshData ReadMesh(const std::string& text) {
  std::vector<Vector3> vertices;
  MeshData mesh;
  for (const std::string& line : Split(text, '\n')) {
    std::istringstream words(line);
    std::string command;
    words >> command;
    if (command == "v") {
      Vector3 vertex;
      words >> vertex.x >> vertex.y >> vertex.z;
      vertices.push_back(vertex);
    } else if (command == "f") {
      std::vector<std::size_t> corners;
      for (std::size_t corner; words >> corner;) corners.push_back(corner - 1);
      for (std::size_t i = 1; i + 1 < corners.size(); ++i)
        for (const std::size_t corner : {corners[0], corners[i], corners[i + 1]}) {
          mesh.Indices().push_back(static_cast<std::uint32_t>(mesh.Positions.size()));
          mesh.Positions.push_back(vertices.at(corner));
        }
    }
  }
  mesh.RecalculateNormals();
  return mesh;
}

}  // namespace

PointParts PointBuilder::CreatePoint(const ObjectPointDataViewModel& configuration, SceneObject& container,
                                     const MaterialPtr& material, float scaleFactor) {
  const auto width = static_cast<float>(configuration.BoundingBoxWidth.value_or(PointsConfig::DEFAULT_POINT_WIDTH));
  const auto height = static_cast<float>(configuration.BoundingBoxHeight.value_or(PointsConfig::DEFAULT_POINT_HEIGHT));
  PointParts parts;
  parts.Body = PointsConfig::CreateBoundingBox(configuration.BoundingBoxShape.value());
  Finish(*parts.Body, container, "Body", material, Vector3(width, height, width) * scaleFactor);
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
  const auto length = static_cast<float>(depth);
  Finish(*connector, container, "LowerPart", material,
         Vector3(BELOW_GROUND_CYLINDER_DIAMETER, length, BELOW_GROUND_CYLINDER_DIAMETER) * scaleFactor);
  connector->SetLocalPosition(-UP * length * scaleFactor);
  return connector;
}

void PointBuilder::CreateEnclosedShape(const std::string& name, SceneObject& body, SceneObject& container,
                                       const MaterialPtr& material) {
  constexpr float DIAGONALS_IN_BODY = 2.5f;
  const auto symbol = MeshLibraryProvider::CreateMesh(name);
  symbol->Get<MeshRenderer>()->SetSharedMaterial(std::make_shared<Material>(material->Shader()));
  const Vector3 scale = glm::abs(body.LocalScale());
  const float room = std::min({scale.x, scale.y, scale.z}), diagonal = glm::length(GetObjectBounds(*symbol).Size());
  symbol->SetLocalScale(symbol->LocalScale() / (diagonal / room * DIAGONALS_IN_BODY));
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
  const float down = height < 0 ? 1.0f : -1.0f;  // the model hangs; upwards it is mirrored

  PointParts parts;
  parts.Body = PointsConfig::CreateBoundingBox(shape);
  Finish(*parts.Body, container, "Body", material, Vector3(width, down, width) * scaleFactor);
  if (std::abs(height) > MODEL_HEIGHT) {
    const Bounds body = GetObjectBounds(*parts.Body);
    const float rest = (-height - down * MODEL_HEIGHT) / MODEL_HEIGHT * scaleFactor;
    parts.LowerPart = PointsConfig::CreateManholeLowerPart(shape);
    Finish(*parts.LowerPart, container, "LowerPart", material, {body.Size().x, rest, body.Size().z});
    parts.LowerPart->SetPosition(body.Centre() -
                                 UP * down * PointsConfig::MANHOLE_ORIGIN_MODEL_HALF_HEIGHT * scaleFactor);
  }
  return parts;
}

ManholeParts ObsoleteManholeBuilder::Build(const ManholePointDataViewModel& data, const MaterialPtr& placemarkMaterial,
                                           float altitude, float scaleFactor) {
  const bool isPlain = data.Shape == Point3DShape::Cylinder || data.Shape == Point3DShape::Rectangle;
  const bool isRound = data.Shape != Point3DShape::Rectangle;
  if (!isPlain && data.Shape != Point3DShape::ManholeSymmetric && data.Shape != Point3DShape::ManholeAsymmetric)
    throw std::out_of_range("There is no manhole of the shape " + std::string(ToText(data.Shape)) + ".");

  MaterialPtr material = placemarkMaterial;
  if (data.DefaultMaterial) {
    material = std::make_shared<Material>(placemarkMaterial->Shader());
    material->SetMainTexture(PointsConfig::ManholeTexture(isRound));
  }
  // Bodies with a neck reach half a metre; their lower part does the rest.
  const Point3DShape body = isPlain                                        ? data.Shape
                            : data.Shape == Point3DShape::ManholeSymmetric ? Point3DShape::ManholeSymmetricType2
                                                                           : Point3DShape::ManholeAsymmetricType2;
  const auto diameter = static_cast<float>(data.Diameter.value_or(DEFAULT_DIAMETER));
  const float up = altitude >= 0 ? 1.0f : -1.0f;
  constexpr auto HANGING_MODEL_HEIGHT = static_cast<float>(PointsConfig::DEFAULT_MANHOLE_HEIGHT);

  ManholeParts parts;
  parts.Body = PointsConfig::CreateBoundingBox(body);
  parts.Body->SetName("Body");
  parts.Body->Get<MeshRenderer>()->SetSharedMaterial(material);
  const float bodyScale = isPlain ? altitude : -up * MANHOLE_BODY_HEIGHT / HANGING_MODEL_HEIGHT;
  parts.Body->SetLocalScale(Vector3(diameter, bodyScale, diameter) * scaleFactor);

  if (!isPlain && std::abs(altitude) > MANHOLE_BODY_HEIGHT) {
    const Bounds bounds = GetObjectBounds(*parts.Body);
    parts.LowerPart = PointsConfig::CreateBoundingBox(Point3DShape::Cylinder);
    parts.LowerPart->SetName("LowerPart");
    parts.LowerPart->Get<MeshRenderer>()->SetSharedMaterial(material);
    parts.LowerPart->SetLocalScale(
        {bounds.Size().x, (altitude - up * MANHOLE_BODY_HEIGHT) * scaleFactor, bounds.Size().z});
    parts.LowerPartToBodyOffset = bounds.Centre() + UP * up * MANHOLE_BODY_HEIGHT / 2.0f * scaleFactor;
  }

  const float coverThickness = isRound ? 0.02f : 0.01f;
  parts.Cover = PointsConfig::CreateManholeCover(isRound);
  parts.Cover->Get<MeshRenderer>()->SetSharedMaterial(placemarkMaterial);
  parts.Cover->SetLocalScale(Vector3(diameter, coverThickness, diameter) * scaleFactor);
  return parts;
}

TexturePtr MeshLibraryProvider::GetMeshSpriteTemplate(const std::string& fileName) {
  const auto path = ResourceFolder() / "MeshLibrary" / "Images" / (fileName + ".png");
  const TexturePtr picture = IsPlainName(fileName) && std::filesystem::exists(path) ? LoadPNG(path) : nullptr;
  return picture ? picture : DefaultMeshSprite;
}

Ref<SceneObject> MeshLibraryProvider::CreateMesh(const std::string& fileName) {
  const auto path = ResourceFolder() / "MeshLibrary" / "Meshes" / (fileName + ".obj");
  if (!IsPlainName(fileName) || !std::filesystem::exists(path))
    throw std::invalid_argument("File with name '" + fileName + "' does not exist.");
  static std::map<std::string, MeshPtr> meshes;
  MeshPtr& mesh = meshes[fileName];
  if (!mesh) mesh = std::make_shared<Mesh>(ReadMesh(ReadFile(path)));
  auto object = SceneObject::Create(fileName);
  object->Add<MeshRenderer>().SetSharedMesh(mesh);
  object->Add<MeshCollider>();
  return object;
}

}  // namespace plom
