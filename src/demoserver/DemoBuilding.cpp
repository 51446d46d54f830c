/*
 * Builds a model of a hall from boxes, tubes and balls and writes it in three binary formats. The
 * constructor fills _elements with named parts, each with a finish and a mesh, in metres with x to
 * the east, y to the north and z up. The Create methods only read that list, and an element's
 * position in it is its id in each format, so the order of construction decides the ids. Textures
 * are drawn in code, and their numbers and those of the GLB materials are the numeric values of
 * Finish.
 */
#include "DemoBuilding.h"

#include <numbers>

#include "Image.h"
#include "Json.h"

namespace plom {
namespace {

constexpr int BAY_LENGTH = 3, EAVES_HEIGHT = 6;  // metres
// A ball has 6 bands of 12 sides, which makes 144 triangles, and a tube has 24. The roof has many
// of both, so these values largely decide the size of the model.
constexpr int TUBE_SIDES = 12, BALL_RINGS = 6;
// Keep this a multiple of 8: DrawTexture divides it by 2, 4 and 8, and the pattern continues
// across the edge of a repeated texture only if these divisions leave no remainder.
constexpr int TEXTURE_SIZE = 128;  // pixels in width and height

Colour ColourOf(DemoBuilding::Finish surfaceFinish) {
  switch (surfaceFinish) {
    case DemoBuilding::Finish::Tiles: return {0.72f, 0.74f, 0.76f, 1};
    case DemoBuilding::Finish::Bricks: return {0.71f, 0.36f, 0.27f, 1};
    case DemoBuilding::Finish::Wood: return {0.65f, 0.46f, 0.28f, 1};
    case DemoBuilding::Finish::Steel: return {0.82f, 0.85f, 0.88f, 1};
    default: return {0.55f, 0.78f, 0.86f, 0.35f};
  }
}

// The first three values of Finish have a texture, which covers one square metre. The others have a plain colour.
constexpr int TEXTURE_COUNT = 3;
bool HasTexture(DemoBuilding::Finish surfaceFinish) { return static_cast<int>(surfaceFinish) < TEXTURE_COUNT; }

// Draws one square metre. Tiles are 64 pixels wide and high, bricks 32 by 16, and planks 32 high.
Image DrawTexture(DemoBuilding::Finish surfaceFinish) {
  const Colour colour = ColourOf(surfaceFinish), jointColour = Mix(colour, WHITE, 0.55f);
  Image image(TEXTURE_SIZE, TEXTURE_SIZE, colour);
  for (int y = 0; y < TEXTURE_SIZE; ++y)
    for (int x = 0; x < TEXTURE_SIZE; ++x) {
      const int brickRow = y / (TEXTURE_SIZE / 8);
      // Odd brick rows are shifted by 16 pixels, half a brick. In row 0 the upright joints start
      // at x = 0, 32, 64 and 96, in row 1 at x = 16, 48, 80 and 112, since (16 + 16) % 32 is 0.
      const bool isJointPixel =
          surfaceFinish == DemoBuilding::Finish::Tiles ? x % (TEXTURE_SIZE / 2) < 3 || y % (TEXTURE_SIZE / 2) < 3
          : surfaceFinish == DemoBuilding::Finish::Bricks
              ? y % (TEXTURE_SIZE / 8) < 2 || (x + brickRow % 2 * TEXTURE_SIZE / 8) % (TEXTURE_SIZE / 4) < 2
              : y % (TEXTURE_SIZE / 4) < 2;
      // Wood gets dark gaps between the planks, the other two get light joints.
      if (isJointPixel)
        image.SetPixel(x, y, surfaceFinish == DemoBuilding::Finish::Wood ? Mix(colour, BLACK, 0.5f) : jointColour);
    }
  return image;
}

// ---- shapes ----

std::uint32_t AddVertex(MeshData& mesh, const Vector3& position, const Vector3& normal, const Vector2& uv) {
  // The three lists run in parallel: one index selects the position, the normal and the texture
  // coordinates, so they must grow together.
  mesh.Positions.push_back(position);
  mesh.Normals.push_back(normal);
  mesh.Uv0.emplace_back(uv, 0, 0);
  return static_cast<std::uint32_t>(mesh.Positions.size() - 1);
}

// Takes the corners in order around the quad and splits it along the diagonal from a to c. The
// corners must run counterclockwise as seen from the front.
void AddQuad(MeshData& mesh, const std::array<std::uint32_t, 4>& vertices) {
  const auto [a, b, c, d] = vertices;
  mesh.Indices().insert(mesh.Indices().end(), {a, b, c, a, c, d});
}

// The front is the side that along x up points to, for the normal as well as for the order of the
// corners. Texture coordinates are in metres, so a texture of one square metre repeats on a larger
// face: a wall 3 m long gets u from 0 to 3.
void AddFace(MeshData& mesh, const Vector3& corner, const Vector3& along, const Vector3& up) {
  const Vector3 normal = glm::normalize(glm::cross(along, up));
  const float width = glm::length(along), height = glm::length(up);
  AddQuad(mesh, {AddVertex(mesh, corner, normal, {0, 0}), AddVertex(mesh, corner + along, normal, {width, 0}),
                 AddVertex(mesh, corner + along + up, normal, {width, height}),
                 AddVertex(mesh, corner + up, normal, {0, height})});
}

// Each face has four vertices of its own, 24 in all, because the normals differ at a shared
// corner. The directions are chosen so that each cross product points outwards, for example y x z
// = x for the first face. This needs high to be greater than low on each axis: a size of zero
// gives a normal of zero length, which can't be normalised.
void AddCuboid(MeshData& mesh, const Vector3& low, const Vector3& high) {
  const Vector3 size = high - low, x(size.x, 0, 0), y(0, size.y, 0), z(0, 0, size.z);
  AddFace(mesh, low + x, y, z);
  AddFace(mesh, low + y, -y, z);
  AddFace(mesh, low + x + y, -x, z);
  AddFace(mesh, low, x, z);
  AddFace(mesh, low + z, x, y);
  AddFace(mesh, low + y, x, -y);
}

// Adds a tube-like surface: segmentCount + 1 rings of vertices, each connected to the next ring. vertexAt(ring, angle)
// returns the position and the normal of a vertex.
template <class VertexAt>
void AddRings(MeshData& mesh, int segmentCount, VertexAt vertexAt) {
  // The mesh may already hold other shapes, such as the earlier tubes of a roof section, so the
  // indices start after their vertices.
  const auto firstVertexIndex = static_cast<std::uint32_t>(mesh.Positions.size());
  // The vertex at the full angle repeats the position of the first one but has u = 1 instead of 0.
  // Without it, the last side would run the texture backwards from 11/12 to 0.
  constexpr std::uint32_t RING_VERTEX_COUNT = TUBE_SIDES + 1;
  for (int ring = 0; ring <= segmentCount; ++ring)
    for (int side = 0; side <= TUBE_SIDES; ++side) {
      const auto [position, normal] =
          vertexAt(ring, 2 * std::numbers::pi_v<float> * static_cast<float>(side) / TUBE_SIDES);
      AddVertex(mesh, position, normal, {static_cast<float>(side) / TUBE_SIDES, ring});
    }
  for (std::uint32_t ring = 0; ring < static_cast<std::uint32_t>(segmentCount); ++ring)
    for (std::uint32_t side = 0; side < TUBE_SIDES; ++side) {
      const std::uint32_t vertexIndex = firstVertexIndex + ring * RING_VERTEX_COUNT + side;
      // For faces that look outwards, vertexAt must turn counterclockwise around the direction
      // that leads from one ring to the next, as both callers do.
      AddQuad(mesh,
              {vertexIndex, vertexIndex + 1, vertexIndex + RING_VERTEX_COUNT + 1, vertexIndex + RING_VERTEX_COUNT});
    }
}

// The tube is open at both ends. The two points must differ, as their distance gives the axis.
void AddTube(MeshData& mesh, const Vector3& from, const Vector3& to, float radius) {
  const Vector3 axis = glm::normalize(to - from);
  // The helper vector must not be parallel to the axis, or the cross product would be zero. An
  // upright column has the axis (0, 0, 1), so it uses the x axis instead of z.
  const Vector3 right = glm::normalize(glm::cross(std::abs(axis.z) < 0.9f ? Vector3(0, 0, 1) : Vector3(1, 0, 0), axis));
  const Vector3 up = glm::cross(axis, right);
  AddRings(mesh, 1, [&](int ring, float angle) {
    const Vector3 normal = right * std::cos(angle) + up * std::sin(angle);
    return std::pair((ring == 0 ? from : to) + normal * radius, normal);
  });
}

void AddBall(MeshData& mesh, const Vector3& centre, float radius) {
  AddRings(mesh, BALL_RINGS, [&](int ring, float angle) {
    // Goes from -90 degrees at ring 0 through 0 at ring 3 to 90 degrees at ring 6. The first and
    // the last ring shrink to a point, so one triangle of each quad next to them has practically
    // no area.
    const float elevationAngle = std::numbers::pi_v<float> * (static_cast<float>(ring) / BALL_RINGS - 0.5f);
    const Vector3 normal(std::cos(elevationAngle) * std::cos(angle), std::cos(elevationAngle) * std::sin(angle),
                         std::sin(elevationAngle));
    return std::pair(centre + normal * radius, normal);
  });
}

// Copies the value's memory as it is, in the byte order of the machine. The type decides how many
// bytes a field takes, which is why callers cast to types of fixed width. Use it only for plain
// values without pointers or padding.
template <class T>
void Append(std::string& bytes, const T& value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof(value));
}

// Expects parts from 0 to 1 and rounds them: an alpha of 0.35 becomes 89.
std::array<std::uint8_t, 4> BytesOf(Colour colour) {
  const auto toByte = [](float value) { return static_cast<std::uint8_t>(std::lround(value * 255)); };
  return {toByte(colour.R), toByte(colour.G), toByte(colour.B), toByte(colour.A)};
}

}  // namespace

