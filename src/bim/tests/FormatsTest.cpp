// Tests how the converters read valid and invalid files.
#include <gtest/gtest.h>

#include "BimModelsMaterialsManager.h"
#include "DemoBuilding.h"
#include "EngineLog.h"
#include "MeshBuilder.h"
#include "MeshConverters.h"
#include "NodeTexture.h"
#include "Renderer.h"
#include "TestRig.h"

namespace plom {
namespace {

BytesPtr ToBytesPtr(std::string bytes) { return std::make_shared<const std::string>(std::move(bytes)); }

// Writes the value as it lies in memory, so T must be trivially copyable. For example,
// std::array{3, 1} adds eight bytes: two 32-bit integers without anything between them.
template <class T>
void Append(std::string& bytes, const T& value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof(value));
}

BimNodeViewModel CreateNode(BimNodeType type, bool isInteractive = true) {
  BimNodeViewModel node;
  node.Type = type;
  node.IsInteractive = isInteractive;
  // I3S nodes describe their texture in the metadata. Tests that pass no texture reset the
  // metadata of such a node.
  if (type == BimNodeType::I3sMesh)
    node.Metadata = FromJson<BimNodeMetadataViewModel>(
        R"({"NodeType":0,"MaterialDefinitions":{"VertexRegions":true},"TextureDefinitions":{"Image":{"Size":256}}})");
  return node;
}

// Runs the conversions one after the other on the calling thread. An exception of a converter
// reaches the test, on which the tests of invalid files rely. An empty texture string means that
// the node has no texture.
std::vector<ConvertedChunk> ConvertFile(const BimNodeViewModel& node, std::string mesh, std::string texture = {}) {
  const I3sMeshConverter i3sConverter;
  const IModelConverter iModelConverter;
  const GlbModelConverter glbConverter;
  // The node's type is the index into this array, so the order must be that of BimNodeType.
  const BaseBinConverter* converters[]{&i3sConverter, &iModelConverter, &glbConverter};
  const NodeResources resources{ToBytesPtr(std::move(mesh)),
                                texture.empty() ? nullptr : ToBytesPtr(std::move(texture))};
  std::vector<ConvertedChunk> chunks;
  for (const auto& convertChunk : converters[static_cast<int>(node.Type)]->CreateConversions(node, resources))
    chunks.push_back(convertChunk());
  return chunks;
}

// Checks an element of the demo building. It must have the same shape in each file format, but the building in glTF
// files is rotated by 180°.
void ExpectElement(const MeshData& shape, const DemoBuilding::Element& element, bool isRotatedBy180) {
  std::size_t triangleCount = 0;
  // The bounds start inside out, so that the first vertex sets both corners.
  Bounds bounds{Vector3(1e9f), Vector3(-1e9f)};
  for (const Submesh& submesh : shape.Submeshes)
    for (std::size_t i = 0; i + 2 < submesh.Indices.size(); i += 3, ++triangleCount) {
      const auto a = submesh.Indices[i], b = submesh.Indices[i + 1], c = submesh.Indices[i + 2];
      const auto& positions = shape.Positions;
      // The vertices of each triangle must be clockwise, seen from the side to which its normals point.
      const Vector3 triangleNormal = glm::cross(positions[b] - positions[a], positions[c] - positions[a]);
      // A triangle without an area has no direction that could be compared with its normals.
      if (glm::length(triangleNormal) > 1e-6f) {
        EXPECT_GT(glm::dot(triangleNormal, shape.Normals[a] + shape.Normals[b]), 0);
      }
      for (const auto vertex : {a, b, c}) bounds.Include(positions[vertex]);
    }
  EXPECT_EQ(triangleCount, element.Shape.Indices().size() / 3);
  Bounds expectedBounds{Vector3(1e9f), Vector3(-1e9f)};
  // The building's z axis points up, the scene's y axis does. The point (1, 2, 3) is expected at
  // (1, 3, 2), or at (-1, 3, -2) if it is rotated around the vertical axis. Only the bounds are
  // compared, so the order of the vertices is free.
  for (const Vector3& position : element.Shape.Positions)
    expectedBounds.Include(isRotatedBy180 ? Vector3(-position.x, position.z, -position.y)
                                          : Vector3(position.x, position.z, position.y));
  EXPECT_TRUE(NearlyEqual(bounds.Minimum, expectedBounds.Minimum));
  EXPECT_TRUE(NearlyEqual(bounds.Maximum, expectedBounds.Maximum));
}

TexturePtr MainTextureOf(const MaterialDescription& description) {
  return description.Map(TextureMapType::Main).Texture;
}

// Runs its test once for each kind of compression that is listed below.
class CompressedBuilding : public testing::TestWithParam<GlbWriter::Compression> {};

TEST_P(CompressedBuilding, HasAllShapesAndMaterials) {
  const DemoBuilding building(2);
  const auto chunks = ConvertFile(CreateNode(BimNodeType::GlbModel), building.CreateGlb(GetParam()));
  ASSERT_EQ(chunks.size(), 1u);
  ASSERT_EQ(chunks[0].size(), building.Elements().size());
  for (const ConvertedMesh& part : chunks[0]) {
    SCOPED_TRACE(part.ElementId);
    // The element's ID is its index in the building, written as a decimal number. This connects a
    // converted part with its original, whatever the order of the parts.
    const DemoBuilding::Element& element = building.Elements().at(std::stoul(part.ElementId));
    ExpectElement(part.Shape->Data(), element, true);

    using enum DemoBuilding::Finish;
    ASSERT_EQ(part.SubmeshMaterials.size(), 1u);
    // Steel and glass have no texture; the other finishes must have one.
    EXPECT_EQ(MainTextureOf(part.SubmeshMaterials[0]) != nullptr, element.Surface != Steel && element.Surface != Glass);
    if (element.Surface == Glass) {
      EXPECT_NEAR(part.SubmeshMaterials[0].Tint.A, 0.35f, 0.01f);
    }
  }
}
// Quantized is not in this list. Its own tests are further below, with shapes whose exact vertices
// are known.
INSTANTIATE_TEST_SUITE_P(Formats, CompressedBuilding,
                         testing::Values(GlbWriter::Compression::None, GlbWriter::Compression::Views,
                                         GlbWriter::Compression::Meshes));

TEST(Formats, AllFormatsGiveTheSameShapes) {
  const DemoBuilding building(2);
  const auto i3sChunks =
      ConvertFile(CreateNode(BimNodeType::I3sMesh), building.CreateI3sMesh(), building.CreateI3sTexture());
  // Although this file is written without normals, ExpectElement() reads normals from the result.
  // The converter must therefore calculate them, and they must agree with the order of the
  // vertices.
  const auto i3sChunksWithoutNormals =
      ConvertFile(CreateNode(BimNodeType::I3sMesh), building.CreateI3sMesh(false), building.CreateI3sTexture());
  const auto iModelChunks = ConvertFile(CreateNode(BimNodeType::IModel), building.CreateIModel());
  const std::size_t elementCount = building.Elements().size();
  // Interactive nodes give one chunk for each element. The loop uses the element's number as an
  // index, so it can't start if a chunk is missing.
  ASSERT_EQ(i3sChunks.size(), elementCount);
  ASSERT_EQ(iModelChunks.size(), elementCount);
  for (std::size_t elementId = 0; elementId < elementCount; ++elementId) {
    const DemoBuilding::Element& element = building.Elements()[elementId];
    SCOPED_TRACE(element.Name + " " + std::to_string(elementId));
    EXPECT_EQ(i3sChunks[elementId][0].ElementId, std::to_string(elementId));
    EXPECT_EQ(iModelChunks[elementId][0].ElementId, std::to_string(elementId));
    ExpectElement(i3sChunks[elementId][0].Shape->Data(), element, false);
    ExpectElement(i3sChunksWithoutNormals.at(elementId)[0].Shape->Data(), element, false);
    ExpectElement(iModelChunks[elementId][0].Shape->Data(), element, false);
    ASSERT_EQ(i3sChunks[elementId][0].SubmeshMaterials.size(), 1u);
    EXPECT_EQ(MainTextureOf(i3sChunks[elementId][0].SubmeshMaterials[0])->Width(), 128);
    // In an iModel, the transparency of glass is in the colours of the vertices. In the glTF files
    // above, it is in the material's tint.
    if (element.Surface == DemoBuilding::Finish::Glass) {
      EXPECT_NEAR(iModelChunks[elementId][0].Shape->Data().Colours[0].A, 0.35f, 0.01f);
    }
  }
  // Without interaction, the elements needn't stay apart, so they come as one mesh. It has three
  // vertices for each triangle, as none are shared.
  const auto nonInteractiveChunks =
      ConvertFile(CreateNode(BimNodeType::I3sMesh, false), building.CreateI3sMesh(), building.CreateI3sTexture());
  ASSERT_EQ(nonInteractiveChunks.size(), 1u);
  EXPECT_EQ(nonInteractiveChunks[0][0].Shape->Data().Positions.size(), 3 * building.TriangleCount());
  // One submesh for each of the four texture regions, and one for the glass.
  EXPECT_EQ(nonInteractiveChunks[0][0].Shape->Data().Submeshes.size(), 5u);
}

// Returns an I3S file with one triangle and one element, which uses the triangles from firstTriangle to lastTriangle.
std::string SmallI3s(std::int32_t firstTriangle = 0, std::int32_t lastTriangle = 0) {
  std::string fileBytes;
  // The header has the number of vertices and the number of elements. Then come 36 bytes for each
  // vertex, sorted by kind: positions (12), normals (12), texture coordinates (8) and colours (4).
  // The element's 64-bit ID and its range of triangles, which includes the last one, complete the
  // 132 bytes.
  Append(fileBytes, std::array{3, 1});
  for (int i = 0; i < 3; ++i) Append(fileBytes, Vector3(1 + i, 2, 3));
  for (int i = 0; i < 3; ++i) Append(fileBytes, Vector3(0, 0, 1));
  for (int i = 0; i < 3; ++i) Append(fileBytes, Vector2(0.25f, 0.25f));
  for (int i = 0; i < 3; ++i) Append(fileBytes, std::array<std::uint8_t, 4>{255, 0, 51, 255});
  Append(fileBytes, std::int64_t{77});
  Append(fileBytes, std::array{firstTriangle, lastTriangle});
  return fileBytes;
}

// Returns an iModel file with one triangle. The default size of 168 bytes counts the size field
// itself: 4 for the size, 8 for the ID, 4 for the colour, 8 for the two counts, 12 for the
// indices, 72 for positions in double precision, 36 for normals and 24 for texture coordinates.
// Other arguments make the header contradict the data, which doesn't change with them.
std::string SmallIModel(std::int32_t chunkSize = 168, std::int32_t indexCount = 3, std::int32_t vertexCount = 3,
                        std::int32_t lastIndex = 2) {
  std::string fileBytes;
  Append(fileBytes, chunkSize);
  Append(fileBytes, std::int64_t{-5});
  Append(fileBytes, std::array<std::uint8_t, 4>{0, 0, 255, 255});
  Append(fileBytes, std::array{indexCount, vertexCount});
  Append(fileBytes, std::array{0, 1, lastIndex});
  for (int i = 0; i < 3; ++i) Append(fileBytes, glm::dvec3(1, 2 + i, 3));
  for (int i = 0; i < 3; ++i) Append(fileBytes, Vector3(0, 0, 1));
  for (int i = 0; i < 3; ++i) Append(fileBytes, Vector2(0.25f, 0.75f));
  return fileBytes;
}

// Builds a binary glTF file from its JSON and its data. The total length in the header stays 0 and
// the JSON isn't padded, so each test with such a file also needs a converter that accepts this.
// The default data are 36 zero bytes, as many as three vertices need.
std::string SmallGlb(const std::string& json, std::string binaryChunk = std::string(36, '\0')) {
  std::string fileBytes = "glTF";
  Append(fileBytes, std::array<std::uint32_t, 3>{2, 0, static_cast<std::uint32_t>(json.size())});
  fileBytes += "JSON" + json;
  Append(fileBytes, static_cast<std::uint32_t>(binaryChunk.size()));
  // The length is given because the fourth byte is zero, at which a plain string would end.
  fileBytes.append("BIN\0", 4);
  return fileBytes + binaryChunk;
}

// Returns the JSON of a model with these nodes and one triangle. The other arguments add members to its accessor, its
// buffer and its root object.
std::string TriangleJson(const std::string& nodes = R"({"mesh":0})", const std::string& accessorMembers = "",
                         const std::string& bufferMembers = "", const std::string& rootMembers = "") {
  // Members for the accessor and the buffer are inserted before others, so they must end with a
  // comma. Members for the root come last and must start with one.
  return R"({"scenes":[{"nodes":[0]}],"nodes":[)" + nodes +
         R"(],"meshes":[{"name":"M","primitives":[{"attributes":{"POSITION":0}}]}],"accessors":[{"bufferView":0,)" +
         accessorMembers +
         R"("componentType":5126,"count":3,"type":"VEC3"}],"bufferViews":[{"buffer":0,"byteLength":36}],)" +
         R"("buffers":[{)" + bufferMembers + R"("byteLength":36}])" + rootMembers + "}";
}

TEST(Formats, ReadsVertexDataOfI3sAndIModel) {
  BimNodeViewModel nodeWithoutMetadata = CreateNode(BimNodeType::I3sMesh);
  nodeWithoutMetadata.Metadata.reset();
  const auto i3sChunks = ConvertFile(nodeWithoutMetadata, SmallI3s());
  ASSERT_EQ(i3sChunks.size(), 1u);
  EXPECT_EQ(i3sChunks[0][0].ElementId, "77");
  const MeshData& i3sMesh = i3sChunks[0][0].Shape->Data();
  // The file has (1, 2, 3). The converter swaps y and z, because the height is the third number in
  // the file but the second in the scene.
  EXPECT_EQ(i3sMesh.Positions[0], Vector3(1, 3, 2));
  EXPECT_EQ(i3sMesh.Normals[0], Vector3(0, 1, 0));
  // The file counts V from the other end, so 0.25 becomes 1 - 0.25 = 0.75.
  EXPECT_EQ(Vector2(i3sMesh.Uv0[0]), Vector2(0.25f, 0.75f));
  // A byte of 51 becomes 51 / 255 = 0.2.
  EXPECT_EQ(i3sMesh.Colours[0], (Colour{1, 0, 0.2f, 1}));
  // Swapping two axes mirrors the shape. The last two indices change places, so that the triangle
  // still faces the same side.
  EXPECT_EQ(i3sMesh.Indices(), (std::vector<std::uint32_t>{0, 2, 1}));
  EXPECT_TRUE(i3sChunks[0][0].SubmeshMaterials.empty());
  // The range includes its last triangle, so 0 to -1 is the way to write an empty one. It is valid
  // and gives no chunk.
  EXPECT_TRUE(ConvertFile(nodeWithoutMetadata, SmallI3s(0, -1)).empty());  // an element without triangles

  // The size at the start of the first element leads to the second one, which is checked here.
  const auto iModelChunks = ConvertFile(CreateNode(BimNodeType::IModel), SmallIModel() + SmallIModel());
  ASSERT_EQ(iModelChunks.size(), 2u);
  EXPECT_EQ(iModelChunks[1][0].ElementId, "-5");
  const MeshData& iModelMesh = iModelChunks[1][0].Shape->Data();
  EXPECT_EQ(iModelMesh.Positions[0], Vector3(1, 3, 2));
  // Unlike in I3S, V is taken over as it is.
  EXPECT_EQ(Vector2(iModelMesh.Uv0[0]), Vector2(0.25f, 0.75f));
  // The fourth byte of the colour is 255 in the file but gives an alpha of 0, so it measures
  // transparency and not opacity.
  EXPECT_EQ(iModelMesh.Colours[0], (Colour{0, 0, 1, 0}));
  EXPECT_EQ(iModelMesh.Indices(), (std::vector<std::uint32_t>{0, 2, 1}));
  // A file without a single byte is a valid iModel without elements.
  EXPECT_TRUE(ConvertFile(CreateNode(BimNodeType::IModel), "").empty());
}

TEST(Formats, ReadsGlbNodesWithTheirTransformations) {
  std::string binaryChunk;
  for (const Vector3& vertex : {Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, 1)}) Append(binaryChunk, vertex);
  const auto chunks =
      ConvertFile(CreateNode(BimNodeType::GlbModel),
                  SmallGlb(TriangleJson(R"({"name":"top","translation":[1,2,3],"children":[1,2]},{"mesh":0},)"
                                        R"({"mesh":0,"matrix":[0,0,-2,0,0,2,0,0,2,0,0,0,5,6,7,1]})"),
                           binaryChunk));
  ASSERT_EQ(chunks.size(), 1u);
  ASSERT_EQ(chunks[0].size(), 3u);
  // The children come in reverse order: the node with the matrix is second in the result, though
  // it is last in the file. A parent stands before its children.
  const ConvertedMesh &topPart = chunks[0][0], &rotatedPart = chunks[0][1], &plainPart = chunks[0][2];
  EXPECT_EQ(topPart.ElementId, "top");
  // A node without a mesh remains as a part without a shape, because its children need its
  // transformation.
  EXPECT_EQ(topPart.Shape, nullptr);
  // glTF's x axis points the other way than the scene's, so x changes its sign: (1, 2, 3) becomes
  // (-1, 2, 3).
  EXPECT_EQ(topPart.Position, Vector3(-1, 2, 3));
  EXPECT_EQ(plainPart.ElementId, "M");
  EXPECT_EQ(plainPart.Parent, 0);
  EXPECT_EQ(plainPart.Shape, rotatedPart.Shape);  // both use one mesh, so that they are drawn together
  EXPECT_EQ(plainPart.Shape->Data().Positions[0], Vector3(-1, 0, 0));
  EXPECT_EQ(plainPart.SubmeshMaterials.at(0).Tint, WHITE);
  // Each of the first three columns of the matrix has the length 2, which is the scale. The fourth
  // column has the translation (5, 6, 7).
  EXPECT_TRUE(NearlyEqual(rotatedPart.Scale, Vector3(2)));
  EXPECT_EQ(rotatedPart.Position, Vector3(-5, 6, 7));
  // The matrix in the file rotates x to -z. The scene's x axis points the other way, so the result rotates -x to -z.
  EXPECT_TRUE(NearlyEqual(rotatedPart.Rotation * Vector3(-1, 0, 0), Vector3(0, 0, -1)));
}