// ---- the hall ----

DemoBuilding::DemoBuilding(int length) {
  const auto northEdgeY = static_cast<float>(WIDTH), eavesZ = static_cast<float>(EAVES_HEIGHT);
  // The last bay is cut off at the end of the hall: a length of 8 gives bays from 0 to 3, 3 to 6
  // and 6 to 8.
  for (int i = 0; i < length; i += BAY_LENGTH) {
    const auto bayWestX = static_cast<float>(i), bayEastX = static_cast<float>(std::min(i + BAY_LENGTH, length));
    // The top of the floor is at height 0, where the walls, columns and benches stand.
    AddBox("Floor", Finish::Tiles, {bayWestX, 0, -0.3f}, {bayEastX, northEdgeY, 0});
    for (const float wallY : {0.0f, northEdgeY - 0.3f}) {
      AddBox("Wall", Finish::Bricks, {bayWestX, wallY, 0}, {bayEastX, wallY + 0.3f, 1});
      // The pane is 4 cm thick and lies in the middle of the 30 cm wall. It fills the height
      // between the brick wall and the beam, and ends where the outer posts begin.
      AddBox("Window", Finish::Glass, {bayWestX + 0.1f, wallY + 0.13f, 1},
             {bayEastX - 0.1f, wallY + 0.17f, eavesZ - 0.3f});
      // The reference points into _elements, so finish the shape before the next AddElement:
      // adding to a vector, for instance, can move its elements.
      MeshData& windowFrameMesh = AddElement("Window frame", Finish::Steel).Shape;
      for (const float windowPostX : {bayWestX, (bayWestX + bayEastX) / 2 - 0.05f, bayEastX - 0.1f})
        AddCuboid(windowFrameMesh, {windowPostX, wallY + 0.1f, 1}, {windowPostX + 0.1f, wallY + 0.2f, eavesZ - 0.3f});
      AddBox("Beam", Finish::Steel, {bayWestX, wallY, eavesZ - 0.3f}, {bayEastX, wallY + 0.3f, eavesZ});
    }
    for (const float columnRowY : {3.0f, northEdgeY - 3}) {
      AddTube(AddElement("Column", Finish::Steel).Shape, {bayWestX + 0.5f, columnRowY, 0},
              {bayWestX + 0.5f, columnRowY, eavesZ}, 0.15f);
      MeshData& benchMesh = AddElement("Bench", Finish::Wood).Shape;
      // The seat's underside is at 0.4 m, where the legs end. Seat and legs share one mesh, so a
      // bench is one element with one id.
      AddCuboid(benchMesh, {bayWestX + 1, columnRowY - 0.25f, 0.4f}, {bayEastX - 0.4f, columnRowY + 0.25f, 0.46f});
      for (const float benchLegX : {bayWestX + 1.1f, bayEastX - 0.6f})
        AddCuboid(benchMesh, {benchLegX, columnRowY - 0.2f, 0}, {benchLegX + 0.08f, columnRowY + 0.2f, 0.4f});
    }
  }
  // Adds the walls at the western and the eastern end, each with a gate in the middle.
  for (const float wallX : {0.0f, static_cast<float>(length) - 0.3f}) {
    // The end walls start and stop 0.3 m from the outer edges, where the side walls stand, so that
    // the bricks don't overlap. The gate is 4 m wide and 3 m high, with the lintel filling the
    // space up to the eaves.
    AddBox("Wall", Finish::Bricks, {wallX, 0.3f, 0}, {wallX + 0.3f, northEdgeY / 2 - 2, eavesZ});
    AddBox("Wall", Finish::Bricks, {wallX, northEdgeY / 2 + 2, 0}, {wallX + 0.3f, northEdgeY - 0.3f, eavesZ});
    AddBox("Lintel", Finish::Steel, {wallX, northEdgeY / 2 - 2, 3}, {wallX + 0.3f, northEdgeY / 2 + 2, eavesZ});
  }
  for (int east = 0; east < length; ++east) AddRoofSection(east);
}

DemoBuilding::Element& DemoBuilding::AddElement(std::string name, Finish surface) {
  return _elements.emplace_back(Element{std::move(name), surface, {}});
}

void DemoBuilding::AddBox(std::string name, Finish surface, const Vector3& low, const Vector3& high) {
  AddCuboid(AddElement(std::move(name), surface).Shape, low, high);
}

// Adds one metre of the roof's frame: an upper and a lower grid of tubes, connected by slanting tubes.
void DemoBuilding::AddRoofSection(int east) {
  constexpr float TUBE_RADIUS = 0.025f, BALL_RADIUS = 0.06f;
  MeshData& roofFrameMesh = AddElement("Roof frame", Finish::Steel).Shape;
  // Upper joints lie on whole metres. Lower joints lie 0.7 m below them, in the middle of each
  // square of four upper joints.
  const auto upperJointAt = [&](int i, int j) { return Vector3(east + i, j, EAVES_HEIGHT + 0.9f); };
  const auto lowerJointAt = [&](int i, int j) { return Vector3(east + i + 0.5f, j + 0.5f, EAVES_HEIGHT + 0.2f); };
  for (int j = 0; j <= WIDTH; ++j) {
    // A section draws balls only for its own joints, those with i = 0. Its tubes towards i = 1 end
    // where the next section puts its balls, so no joint is drawn twice.
    AddBall(roofFrameMesh, upperJointAt(0, j), BALL_RADIUS);
    AddTube(roofFrameMesh, upperJointAt(0, j), upperJointAt(1, j), TUBE_RADIUS);
    // There is one more row of upper joints than of lower ones, so the last row has only its ball
    // and the tube to the east.
    if (j == WIDTH) break;
    AddTube(roofFrameMesh, upperJointAt(0, j), upperJointAt(0, j + 1), TUBE_RADIUS);
    AddBall(roofFrameMesh, lowerJointAt(0, j), BALL_RADIUS);
    AddTube(roofFrameMesh, lowerJointAt(0, j), lowerJointAt(1, j), TUBE_RADIUS);
    if (j + 1 < WIDTH) AddTube(roofFrameMesh, lowerJointAt(0, j), lowerJointAt(0, j + 1), TUBE_RADIUS);
    // Connects the lower joint with the four upper joints around it, which forms a pyramid
    // standing on its tip.
    for (const int i : {0, 1})
      for (const int k : {0, 1}) AddTube(roofFrameMesh, lowerJointAt(0, j), upperJointAt(i, j + k), TUBE_RADIUS);
  }
}