TEST(Formats, AppliesNodeScaleToSceneObject) {
  TestRig rig;
  const auto scene = SceneObject::Create("scene");
  const auto converter = std::make_shared<GlbModelConverter>();
  scene->Add<MeshBuilder>(
      MeshBuilder::Dependencies{
          .BinConverter = converter,
          .MaterialFactory = std::make_shared<BimModelsMaterialsManager>(Material("Standard"), DefaultShadingModes()),
          .Textures = std::make_shared<ModelTextures>(),
          .Hub = std::make_shared<MessageHub>(),
          .ContainerOf = [&](const BimNodeViewModel&) -> SceneObject& { return *scene; }},
      MeshBuilder::FrameBudget{1, [](const BimNodeViewModel&, std::size_t) { return 1; }});
  // The largest height in the file is 900, and the node's scale is 0.01, so the renderer must end
  // at a height of 9. A scale that was lost would give 900, and one that was applied twice 0.09.
  std::string vertices;
  for (const Vector3& vertex : {Vector3(0), Vector3(0, 900, 0), Vector3(0, 0, 900)}) Append(vertices, vertex);
  converter->QueueForConversion(
      std::make_shared<BimNodeViewModel>(CreateNode(BimNodeType::GlbModel, false)),
      {ToBytesPtr(SmallGlb(TriangleJson(R"({"mesh":0,"scale":[0.01,0.01,0.01]})"), vertices)), nullptr}, {});
  // The conversion is only queued above. The rig must run until the builder has added a renderer
  // to the scene.
  ASSERT_TRUE(rig.RunUntil([&] { return scene->GetInChildren<MeshRenderer>(); }));
  EXPECT_NEAR(scene->GetInChildren<MeshRenderer>()->CachedBounds().Maximum.y, 9, 0.01);
}