std::size_t DemoBuilding::TriangleCount() const {
  std::size_t triangleCount = 0;
  for (const Element& element : _elements) triangleCount += element.Shape.Indices().size() / 3;
  return triangleCount;
}

// ---- file formats ----

std::string DemoBuilding::CreateI3sMesh(bool hasNormals) const {
  // The end is 65535 because 65536 doesn't fit into 16 bits.
  constexpr std::uint16_t ATLAS_MIDDLE = 32768, ATLAS_END = 65535;  // texture coordinates
  std::string positions, normals, uvs, colours, textureRegions, elementIds, triangleRanges;
  std::int32_t triangleCount = 0;
  for (std::size_t elementId = 0; elementId < _elements.size(); ++elementId) {
    const Element& element = _elements[elementId];
    // The atlas has four regions: three textures, and a white region for elements without a texture.
    const int textureIndex = std::min(static_cast<int>(element.Surface), TEXTURE_COUNT);
    // Tiles get the upper left region, bricks the upper right, wood the lower left, and steel and
    // glass share the lower right. A fourth texture would take the place of the white region.
    // CreateI3sTexture must use the same arrangement.
    const std::uint16_t regionLeft = textureIndex % 2 == 0 ? 0 : ATLAS_MIDDLE,
                        regionTop = textureIndex / 2 == 0 ? 0 : ATLAS_MIDDLE;
    const std::array<std::uint16_t, 4> textureRegion{regionLeft, regionTop, regionLeft == 0 ? ATLAS_MIDDLE : ATLAS_END,
                                                     regionTop == 0 ? ATLAS_MIDDLE : ATLAS_END};
    // The colour and the texture are meant to be multiplied, so one of them is white: the colour
    // for textured elements, the texture region for the others.
    const auto colour = BytesOf(HasTexture(element.Surface) ? WHITE : ColourOf(element.Surface));
    // The format has no index list, so each triangle gets three vertices of its own, and shared
    // ones are written again.
    for (const std::uint32_t vertexIndex : element.Shape.Indices()) {
      Append(positions, element.Shape.Positions[vertexIndex]);
      // Without normals, zeros take their place, so the size and the position of the later blocks
      // stay the same.
      Append(normals, hasNormals ? element.Shape.Normals[vertexIndex] : Vector3(0));
      Append(uvs, Vector2(element.Shape.Uv0[vertexIndex]));
      Append(colours, colour);
      Append(textureRegions, textureRegion);
    }
    const auto elementTriangleCount = static_cast<std::int32_t>(element.Shape.Indices().size() / 3);
    Append(elementIds, static_cast<std::int64_t>(elementId));
    // The range includes its last triangle. The first two elements are boxes of 12 triangles each,
    // so they get 0 to 11 and 12 to 23.
    Append(triangleRanges, std::array{triangleCount, triangleCount + elementTriangleCount - 1});
    triangleCount += elementTriangleCount;
  }
  std::string meshFile;
  // The header can be written only now, as it holds the total number of vertices, three for each
  // triangle, and the number of elements.
  Append(meshFile, std::array{3 * triangleCount, static_cast<std::int32_t>(_elements.size())});
  // The order in this list is the order of the blocks in the file.
  for (const std::string& meshFilePart : {positions, normals, uvs, colours, textureRegions, elementIds, triangleRanges})
    meshFile += meshFilePart;
  return meshFile;
}