TEST(Formats, InvalidFilesAreRefused) {
  using enum BimNodeType;
  const DemoBuilding building(1);
  std::string fileWithNan = SmallI3s();
  // The header takes eight bytes, so this is the x coordinate of the first vertex.
  fileWithNan.replace(8, 4, "\xFF\xFF\xFF\x7F");  // changes a number to NaN
  std::string fileWithRepeatedTriangles;          // each of its 100 elements has all ten triangles
  Append(fileWithRepeatedTriangles, std::array{30, 100});
  // Room for the header, 30 vertices of 36 bytes and 100 IDs of eight bytes, all zero. The ranges
  // follow in the loop. A file of 2,688 bytes would thus ask for 100 * 30 = 3,000 vertices.
  fileWithRepeatedTriangles.resize(8 + 30 * 36 + 100 * 8);
  for (int i = 0; i < 100; ++i) Append(fileWithRepeatedTriangles, std::array{0, 9});
  std::string deeplyNestedNodes, cyclicNodes = R"({"children":[1]},{"children":[0]})";
  // Node 0 contains node 1, and so on up to node 200, which is the empty node that the case below
  // appends.
  for (int i = 1; i <= 200; ++i)
    deeplyNestedNodes += (i > 1 ? "," : "") + (R"({"children":[)" + std::to_string(i) + "]}");

  // Each file breaks a single rule, so that a case fails if just this check is lost. Some
  // examples: 23 bytes are one less than an iModel's header of 24 bytes; 160 bytes are eight too
  // few for one triangle; a byteOffset of 4 needs 40 bytes from a view that has 36; and the
  // triangle range from 0 to 1 asks for a second triangle that isn't there.
  const struct {
    const char* Problem;
    BimNodeType Type;
    std::string Bytes;
  } cases[] = {
      {"half a header", I3sMesh, "1234"},
      {"an incomplete file", I3sMesh, building.CreateI3sMesh().substr(0, 5000)},
      {"a count whose size overflows", I3sMesh, std::string("\xFC\xFF\xFF\x7F\1\0\0\0", 8) + std::string(200, 'x')},
      {"a negative count", I3sMesh, std::string("\xFD\xFF\xFF\xFF\1\0\0\0", 8) + std::string(200, 'x')},
      {"a range after the end", I3sMesh, SmallI3s(0, 1)},
      {"a range before the start", I3sMesh, SmallI3s(-1, 0)},
      {"a vertex that is not a number", I3sMesh, fileWithNan},
      {"elements that repeat too many vertices", I3sMesh, fileWithRepeatedTriangles},
      {"a chunk of size 0", IModel, SmallIModel(0)},
      {"a chunk smaller than its header", IModel, SmallIModel(23)},
      {"a size that does not fit", IModel, SmallIModel(160)},
      {"a negative number of indices", IModel, SmallIModel(168, -3)},
      {"a vertex that does not exist", IModel, SmallIModel(168, 3, 3, 3)},
      {"a negative vertex index", IModel, SmallIModel(168, 3, 3, -1)},
      {"an incomplete second element", IModel, SmallIModel() + SmallIModel().substr(0, 100)},
      {"no glTF file", GlbModel, std::string(200, 'x')},
      {"an incomplete file", GlbModel, building.CreateGlb().substr(0, 20000)},
      {"a mesh that does not exist", GlbModel, SmallGlb(TriangleJson(R"({"mesh":7})"))},
      {"a node that contains itself", GlbModel, SmallGlb(TriangleJson(cyclicNodes))},
      {"nodes that are nested too deeply", GlbModel, SmallGlb(TriangleJson(deeplyNestedNodes + ",{}"))},
      {"a reference to a file on the phone", GlbModel,
       SmallGlb(TriangleJson(R"({"mesh":0})", "", R"("uri":"/etc/passwd",)"))},
      {"vertices after the end", GlbModel, SmallGlb(TriangleJson(R"({"mesh":0})", R"("byteOffset":4,)"))},
      {"an offset that overflows", GlbModel, SmallGlb(TriangleJson(R"({"mesh":0})", R"("byteOffset":4294967295,)"))},
      {"vertices with an unknown compression", GlbModel,
       SmallGlb(R"({"nodes":[{"mesh":0}],"meshes":[{"primitives":[{"attributes":{"POSITION":0}}]}],)"
                R"("accessors":[{"componentType":5126,"count":3,"type":"VEC3"}],"extensionsRequired":["packed"]})")},
      {"a part that is too far away", GlbModel, SmallGlb(TriangleJson(R"({"mesh":0,"translation":[1e30,0,0]})"))},
  };
  for (const auto& [problem, nodeType, fileBytes] : cases) {
    BimNodeViewModel node = CreateNode(nodeType);
    // Without metadata, an I3S node doesn't describe a texture, which these files don't have. The
    // file's bytes remain as the reason to refuse it.
    node.Metadata.reset();
    // The type matters: a std::bad_alloc or a std::out_of_range would fail the test, because it
    // would mean that the converter ran into the damage instead of recognising it.
    EXPECT_THROW(ConvertFile(node, fileBytes), std::runtime_error) << problem;
  }
  // An unknown extension alone is no reason to refuse a model, even if the file calls it required.
  // In the case with unknown compression above, the accessor has no bufferView, so its vertices
  // can't be read.
  const char* unknownExtensions = R"(,"extensionsRequired":["KHR_lights_punctual","of tomorrow"])";
  EXPECT_NO_THROW(
      ConvertFile(CreateNode(GlbModel), SmallGlb(TriangleJson(R"({"mesh":0})", "", "", unknownExtensions))));
}