std::string DemoBuilding::CreateI3sTexture() const {
  Image atlas(2 * TEXTURE_SIZE, 2 * TEXTURE_SIZE, WHITE);
  for (int textureIndex = 0; textureIndex < TEXTURE_COUNT; ++textureIndex) {
    const Image texture = DrawTexture(static_cast<Finish>(textureIndex));
    // Pixel rows count from the bottom, while the regions in CreateI3sMesh count from the top.
    // Tiles and bricks therefore go to the rows from 128, and wood to those from 0. The fourth
    // quarter keeps the white of the new image.
    const int regionLeft = textureIndex % 2 * TEXTURE_SIZE, regionBottom = textureIndex / 2 == 0 ? TEXTURE_SIZE : 0;
    for (int y = 0; y < TEXTURE_SIZE; ++y)
      for (int x = 0; x < TEXTURE_SIZE; ++x) atlas.SetPixel(regionLeft + x, regionBottom + y, texture.PixelAt(x, y));
  }
  return EncodePng(atlas);
}

std::string DemoBuilding::CreateIModel() const {
  // The header has 4 bytes for the size, 8 for the id, 4 for the colour and 4 for each of the two
  // counts. A vertex has 24 bytes for the position in doubles, 12 for the normal and 8 for the
  // texture coordinates. Change these sizes together with the Append calls below.
  constexpr std::size_t ELEMENT_HEADER_SIZE = 24, INDEX_SIZE = 4, VERTEX_SIZE = 44;
  std::string modelFile;
  for (std::size_t elementId = 0; elementId < _elements.size(); ++elementId) {
    const MeshData& elementMesh = _elements[elementId].Shape;
    auto colour = BytesOf(ColourOf(_elements[elementId].Surface));
    // The last byte holds transparency instead of opacity: glass with an alpha of 89 gets 166, and
    // an opaque finish gets 0.
    colour[3] = static_cast<std::uint8_t>(255 - colour[3]);
    const std::size_t indexCount = elementMesh.Indices().size(), vertexCount = elementMesh.Positions.size();
    // The size counts the whole record including this field. A box with 36 indices and 24 vertices
    // gives 24 + 144 + 1056 = 1224. Records follow each other without a total count, so a reader
    // needs the size to find the next one.
    Append(modelFile,
           static_cast<std::int32_t>(ELEMENT_HEADER_SIZE + indexCount * INDEX_SIZE + vertexCount * VERTEX_SIZE));
    Append(modelFile, static_cast<std::int64_t>(elementId));
    Append(modelFile, colour);
    Append(modelFile, std::array{static_cast<std::int32_t>(indexCount), static_cast<std::int32_t>(vertexCount)});
    // Indices count from 0 within each element, as each has its own vertex list.
    for (const std::uint32_t vertexIndex : elementMesh.Indices()) Append(modelFile, vertexIndex);
    for (const Vector3& position : elementMesh.Positions) Append(modelFile, glm::dvec3(position));
    for (const Vector3& normal : elementMesh.Normals) Append(modelFile, normal);
    for (const Vector4& uv : elementMesh.Uv0) Append(modelFile, Vector2(uv));
  }
  return modelFile;
}