// Returns a glTF file with one triangle, which has texture coordinates, colours and the given material. Textures 1 and
// 2 of the file cannot be read.
std::string TexturedTriangle(const std::string& materialJson, const std::string& rootMembers = "", float alpha = 1) {
  // The data are 36 bytes of positions, 24 of texture coordinates and 48 of colours. The picture
  // starts behind them at 108. The offsets in the JSON below must follow if one of these parts
  // changes.
  std::string binaryChunk;
  for (const Vector3& vertex : {Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, 1)}) Append(binaryChunk, vertex);
  for (const Vector2& coordinates : {Vector2(0, 0), Vector2(1, 0), Vector2(0, 0.5f)}) Append(binaryChunk, coordinates);
  for (int i = 0; i < 3; ++i) Append(binaryChunk, Vector4(1, 1, 1, alpha));
  Image image(2, 2, WHITE);
  // One pixel is red and mostly transparent. The tests of transparency read it again.
  image.SetPixel(0, 0, {1, 0, 0, 0.25f});
  const std::string png = EncodePng(image);
  return SmallGlb(R"({"nodes":[{"mesh":0}],"meshes":[{"primitives":[{"attributes":{"POSITION":0,"TEXCOORD_0":1,)"
                  R"("COLOR_0":2},"material":0}]}],"materials":[)" +
                      materialJson +
                      R"(],"textures":[{"source":0},{"extensions":{"EXT_texture_webp":{"source":0}}},{"source":9}],)"
                      R"("images":[{"bufferView":3}],"accessors":[)"
                      R"({"bufferView":0,"componentType":5126,"count":3,"type":"VEC3"},)"
                      R"({"bufferView":1,"componentType":5126,"count":3,"type":"VEC2"},)"
                      R"({"bufferView":2,"componentType":5126,"count":3,"type":"VEC4"}],"bufferViews":[)"
                      R"({"buffer":0,"byteLength":36},{"buffer":0,"byteOffset":36,"byteLength":24},)"
                      R"({"buffer":0,"byteOffset":60,"byteLength":48},{"buffer":0,"byteOffset":108,"byteLength":)" +
                      std::to_string(png.size()) + R"(}],"buffers":[{}])" + rootMembers + "}",
                  binaryChunk + png);
}

// Converts a file of which the test needs only the first part. If there is none, at() throws an
// exception and the test fails.
ConvertedMesh ConvertSingleMesh(const std::string& glb) {
  return ConvertFile(CreateNode(BimNodeType::GlbModel), glb).at(0).at(0);
}

TEST(Formats, ModelIsShownWithoutInvalidTextures) {
  SetConsoleLogEnabled(false);
  // The file has three textures. The first two of these indices exist there but lead to no
  // readable image, and 7 is beyond the end of the list.
  for (const char* textureIndex : {"1", "2", "7"}) {  // an unsupported format, a missing image, a missing texture
    const std::string materialJson =
        Format(R"({{"pbrMetallicRoughness":{{"baseColorTexture":{{"index":{0}}}}}}})", textureIndex);
    const auto mesh = ConvertSingleMesh(
        TexturedTriangle(materialJson, R"(,"extensionsRequired":["EXT_texture_webp","KHR_texture_basisu"])"));
    // The shape must survive, and the material must simply have no main texture. The extensions
    // for textures that the file requires don't change this.
    EXPECT_NE(mesh.Shape, nullptr);
    EXPECT_EQ(MainTextureOf(mesh.SubmeshMaterials.at(0)), nullptr) << textureIndex;
  }
  SetConsoleLogEnabled(true);
}

// Calculates texture coordinates like the shader.
Vector2 ApplyTextureTransform(const TextureMap& map, const Vector4& uv) {
  // The order is fixed: first the scale, then the rotation, then the offset. Another order would
  // turn or stretch the offset as well.
  const float x = uv.x * map.ScaleAndOffset[0], y = uv.y * map.ScaleAndOffset[1], cosine = std::cos(map.Rotation),
              sine = std::sin(map.Rotation);
  return {cosine * x - sine * y + map.ScaleAndOffset[2], sine * x + cosine * y + map.ScaleAndOffset[3]};
}

TEST(Formats, TextureTransformsAreApplied) {
  // The expected values have V reversed, as in the scene. With the scale (4, 2), the vertex at (1,
  // 0) moves to (4, 0) and is expected at (4, 1 - 0). With a quarter turn, the same vertex moves
  // to (0, -1) and is expected at (0, 1 + 1) = (0, 2).
  const struct {
    const char* Transform;
    Vector2 SecondVertexUv, ThirdVertexUv;  // transformed coordinates of the vertices at (1, 0) and (0, 0.5)
  } cases[] = {{R"("scale":[4,2])", {4, 1}, {0, 0}},
               {R"("offset":[0.5,0.25])", {1.5f, 0.75f}, {0.5f, 0.25f}},
               {R"("rotation":1.5707963)", {0, 2}, {0.5f, 1}}};
  for (const auto& [transform, secondVertexUv, thirdVertexUv] : cases) {
    const auto mesh = ConvertSingleMesh(
        TexturedTriangle(Format(R"({{"pbrMetallicRoughness":{{"baseColorTexture":{{"index":0,"extensions":{{)"
                                R"("KHR_texture_transform":{{{0}}}}}}}}},"occlusionTexture":{{"index":0}}}})",
                                transform)));
    const auto& textureCoordinates = mesh.Shape->Data().Uv0;
    const TextureMap &mainMap = mesh.SubmeshMaterials.at(0).Map(TextureMapType::Main),
                     &occlusionMap = mesh.SubmeshMaterials[0].Map(TextureMapType::Occlusion);
    EXPECT_LT(glm::distance(ApplyTextureTransform(mainMap, textureCoordinates[1]), secondVertexUv), 1e-5f) << transform;
    EXPECT_LT(glm::distance(ApplyTextureTransform(mainMap, textureCoordinates[2]), thirdVertexUv), 1e-5f) << transform;
    // The occlusion texture has no transformation in the file, so it must not inherit the one of
    // the main texture. Both use the same coordinates of the vertices, therefore the difference
    // must be in the maps.
    EXPECT_LT(glm::distance(ApplyTextureTransform(occlusionMap, textureCoordinates[2]), Vector2(0, 0.5f)), 1e-5f)
        << transform;
  }
}

// ---- parts ----

MeshData CreateTriangle(const Vector3& offset = Vector3(0)) {
  MeshData triangleMesh;
  for (const Vector3& vertex : {Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, 1)})
    triangleMesh.Positions.push_back(vertex + offset);
  triangleMesh.Normals.resize(3, UP);
  triangleMesh.Uv0 = {{0, 0, 0, 0}, {1, 0, 0, 0}, {0, 1, 0, 0}};
  triangleMesh.Indices() = {0, 1, 2};
  return triangleMesh;
}

// Returns the vertices of all parts in the axes of the file.
std::vector<Vector3> VerticesOf(const ConvertedChunk& chunk) {
  // Leaves out parts without a shape, but uses them as parents of others.
  std::vector<Vector3> vertices;
  for (const ConvertedMesh& mesh : chunk) {
    if (!mesh.Shape) continue;
    for (Vector3 vertex : mesh.Shape->Data().Positions) {
      // Climbs from the part to its root. At each level, the vertex is scaled, rotated and moved,
      // in this order. A negative Parent marks a root.
      for (const ConvertedMesh* part = &mesh; part;
           part = part->Parent < 0 ? nullptr : &chunk[static_cast<std::size_t>(part->Parent)])
        vertex = part->Rotation * (part->Scale * vertex) + part->Position;
      // Reverses the x axis again, so that the tests can compare with the numbers that they wrote
      // into the file.
      vertices.emplace_back(-vertex.x, vertex.y, vertex.z);
    }
  }
  return vertices;
}

// The order of the vertices doesn't matter: the number must be equal, and each expected position
// must be near one of the vertices. The tolerance covers rounding.
void ExpectVertices(const ConvertedChunk& chunk, const std::vector<Vector3>& expectedVertices) {
  const std::vector<Vector3> vertices = VerticesOf(chunk);
  EXPECT_EQ(vertices.size(), expectedVertices.size());
  for (const Vector3& position : expectedVertices)
    EXPECT_TRUE(std::ranges::any_of(vertices, [&](const Vector3& vertex) {
      return glm::distance(vertex, position) < 1e-4f;
    })) << ToJson(position);
}

TEST(Formats, InstancesHaveTheirOwnTransformations) {
  GlbWriter writer;
  const std::string primitive = writer.AddMesh(CreateTriangle());
  // Adds two instances. The second instance is rotated by 180° and twice as large.
  const int positionAccessor = writer.AddNumbers(std::vector{Vector3(10, 0, 0), Vector3(20, 5, 0)}),
            rotationAccessor = writer.AddNumbers(std::vector{Vector4(0, 0, 0, 1), Vector4(0, 1, 0, 0)}),
            scaleAccessor = writer.AddNumbers(std::vector{Vector3(1), Vector3(2)});
  const auto chunk = ConvertFile(
      CreateNode(BimNodeType::GlbModel),
      writer.CreateFile(
          Format(R"("nodes":[{{"name":"door","mesh":0,"translation":[0,0,7],"extensions":{{)"
                 R"("EXT_mesh_gpu_instancing":{{"attributes":{{"TRANSLATION":{0},"ROTATION":{1},"SCALE":{2}}}}}}}}}],)"
                 R"("meshes":[{{"primitives":[{{{3}}}]}}])",
                 positionAccessor, rotationAccessor, scaleAccessor, primitive)));
  // The last three vertices belong to the second instance. Its vertex (1, 0, 0) is doubled to (2,
  // 0, 0), turned to (-2, 0, 0), moved by the instance to (18, 5, 0) and by the node to (18, 5,
  // 7).
  ExpectVertices(chunk[0], {{11, 0, 7}, {10, 1, 7}, {10, 0, 8}, {18, 5, 7}, {20, 7, 7}, {20, 5, 5}});
  // The node itself is part 0, and the instances are parts 1 and 2. They share one shape and carry
  // the name of their node, so that a tap on any door gives the same ID.
  EXPECT_EQ(chunk[0][1].Shape, chunk[0][2].Shape);
  EXPECT_EQ(chunk[0][2].ElementId, "door");
}

// Tests a file whose numbers are normalised integers in compressed data. Programs create such files to save space.
TEST(Formats, ReadsNormalisedNumbersOfCompressedMeshes) {
  MeshData triangleMesh = CreateTriangle();
  // Only one vertex has a colour that isn't white, so it can be recognised among the results.
  triangleMesh.Colours = {{0.5f, 0, 0, 1}, WHITE, WHITE};
  GlbWriter writer(GlbWriter::Compression::Quantized);
  const std::string primitive = writer.AddMesh(triangleMesh);
  const auto chunk =
      ConvertFile(CreateNode(BimNodeType::GlbModel),
                  writer.CreateFile(R"("nodes":[{"mesh":0,"scale":[20,20,20]}],"materials":[{"alphaMode":"BLEND"}],)"
                                    R"("meshes":[{"primitives":[{"material":0,)" +
                                    primitive + "}]}]"));
  // The node's scale of 20 also enlarges errors of the quantised positions, which must still stay
  // within the tolerance.
  ExpectVertices(chunk[0], {{20, 0, 0}, {0, 20, 0}, {0, 0, 20}});
  const MeshData& convertedMesh = chunk[0][0].Shape->Data();
  EXPECT_TRUE(NearlyEqual(convertedMesh.Normals.at(0), UP));
  // The file has linear colours, and the converter turns them into sRGB, where 0.5 becomes about
  // 0.735. The vertex is searched, since its place in the result isn't fixed.
  EXPECT_TRUE(std::ranges::any_of(convertedMesh.Colours, [](const Colour& colour) {
    return std::abs(colour.R - 0.735f) < 0.001f && colour.G == 0 && colour.A == 1;
  }));
}

// The lamps of a village: each must be at its own position, even far from the origin, and all must share one mesh.
TEST(Formats, EqualPartsFarFromOriginShareMesh) {
  constexpr int LAMP_COUNT = 200;
  MeshData triangleMesh = CreateTriangle();
  // Adds the same triangle 2,000 times. The mesh then has 2,001 triangles but still three
  // vertices.
  for (int i = 0; i < 2000; ++i) triangleMesh.Indices().insert(triangleMesh.Indices().end(), {0, 1, 2});
  GlbWriter writer(GlbWriter::Compression::Quantized);
  const std::string primitive = writer.AddMesh(triangleMesh);
  std::vector<std::string> nodes;
  // The lamps stand ten units apart in a row, at a distance of 15,000 from the origin. Their scale
  // of 0.01 makes them tiny compared with this distance.
  for (int i = 0; i < LAMP_COUNT; ++i)
    nodes.push_back(Format(R"({{"mesh":0,"translation":[{0},0,15000],"scale":[0.01,0.01,0.01]}})", 10 * i));
  const auto chunk = ConvertFile(
      CreateNode(BimNodeType::GlbModel),
      writer.CreateFile(Format(R"("nodes":[{0}],"meshes":[{{"primitives":[{{{1}}}]}}])", Join(nodes, ","), primitive)));
  ASSERT_EQ(chunk.at(0).size(), std::size_t{LAMP_COUNT});
  // Equal pointers prove that there is one mesh, not just equal ones.
  for (const ConvertedMesh& lamp : chunk[0]) EXPECT_EQ(lamp.Shape, chunk[0][0].Shape);
  // The last vertex belongs to the first lamp, because the nodes come in reverse order. It is 0.01
  // away from the lamp's position, so the limit of 0.02 leaves another 0.01 for rounding.
  EXPECT_LT(glm::distance(VerticesOf(chunk[0]).back(), {0, 0, 15000}), 0.02f);
}

TEST(Formats, AcceptsManyShapeCopiesInSmallFile) {
  MeshData triangleMesh = CreateTriangle();
  for (int i = 0; i < 1000; ++i) triangleMesh.Indices().insert(triangleMesh.Indices().end(), {0, 1, 2});
  GlbWriter writer;
  const std::string primitive = writer.AddMesh(triangleMesh);
  std::vector<std::string> meshes, nodes;
  // Each of the 50 nodes has a mesh of its own, but all meshes refer to the same accessors. The
  // shapes have 50 * 1,001 = 50,050 triangles in total, while the file stores 1,001. This must not
  // be mistaken for a file that repeats its data too often.
  for (int i = 0; i < 50; ++i) {
    meshes.push_back(Format(R"({{"primitives":[{{{0}}}]}})", primitive));
    nodes.push_back(Format(R"({{"mesh":{0}}})", i));
  }
  const auto chunk =
      ConvertFile(CreateNode(BimNodeType::GlbModel),
                  writer.CreateFile(Format(R"("nodes":[{0}],"meshes":[{1}])", Join(nodes, ","), Join(meshes, ","))));
  EXPECT_EQ(chunk.at(0).size(), meshes.size());
}