std::string DemoBuilding::CreateGlb(GlbWriter::Compression compression) const {
  // GLB has y up, so height moves to y, and north becomes -z. This is a rotation, not a mirroring,
  // so the triangles keep their front sides.
  const auto toGlbAxes = [](const Vector3& position) { return Vector3(position.x, position.z, -position.y); };
  GlbWriter glbWriter(compression);
  std::vector<std::string> nodes, roots, meshes, materials, images, textures;
  for (std::size_t elementId = 0; elementId < _elements.size(); ++elementId) {
    // A copy, since the axes are changed in place and the other formats need the original.
    MeshData elementMesh = _elements[elementId].Shape;
    std::ranges::transform(elementMesh.Positions, elementMesh.Positions.begin(), toGlbAxes);
    std::ranges::transform(elementMesh.Normals, elementMesh.Normals.begin(), toGlbAxes);
    // The material number is the value of the finish, so the loop below must add exactly one
    // material for each finish, in the order of the enum.
    meshes.push_back(Format(R"({{"primitives":[{{{0},"material":{1}}}]}})", glbWriter.AddMesh(elementMesh),
                            static_cast<int>(_elements[elementId].Surface)));
    nodes.push_back(Format(R"({{"name":"{0}","mesh":{0}}})", elementId));
    roots.push_back(std::to_string(elementId));
  }
  for (int surfaceFinishIndex = 0; surfaceFinishIndex <= static_cast<int>(Finish::Glass); ++surfaceFinishIndex) {
    const auto surfaceFinish = static_cast<Finish>(surfaceFinishIndex);
    if (HasTexture(surfaceFinish)) {
      images.push_back(Format(R"({{"bufferView":{0},"mimeType":"image/png"}})",
                              glbWriter.AddPicture(EncodePng(DrawTexture(surfaceFinish)))));
      // Image and texture share the number of the finish, which works only as long as the finishes
      // with a texture come first in the enum.
      textures.push_back(Format(R"({{"source":{0}}})", surfaceFinishIndex));
      materials.push_back(
          Format(R"({{"pbrMetallicRoughness":{{"baseColorTexture":{{"index":{0}}},"metallicFactor":0}}}})",
                 surfaceFinishIndex));
      continue;
    }
    // Colour factors in glTF are linear, while ColourOf returns values as shown on a screen: 0.82
    // becomes about 0.65. Alpha is not a brightness, so it is passed on unchanged.
    const auto gammaToLinear = [](float gamma) { return std::pow(gamma, 2.2f); };
    const Colour colour = ColourOf(surfaceFinish);
    materials.push_back(Format(
        R"({{"pbrMetallicRoughness":{{"baseColorFactor":[{0},{1},{2},{3}],"metallicFactor":0}},"alphaMode":"{4}"}})",
        gammaToLinear(colour.R), gammaToLinear(colour.G), gammaToLinear(colour.B), colour.A,
        colour.A < 1 ? "BLEND" : "OPAQUE"));
  }
  return glbWriter.CreateFile(Format(
      R"("scene":0,"scenes":[{{"nodes":[{0}]}}],"nodes":[{1}],"meshes":[{2}],"materials":[{3}],"textures":[{4}],)"
      R"("images":[{5}])",
      Join(roots, ","), Join(nodes, ","), Join(meshes, ","), Join(materials, ","), Join(textures, ","),
      Join(images, ",")));
}

}  // namespace plom