// The mesh's default weights open the first door halfway. The second door has weights of its own, which raise its edge.
TEST(Formats, MorphTargetsChangeTheShape) {
  GlbWriter writer;
  const std::string primitive = writer.AddMesh(CreateTriangle());
  // The first target moves vertex 0 by 2 along x. The second is sparse and moves only vertex 1, by
  // 4 along y.
  const int openDoorAccessor = writer.AddNumbers(std::vector{Vector3(2, 0, 0), Vector3(0), Vector3(0)}),
            raisedEdgeAccessor = writer.AddSparsePositions(3, {1}, {{0, 4, 0}});
  const auto chunk = ConvertFile(
      CreateNode(BimNodeType::GlbModel),
      writer.CreateFile(
          Format(R"("nodes":[{{"mesh":0}},{{"mesh":0,"weights":[0,1],"translation":[10,0,0]}}],"meshes":[{{)"
                 R"("weights":[0.5,0],"primitives":[{{{0},"targets":[{{"POSITION":{1}}},{{"POSITION":{2}}}]}}]}}])",
                 primitive, openDoorAccessor, raisedEdgeAccessor)));
  // In the first door, x of vertex 0 is 1 + 0.5 * 2 = 2. In the second, y of vertex 1 is 1 + 1 * 4
  // = 5, and the node moves it to x = 10. Its first weight is 0, so its vertex 0 stays at 1 + 10 =
  // 11.
  ExpectVertices(chunk[0], {{2, 0, 0}, {0, 1, 0}, {0, 0, 1}, {11, 0, 0}, {10, 5, 0}, {10, 0, 1}});
}

TEST(Formats, BonesMoveVertices) {
  GlbWriter writer;
  MeshData triangleMesh = CreateTriangle();
  for (Vector3& vertex : triangleMesh.Positions) vertex *= 0.01f;  // the bones enlarge the shape 100 times
  const std::string primitive = writer.AddMesh(triangleMesh);
  // Joint numbers are indices into the skin's list, not nodes: 0 is node 2, and 1 is node 3. The
  // third vertex hangs on both bones with equal weights.
  const int jointAccessor = writer.AddNumbers(std::vector<glm::u8vec4>{{0, 0, 0, 0}, {1, 0, 0, 0}, {0, 1, 0, 0}}),
            weightAccessor =
                writer.AddNumbers(std::vector{Vector4(1, 0, 0, 0), Vector4(1, 0, 0, 0), Vector4(0.5f, 0.5f, 0, 0)});
  const int bindMatrixAccessor = writer.AddNumbers(std::vector<Matrix4>(2, Matrix4(1)));
  std::string skinnedPrimitive = primitive;
  // The new members end with a comma, so they must stand in front of the existing ones.
  skinnedPrimitive.insert(skinnedPrimitive.find('{') + 1,
                          Format(R"("JOINTS_0":{0},"WEIGHTS_0":{1},)", jointAccessor, weightAccessor));
  const auto chunk =
      ConvertFile(CreateNode(BimNodeType::GlbModel),
                  writer.CreateFile(Format(
                      R"("nodes":[{{"children":[1,2,3]}},{{"mesh":0,"skin":0,"translation":[50,0,0]}},)"
                      R"({{"scale":[100,100,100]}},{{"scale":[100,100,100],"translation":[0,4,0]}}],)"
                      R"("skins":[{{"joints":[2,3],"inverseBindMatrices":{0}}}],"meshes":[{{"primitives":[{{{1}}}]}}])",
                      bindMatrixAccessor, skinnedPrimitive)));
  // The second vertex is enlarged to (0, 1, 0) and moved by its bone to (0, 5, 0). The third is
  // the mean of (0, 0, 1) and (0, 4, 1). The translation by 50 of the mesh's node has no effect,
  // because in glTF the joints alone place a skinned mesh.
  ExpectVertices(chunk[0], {{1, 0, 0}, {0, 5, 0}, {0, 2, 1}});
}

TEST(Formats, ReadsSparseAccessors) {
  std::string binaryChunk;
  for (const Vector3& vertex : {Vector3(1, 0, 0), Vector3(0, 1, 0), Vector3(0, 0, 1)}) Append(binaryChunk, vertex);
  // The two indices have 16 bits each, so they take the bytes 36 to 39, and the new positions
  // start at 40, as the views below say.
  for (const std::uint16_t index : {0, 2}) Append(binaryChunk, index);
  for (const Vector3& newPosition : {Vector3(5, 0, 0), Vector3(0, 0, 6)}) Append(binaryChunk, newPosition);
  // A sparse accessor may have no view for its base values. They are zero then, so the vertex that
  // isn't replaced lies at (0, 1, 0) in the first run and at the origin in the second.
  for (const bool hasBufferView : {true, false}) {
    const auto chunk = ConvertFile(
        CreateNode(BimNodeType::GlbModel),
        SmallGlb(Format(R"({{"nodes":[{{"mesh":0}}],"meshes":[{{"primitives":[{{"attributes":{{"POSITION":0}}}}]}}],)"
                        R"("accessors":[{{{0}"componentType":5126,"count":3,"type":"VEC3","sparse":{{"count":2,)"
                        R"("indices":{{"bufferView":1,"componentType":5123}},"values":{{"bufferView":2}}}}}}],)"
                        R"("bufferViews":[{{"byteLength":36}},{{"byteOffset":36,"byteLength":4}},)"
                        R"({{"byteOffset":40,"byteLength":24}}],"buffers":[{{}}]}})",
                        hasBufferView ? R"("bufferView":0,)" : ""),
                 binaryChunk));
    ExpectVertices(chunk[0], {{5, 0, 0}, {0, hasBufferView ? 1 : 0, 0}, {0, 0, 6}});
  }
}

TEST(Formats, InvalidVertexRemovesOnlyItsTriangle) {
  // The first number is finite but far too large for a model, so a test for infinity and NaN alone
  // wouldn't find it.
  for (const float invalidCoordinate :
       {1e30f, std::numeric_limits<float>::infinity(), std::numeric_limits<float>::quiet_NaN()}) {
    MeshData triangleMesh = CreateTriangle();
    triangleMesh.Positions.emplace_back(invalidCoordinate, 0, 0);
    triangleMesh.Normals.push_back(UP);
    triangleMesh.Uv0.emplace_back(0);
    // The second triangle is the one that uses the invalid vertex 3. The first must stay as it is.
    triangleMesh.Indices() = {0, 1, 2, 0, 1, 3};
    GlbWriter writer;
    const std::string primitive = writer.AddMesh(triangleMesh);
    const auto part =
        ConvertSingleMesh(writer.CreateFile(R"("nodes":[{"mesh":0}],"meshes":[{"primitives":[{)" + primitive + "}]}]"));
    EXPECT_EQ(part.Shape->Data().Indices().size(), 3u) << invalidCoordinate;
    // The bounds must be without the invalid vertex too. The remaining triangle fills a cube of
    // side 1, whose diagonal is about 1.73.
    EXPECT_LT(glm::length(part.Shape->LocalBounds().Size()), 2) << invalidCoordinate;
  }
}

// The doors have coordinates of a national grid, and the root node moves them back. float is not exact enough for such
// large numbers.
TEST(Formats, PartsWithLargeCoordinatesAreExact) {
  GlbWriter writer;
  const std::string primitive = writer.AddMesh(CreateTriangle());
  // The first door is placed by its own translation, the second by a group whose translation
  // cancels that of the root. Both ways must be calculated with double precision down to the part.
  const auto chunk = ConvertFile(
      CreateNode(BimNodeType::GlbModel),
      writer.CreateFile(
          R"("scenes":[{"nodes":[0]}],"nodes":[{"translation":[-4500000.25,0,5400000.5],"children":[1,2]},)"
          R"({"mesh":0,"translation":[4500003.375,1,-5400000.125]},)"
          R"({"translation":[4500000.25,0,-5400000.5],"children":[3]},{"mesh":0,"translation":[0,0,-0.3]}],)"
          R"("meshes":[{"primitives":[{)" +
          primitive + "}]}]"));
  // For the first door, -4,500,000.25 + 4,500,003.375 = 3.125, and its vertex at x = 1 comes to
  // 4.125. At this size, neighbouring float numbers are 0.5 apart, so the result would be visibly
  // wrong. The second door keeps only its own offset of -0.3.
  ExpectVertices(
      chunk[0],
      {{4.125f, 1, 0.375f}, {3.125f, 2, 0.375f}, {3.125f, 1, 1.375f}, {1, 0, -0.3f}, {0, 1, -0.3f}, {0, 0, 0.7f}});
}

TEST(Formats, ConvertsLoopsAndStripsToLines) {
  // In glTF, mode 1 means separate lines, 2 a closed loop and 3 a strip. The converter writes them
  // all as pairs of vertices. The loop has one pair more than the strip, from 3 back to 0. The
  // files have no indices, so the vertices count from 0 to 3.
  const struct {
    int PrimitiveMode;
    std::vector<std::uint32_t> ExpectedIndices;
  } cases[] = {{1, {0, 1, 2, 3}}, {2, {0, 1, 1, 2, 2, 3, 3, 0}}, {3, {0, 1, 1, 2, 2, 3}}};
  for (const auto& [primitiveMode, expectedIndices] : cases) {
    GlbWriter writer;
    const int positionAccessor =
        writer.AddNumbers(std::vector{Vector3(0), Vector3(1, 0, 0), Vector3(1, 1, 0), Vector3(0, 1, 0)});
    const auto lineMesh = ConvertSingleMesh(writer.CreateFile(
        Format(R"("nodes":[{{"mesh":0}}],"meshes":[{{"primitives":[{{"attributes":{{"POSITION":{0}}},"mode":{1}}}]}}])",
               positionAccessor, primitiveMode)));
    EXPECT_EQ(lineMesh.Shape->Data().Submeshes.at(0).Topology, MeshTopology::Lines);
    EXPECT_EQ(lineMesh.Shape->Data().Indices(), expectedIndices);
  }
}

// ---- surfaces ----

// Textures that use another set of coordinates than the main texture are left out.
TEST(Formats, MeshUsesCoordinateSetOfMainTexture) {
  SetConsoleLogEnabled(false);
  GlbWriter writer;
  std::string primitive = writer.AddMesh(CreateTriangle());
  const int secondCoordinatesAccessor = writer.AddNumbers(std::vector<Vector2>(3, {0.25f, 0.25f}));
  primitive.insert(primitive.find('{') + 1, Format(R"("TEXCOORD_1":{0},)", secondCoordinatesAccessor));
  const int imageView = writer.AddPicture(EncodePng(Image(2, 2, WHITE)));
  // The main texture asks for coordinate set 1, the occlusion texture for set 0 by default. The
  // emissive texture also seems to use set 0, but its transformation replaces this by 1, so it may
  // stay.
  const auto part = ConvertSingleMesh(writer.CreateFile(Format(
      R"("nodes":[{{"mesh":0}}],"meshes":[{{"primitives":[{{{0},"material":0}}]}}],"materials":[{{)"
      R"("pbrMetallicRoughness":{{"baseColorTexture":{{"index":0,"texCoord":1}}}},"occlusionTexture":{{"index":0}},)"
      R"("emissiveTexture":{{"index":0,"extensions":{{"KHR_texture_transform":{{"texCoord":1}}}}}}}}],)"
      R"("textures":[{{"source":0}}],"images":[{{"bufferView":{1}}}])",
      primitive, imageView)));
  SetConsoleLogEnabled(true);
  // The converted mesh has the coordinates of set 1 in its first set, with V reversed: 0.25
  // becomes 0.75.
  EXPECT_EQ(Vector2(part.Shape->Data().Uv0[1]), Vector2(0.25f, 0.75f));
  const MaterialDescription& description = part.SubmeshMaterials.at(0);
  EXPECT_TRUE(description.Map(TextureMapType::Main).Texture);
  EXPECT_FALSE(description.Map(TextureMapType::Occlusion).Texture);  // left out, as it uses other coordinates
  EXPECT_TRUE(description.Map(TextureMapType::Emissive).Texture);
}

TEST(Formats, UnlitSurfaceIsNotMetallic) {
  for (const char* materialExtension : {"", R"(,"extensions":{"KHR_materials_unlit":{}})"}) {
    const auto mesh = ConvertSingleMesh(TexturedTriangle(
        Format(R"({{"pbrMetallicRoughness":{{"baseColorTexture":{{"index":0}}}}{0}}})", materialExtension)));
    // A glTF material without a metallic factor is fully metallic by default. The extension for
    // unlit surfaces must override this default.
    EXPECT_EQ(mesh.SubmeshMaterials.at(0).Parameters.Metallic, *materialExtension ? 0 : 1);
  }
}

TEST(Formats, OnlyBlendedSurfacesAreTransparent) {
  // Transparency comes from three places at once: the colour factor (0.5), a pixel of the texture
  // (0.25) and the colours of the vertices (0.5).
  const std::string materialStart =
      R"({"pbrMetallicRoughness":{"baseColorFactor":[1,1,1,0.5],"baseColorTexture":{"index":0}})";
  // Without an alphaMode, glTF surfaces are opaque. All three alpha values must then be ignored,
  // and each is checked on its own below.
  const auto opaqueMesh = ConvertSingleMesh(TexturedTriangle(materialStart + "}", "", 0.5f));
  EXPECT_EQ(opaqueMesh.SubmeshMaterials.at(0).Tint.A, 1);
  EXPECT_EQ(MainTextureOf(opaqueMesh.SubmeshMaterials[0])->Pixels().PixelAt(0, 0).A, 1);
  EXPECT_TRUE(opaqueMesh.Shape->IsOpaque());
  EXPECT_FALSE(opaqueMesh.SubmeshMaterials[0].IsTransparent);

  const auto transparentMesh =
      ConvertSingleMesh(TexturedTriangle(materialStart + R"(,"alphaMode":"BLEND"})", "", 0.5f));
  EXPECT_EQ(transparentMesh.SubmeshMaterials.at(0).Tint.A, 0.5f);
  // The pixel keeps its alpha of 0.25. The limit of 0.3 leaves room for rounding to eight bits.
  EXPECT_LT(MainTextureOf(transparentMesh.SubmeshMaterials[0])->Pixels().PixelAt(0, 0).A, 0.3f);
  EXPECT_TRUE(transparentMesh.SubmeshMaterials[0].IsTransparent);

  // One of the two triangles is glass. It must be drawn after the opaque triangle.
  MeshData meshData;
  meshData.Positions.resize(6);
  // Only one vertex of the first triangle is transparent, which is enough to make the whole
  // triangle transparent.
  meshData.Colours = {WHITE, {1, 1, 1, 0.3f}, WHITE, WHITE, WHITE, WHITE};
  meshData.Indices() = {0, 1, 2, 3, 4, 5};
  std::vector<MaterialDescription> submeshMaterials;
  // The list of materials starts empty. The function must fill it with one material for each of
  // the two submeshes.
  SplitTransparentTriangles(meshData, submeshMaterials);
  ASSERT_EQ(submeshMaterials.size(), 2u);
  // The opaque triangle comes first, though it is the second one in the mesh.
  EXPECT_EQ(meshData.Submeshes[0].Indices, (std::vector<std::uint32_t>{3, 4, 5}));
  EXPECT_FALSE(submeshMaterials[0].IsTransparent);
  EXPECT_TRUE(submeshMaterials[1].IsTransparent);
  // A higher number in the render queue means that the surface is drawn later, when the opaque
  // surfaces behind it are already there.
  EXPECT_GT(BimModelsMaterialsManager(Material("Custom/TransparentSetting"), DefaultShadingModes())
                .GetMaterialForModel({}, submeshMaterials[1])
                ->RenderQueue(),
            Material("Custom/TransparentSetting").RenderQueue());
}

TEST(Formats, MaterialHasTheParametersOfTheFile) {
  const auto mesh = ConvertSingleMesh(TexturedTriangle(
      R"({"pbrMetallicRoughness":{"metallicFactor":0.5,"roughnessFactor":0.25,"metallicRoughnessTexture":{"index":0}},)"
      R"("normalTexture":{"index":0,"scale":2},"emissiveFactor":[1,0,0],"alphaMode":"MASK","alphaCutoff":0.4,)"
      R"("doubleSided":true})"));
  BimModelsMaterialsManager materialsManager(Material("Custom/TransparentSetting"), DefaultShadingModes());
  const MaterialPtr material = materialsManager.GetMaterialForModel({}, mesh.SubmeshMaterials.at(0));
  // HasProperty() is asked first, so that a property that the shader doesn't know is reported as a
  // failure of its own name. The cull mode is 0 because a double-sided surface must not lose its
  // back.
  for (const auto& [propertyName, expectedValue] :
       {std::pair("_Metallic", 0.5f), {"_Roughness", 0.25f}, {"_BumpScale", 2.0f}, {"_Cutoff", 0.4f}, {"_CullMode", 0}})
    EXPECT_TRUE(material->HasProperty(propertyName) && material->GetFloat(propertyName) == expectedValue)
        << propertyName;
  // Each keyword stands for a feature that this file uses. It has no occlusion texture, so that
  // keyword must stay off.
  for (const char* shaderKeyword : {"_METALLICGLOSSMAP", "_NORMALMAP", "_EMISSION"})
    EXPECT_TRUE(material->IsKeywordEnabled(shaderKeyword)) << shaderKeyword;
  EXPECT_FALSE(material->IsKeywordEnabled("_OCCLUSION"));
  EXPECT_NEAR(material->GetColour("_EmissionColor").R, 1, 1e-5f);
}

TEST(Formats, AcceptsNestedNodesAndSharedVertices) {
  std::string nestedNodes;
  // Each of the 40 nodes contains the next one, and the last contains the node with the mesh. This
  // gives 41 parts. The 200 levels in the test of invalid files are too many.
  for (int i = 1; i <= 40; ++i) nestedNodes += R"({"translation":[0,0.1,0],"children":[)" + std::to_string(i) + "]},";
  EXPECT_EQ(ConvertFile(CreateNode(BimNodeType::GlbModel), SmallGlb(TriangleJson(nestedNodes + R"({"mesh":0})")))
                .at(0)
                .size(),
            41u);

  // 48 primitives share 4,000 vertices. Each primitive uses only six of them, and must not copy the others.
  constexpr std::uint32_t VERTEX_COUNT = 4000, PRIMITIVE_COUNT = 48;
  std::string binaryChunk, primitives;
  for (std::uint32_t i = 0; i < VERTEX_COUNT; ++i) Append(binaryChunk, Vector3(static_cast<float>(i % 7), 0, 0));
  // The six indices are the first and the last three vertices. A converter that copied the whole
  // range between the smallest and the largest index would copy all 4,000.
  for (const std::uint32_t vertex : {0u, 1u, 2u, VERTEX_COUNT - 3, VERTEX_COUNT - 2, VERTEX_COUNT - 1})
    Append(binaryChunk, vertex);
  for (std::uint32_t i = 0; i < PRIMITIVE_COUNT; ++i)
    primitives += (i > 0 ? "," : "") + std::string(R"({"attributes":{"POSITION":0},"indices":1})");
  const auto mesh = ConvertSingleMesh(SmallGlb(
      R"({"nodes":[{"mesh":0}],"meshes":[{"primitives":[)" + primitives +
          R"(]}],"accessors":[{"bufferView":0,"componentType":5126,"count":4000,"type":"VEC3"},)"
          R"({"bufferView":1,"componentType":5125,"count":6,"type":"SCALAR"}],"bufferViews":[)"
          R"({"buffer":0,"byteLength":48000},{"buffer":0,"byteOffset":48000,"byteLength":24}],"buffers":[{}]})",
      binaryChunk));
  // Six vertices for each of the 48 primitives are 288. Copying the shared ones each time would
  // give 192,000.
  EXPECT_EQ(mesh.Shape->Data().Positions.size(), 6 * PRIMITIVE_COUNT);
}

TEST(Formats, TexturesInOtherFilesAreIgnored) {
  SetConsoleLogEnabled(false);
  const std::string rootMembers =
      R"(,"materials":[{"pbrMetallicRoughness":{"baseColorTexture":{"index":0}}}],"textures":[{"source":0}],)"
      R"("images":[{"uri":"file:///sdcard/secret.png"}])";
  std::string modelJson = TriangleJson(R"({"mesh":0})", "", "", rootMembers);
  // TriangleJson() has no argument for members of the primitive, so the material is inserted into
  // the finished text.
  modelJson.insert(modelJson.find(R"("attributes")"), R"("material":0,)");
  const auto chunks = ConvertFile(CreateNode(BimNodeType::GlbModel), SmallGlb(modelJson));
  // The path to a file on the device must not be followed. Unlike a buffer with such a path, for
  // which the model is refused, a picture can be left out.
  EXPECT_EQ(MainTextureOf(chunks.at(0).at(0).SubmeshMaterials.at(0)), nullptr);
  EXPECT_NE(chunks[0][0].Shape, nullptr);
  SetConsoleLogEnabled(true);
}

// Regions without an area become a single pixel. If the regions are too large in total, an exception is thrown.
TEST(Formats, EqualTextureRegionsShareTexture) {
  Image image(64, 32, BLACK);
  // This is the lower left pixel of the region from (0.25, 0.5) to (0.5, 1), which starts at 0.25
  // * 64 = 16 and 0.5 * 32 = 16. It shows below that the right part of the image is cut out.
  image.SetPixel(16, 16, WHITE);
  const auto encodedImage = ToBytesPtr(EncodePng(image));
  const auto nodeTexture = std::make_shared<NodeTexture>(encodedImage);
  NodeTexture& texture = *nodeTexture;
  // Holds the textures until the end of the test. NodeTexture keeps weak pointers only, so without
  // this list the later comparisons would create new textures.
  std::vector<TexturePtr> regionTextures;
  // The region at (1, 1) starts at the last pixel, since it would otherwise lie outside. For 0.3,
  // both sides round to the even pixel 18 of 64, and the right one is then moved to 19.
  const struct {
    Region TextureRegion;
    int Width, Height;
  } cases[] = {{{0, 0, 1, 1}, 64, 32},
               {{0.25f, 0.5f, 0.5f, 1}, 16, 16},
               {{0.5f, 1, 0.25f, 0.5f}, 16, 16},  // the same region, with its corners swapped
               {{1, 1, 1, 1}, 1, 1},
               {{0.3f, 0.3f, 0.3f, 0.3f}, 1, 1}};
  for (const auto& [region, expectedWidth, expectedHeight] : cases) {
    const TexturePtr regionTexture = regionTextures.emplace_back(texture.TextureOfRegion(region));
    EXPECT_EQ(std::pair(regionTexture->Width(), regionTexture->Height()), std::pair(expectedWidth, expectedHeight));
  }
  // Both calls lead to the same rectangle in pixels, and this rectangle is what identifies a
  // texture.
  EXPECT_EQ(texture.TextureOfRegion(cases[0].TextureRegion), texture.FullTexture());
  EXPECT_EQ(texture.TextureOfRegion(cases[1].TextureRegion), texture.TextureOfRegion(cases[2].TextureRegion));
  EXPECT_EQ(texture.TextureOfRegion(cases[1].TextureRegion)->Pixels().PixelAt(0, 0), WHITE);
  // This region is created 100 times, but counts only once for the maximum size of all regions.
  for (int i = 0; i < 100; ++i) EXPECT_TRUE(texture.TextureOfRegion({0, 0, 0.75f, 1}));
  EXPECT_EQ(NodeTexture::RoundToEven(3.6f), 4);
  EXPECT_EQ(NodeTexture::RoundToEven(3.0f), 2);
  // The nearest integer is 5, which is odd. The next even number, 6, is 0.6 away and thus too far,
  // so the result is 4.
  EXPECT_EQ(NodeTexture::RoundToEven(5.4f), 4);
  // The limit is four times the picture, 4 * 64 * 32 = 8,192 pixels. The regions above use 2,048 +
  // 256 + 1 + 1 + 1,536 = 3,842 of them. The new ones are 28 pixels high and 58, 60 and 62 wide,
  // as many steps round to the same even width. The third brings the sum to 8,882, which is too
  // much.
  EXPECT_THROW(
      {
        for (int i = 0; i < 100; ++i)
          regionTextures.push_back(texture.TextureOfRegion({0, 0, 0.9f + 0.001f * static_cast<float>(i), 0.9f}));
      },
      std::runtime_error);
}

}  // namespace
}  // namespace plom
