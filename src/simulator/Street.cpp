/*
 * Builds a street of simple meshes from the scenario and renders it from the phone's true pose, as
 * the picture that the phone's camera would see. Build() comes first: it creates the root object
 * and the camera that the other methods use. It cuts the ground into rectangles, so that trenches
 * and hills replace the flat road, then adds the objects, dims all colours and tilts the whole
 * site. DrawCameraImage() renders into a texture behind the application, and Capture() reads the
 * same texture back.
 */
#include "Street.h"

#include <ZXing/BarcodeFormat.h>
#include <ZXing/BitMatrix.h>
#include <ZXing/MultiFormatWriter.h>

#include "Graphics.h"
#include "SiteGround.h"

namespace plom {
namespace {

constexpr Colour SKY_COLOUR{0.62f, 0.75f, 0.88f, 1};
constexpr Colour ASPHALT_COLOUR{0.36f, 0.37f, 0.39f, 1};
constexpr Colour PAVEMENT_COLOUR{0.62f, 0.61f, 0.58f, 1};
constexpr Colour KERB_COLOUR{0.78f, 0.77f, 0.74f, 1};
constexpr std::array BRICK_COLOURS{Colour{0.71f, 0.5f, 0.42f, 1}, Colour{0.8f, 0.74f, 0.62f, 1},
                                   Colour{0.6f, 0.63f, 0.68f, 1}};
constexpr Colour WINDOW_COLOUR{0.25f, 0.31f, 0.38f, 1};
constexpr Colour WOOD_COLOUR{0.55f, 0.4f, 0.27f, 1};
constexpr float KERB_HEIGHT = 0.12f;
constexpr Colour LEAF_COLOUR{0.24f, 0.4f, 0.2f, 1};
constexpr Colour SOIL_COLOUR{0.45f, 0.34f, 0.25f, 1};
constexpr Colour PIPE_COLOUR{0.2f, 0.42f, 0.66f, 1};
// The ground reaches from -400 to 400 in both directions. Parts of hills beyond it are not drawn.
constexpr float SITE_HALF_SIZE = 400;  // metres
constexpr float ROAD_THICKNESS = 0.2f;

SceneObject& AddMeshObject(SceneObject& root, const char* name, MeshPtr mesh, Colour colour) {
  const auto object = SceneObject::Create(name, &root);
  object->SetLayer(BACKDROP_LAYER);
  auto& renderer = object->Add<MeshRenderer>();
  renderer.SetSharedMesh(std::move(mesh));
  // Each object gets a material of its own, because Build() later dims the colour of every
  // renderer's material. A shared one would be dimmed several times.
  auto material = std::make_shared<Material>("Standard");
  material->SetMainColour(colour);
  renderer.SetSharedMaterial(std::move(material));
  return *object;
}

void AddBox(SceneObject& root, const char* name, const Vector3& minimum, const Vector3& size, Colour colour) {
  SceneObject& box = AddMeshObject(root, name, CubeMesh(), colour);
  // The cube's origin is its centre: a box from 10 with size 4 has its centre at 12. Positions are
  // those of a level site, since Build() tilts the root only after all boxes are in place.
  box.SetPosition(minimum + size / 2.0f);
  box.SetLocalScale(size);
}

// Adds a house with rows of windows on all four sides.
void AddHouse(SceneObject& root, const Vector3& southWestCorner, const Vector3& size, Colour colour) {
  AddBox(root, "House", southWestCorner, size, colour);
  constexpr float STOREY_HEIGHT = 3, WINDOW_WIDTH = 1.1f, WINDOW_HEIGHT = 1.4f, WINDOW_SPACING = 2.5f,
                  WINDOW_DEPTH = 0.04f;
  // A row is added only if it ends below the roof. A house 6 metres high gets rows at 1 and 4
  // metres.
  for (float y = 1; y + WINDOW_HEIGHT < size.y; y += STOREY_HEIGHT) {
    // Each box runs through the whole house and sticks out by WINDOW_DEPTH at both ends, so one
    // box makes the windows on two opposite sides.
    for (float x = 1; x + WINDOW_WIDTH < size.x; x += WINDOW_SPACING)
      AddBox(root, "Window", southWestCorner + Vector3(x, y, -WINDOW_DEPTH),
             {WINDOW_WIDTH, WINDOW_HEIGHT, size.z + 2 * WINDOW_DEPTH}, WINDOW_COLOUR);
    for (float z = 1; z + WINDOW_WIDTH < size.z; z += WINDOW_SPACING)
      AddBox(root, "Window", southWestCorner + Vector3(-WINDOW_DEPTH, y, z),
             {size.x + 2 * WINDOW_DEPTH, WINDOW_HEIGHT, WINDOW_WIDTH}, WINDOW_COLOUR);
  }
}

void AddTable(SceneObject& root, const Vector3& southWestCorner, const Vector3& size) {
  constexpr float BOARD_THICKNESS = 0.04f, LEG_THICKNESS = 0.06f;  // metres
  // The board's upper side is at the full height of the table, and the legs end below the board.
  AddBox(root, "Table", southWestCorner + UP * (size.y - BOARD_THICKNESS), {size.x, BOARD_THICKNESS, size.z},
         WOOD_COLOUR);
  for (const float x : {0.0f, size.x - LEG_THICKNESS})
    for (const float z : {0.0f, size.z - LEG_THICKNESS})
      AddBox(root, "TableLeg", southWestCorner + Vector3(x, 0, z),
             {LEG_THICKNESS, size.y - BOARD_THICKNESS, LEG_THICKNESS}, WOOD_COLOUR);
}

// A level area. The y of these vectors points north and corresponds to z in a Vector3.
struct GroundRectangle {
  Vector2 SouthWest, NorthEast;
};

std::vector<GroundRectangle> GroundWithin(const GroundRectangle& area, const std::vector<GroundRectangle>& ground) {
  std::vector<GroundRectangle> groundInArea;
  for (const GroundRectangle& rectangle : ground) {
    const GroundRectangle overlap{glm::max(area.SouthWest, rectangle.SouthWest),
                                  glm::min(area.NorthEast, rectangle.NorthEast)};
    // Areas that only touch at an edge have no overlap. AddHillside() needs this, because it
    // divides by column and row counts that must not be 0.
    if (overlap.SouthWest.x < overlap.NorthEast.x && overlap.SouthWest.y < overlap.NorthEast.y)
      groundInArea.push_back(overlap);
  }
  return groundInArea;
}

// Returns the ground outside of the area.
std::vector<GroundRectangle> GroundWithout(const GroundRectangle& area, const std::vector<GroundRectangle>& ground) {
  std::vector<GroundRectangle> remainingGround;
  for (const GroundRectangle& rectangle : ground) {
    // Limits the hole to the rectangle. If the area lies outside, the hole has no width or no
    // height, and the pieces below still cover the whole rectangle, though perhaps in several
    // parts.
    const Vector2 holeSouthWest = glm::clamp(area.SouthWest, rectangle.SouthWest, rectangle.NorthEast),
                  holeNorthEast = glm::clamp(area.NorthEast, rectangle.SouthWest, rectangle.NorthEast);
    // The southern and northern strips take the full width, the western and eastern ones only the
    // part beside the hole, so no pieces overlap. A 10 by 10 rectangle with a 2 by 2 hole in its
    // middle leaves 40 + 40 + 8 + 8 = 96. Pieces without an area are dropped.
    for (const GroundRectangle& remainingPiece :
         {GroundRectangle{rectangle.SouthWest, {rectangle.NorthEast.x, holeSouthWest.y}},
          GroundRectangle{{rectangle.SouthWest.x, holeNorthEast.y}, rectangle.NorthEast},
          GroundRectangle{{rectangle.SouthWest.x, holeSouthWest.y}, {holeSouthWest.x, holeNorthEast.y}},
          GroundRectangle{{holeNorthEast.x, holeSouthWest.y}, {rectangle.NorthEast.x, holeNorthEast.y}}})
      if (remainingPiece.SouthWest.x < remainingPiece.NorthEast.x &&
          remainingPiece.SouthWest.y < remainingPiece.NorthEast.y)
        remainingGround.push_back(remainingPiece);
  }
  return remainingGround;
}

// Adds the part of a hill that is inside the rectangle, as a grid of squares.
void AddHillside(SceneObject& root, const GroundRectangle& rectangle, const SiteGround& ground) {
  constexpr float SQUARE_SIZE = 4;  // metres
  const Vector2 rectangleSize = rectangle.NorthEast - rectangle.SouthWest;
  // Rounds up, so that the grid ends exactly at the rectangle's edges with squares of at most
  // SQUARE_SIZE. A side of 10 metres gets 3 columns of 3.33 metres.
  const auto columnCount = static_cast<std::uint32_t>(std::ceil(rectangleSize.x / SQUARE_SIZE)),
             rowCount = static_cast<std::uint32_t>(std::ceil(rectangleSize.y / SQUARE_SIZE));
  MeshData mesh;
  for (std::uint32_t row = 0; row <= rowCount; ++row)
    for (std::uint32_t column = 0; column <= columnCount; ++column) {
      const Vector2 position =
          rectangle.SouthWest + rectangleSize * Vector2(column, row) / Vector2(columnCount, rowCount);
      mesh.Positions.emplace_back(position.x, ground.HillHeightAt(position.x, position.y), position.y);
      // The last row and column only supply corners for the squares before them.
      if (row == rowCount || column == columnCount) continue;
      // Each row has one more vertex than columns. With 3 columns, the square in row 1, column 2
      // starts at vertex 6, and its north-west corner is 10. The indices may refer to vertices
      // that later passes add.
      const std::uint32_t southWestIndex = row * (columnCount + 1) + column,
                          northWestIndex = southWestIndex + columnCount + 1;
      // Both triangles run clockwise as seen from above: south-west, north-west, north-east, then
      // south-west, north-east, south-east.
      mesh.Indices().insert(mesh.Indices().end(), {southWestIndex, northWestIndex, northWestIndex + 1, southWestIndex,
                                                   northWestIndex + 1, southWestIndex + 1});
    }
  mesh.RecalculateNormals();
  AddMeshObject(root, "Road", std::make_shared<Mesh>(std::move(mesh)), ASPHALT_COLOUR);
}

// Adds a trench with a floor and walls of soil, and the open pipe if the line describes one.
void AddTrench(SceneObject& root, const Vector3& southWestCorner, const Vector3& size, const FileLine& line) {
  constexpr float WALL_THICKNESS = 0.05f;  // metres
  // The floor lies below the depth, so that its upper side is exactly at -size.y. The walls stand
  // outside the opening and end at street level, which leaves the full width and length free.
  AddBox(root, "Trench", southWestCorner - UP * (size.y + WALL_THICKNESS), {size.x, WALL_THICKNESS, size.z},
         SOIL_COLOUR);
  for (const float x : {-WALL_THICKNESS, size.x})
    AddBox(root, "Trench", southWestCorner + Vector3(x, -size.y, 0), {WALL_THICKNESS, size.y, size.z}, SOIL_COLOUR);
  for (const float z : {-WALL_THICKNESS, size.z})
    AddBox(root, "Trench", southWestCorner + Vector3(0, -size.y, z), {size.x, size.y, WALL_THICKNESS}, SOIL_COLOUR);
  const auto pipeDepth = static_cast<float>(line.NumberArgumentOr(5, 0, "the pipe's depth"));
  const auto pipeDiameter = static_cast<float>(line.NumberArgumentOr(6, 0, "the pipe's diameter"));
  // Without a diameter in the line, the trench stays empty.
  if (pipeDiameter <= 0) return;
  AddBox(root, "BarePipe", {}, Vector3(1), PIPE_COLOUR);
  // AddBox() returns nothing, so the pipe is fetched as the root's last child. No other object may
  // be added in between. Its mesh, position and scale replace those of the box.
  SceneObject& pipe = *root.Children().back();
  pipe.Get<MeshRenderer>()->SetSharedMesh(CylinderMesh());
  pipe.SetPosition(southWestCorner + Vector3(size.x / 2, -pipeDepth, size.z / 2));
  // Lays the cylinder's y axis from east to west. The scale along y is therefore the trench's
  // width, and x and z take the diameter.
  pipe.SetRotation(FromEuler({0, 0, 90}));
  pipe.SetLocalScale({pipeDiameter, size.x, pipeDiameter});
}

TexturePtr CreateQrCodeTexture(const std::string& text) {
  // The size 0 asks for the smallest image, with one pixel per module. The nearest filter below
  // keeps the edges sharp when it is enlarged.
  const auto qrMatrix = ZXing::MultiFormatWriter(ZXing::BarcodeFormat::QRCode).setMargin(3).encode(text, 0, 0);
  Image image(qrMatrix.width(), qrMatrix.height());
  // The matrix starts with its top row, the image with its bottom row, so the rows are swapped.
  for (int y = 0; y < image.Height; ++y)
    for (int x = 0; x < image.Width; ++x) image.SetPixel(x, image.Height - 1 - y, qrMatrix.get(x, y) ? BLACK : WHITE);
  return std::make_shared<Texture>(std::move(image), Texture::Filter::Nearest);
}

}  // namespace

void Street::Build(const Scenario& scenario) {
  _root = SceneObject::Create("SimulatedStreet");
  _root->SetLayer(BACKDROP_LAYER);
  std::vector<GroundRectangle> flatGround{{Vector2(-SITE_HALF_SIZE), Vector2(SITE_HALF_SIZE)}};
  // Trenches come before hills, so that their openings are also missing from the hillsides.
  for (const FileLine& line : scenario.FindLines("trench")) {
    const Vector3 southWestCorner(line.NumberArgument(0, "metres east"), 0, line.NumberArgument(1, "metres north"));
    // The line gives the length before the depth, but y, the vertical size, is the middle
    // component.
    const Vector3 trenchSize(line.NumberArgument(2, "a width"), line.NumberArgument(4, "a depth"),
                             line.NumberArgument(3, "a length"));
    flatGround = GroundWithout(
        {{southWestCorner.x, southWestCorner.z}, {southWestCorner.x + trenchSize.x, southWestCorner.z + trenchSize.z}},
        flatGround);
    AddTrench(*_root, southWestCorner, trenchSize, line);
  }
  for (const SiteGround::Hill& hill : _walk->Ground().Hills()) {
    const Vector2 hillTop(hill.East, hill.North), radius(hill.Radius);
    const GroundRectangle hillArea{hillTop - radius, hillTop + radius};
    for (const GroundRectangle& rectangle : GroundWithin(hillArea, flatGround))
      AddHillside(*_root, rectangle, _walk->Ground());
    // Takes the hill's square out of the flat ground. If the square of a later hill overlaps it,
    // that hill adds only the rest, and no ground is drawn twice.
    flatGround = GroundWithout(hillArea, flatGround);
  }
  for (const GroundRectangle& rectangle : flatGround) {
    const Vector2 rectangleSize = rectangle.NorthEast - rectangle.SouthWest;
    // The upper side of the road is at height 0.
    AddBox(*_root, "Road", {rectangle.SouthWest.x, -ROAD_THICKNESS, rectangle.SouthWest.y},
           {rectangleSize.x, ROAD_THICKNESS, rectangleSize.y}, ASPHALT_COLOUR);
  }
  for (const FileLine& kerbLine : scenario.FindLines("kerb")) {
    const auto readNumber = [&](std::size_t i, const char* meaning) {
      return static_cast<float>(kerbLine.NumberArgument(i, meaning));
    };
    // Anything wider than 1 metre is coloured as a pavement, and exactly 1 metre still as a kerb.
    const bool isPavement = kerbLine.NumberArgumentOr(3, 1, "a width") > 1;
    AddBox(*_root, "Kerb", {readNumber(0, "metres east"), 0, readNumber(1, "metres north")},
           {readNumber(2, "a length"), KERB_HEIGHT, readNumber(3, "a width")},
           isPavement ? PAVEMENT_COLOUR : KERB_COLOUR);
  }
  const auto southWestCornerOf = [](const FileLine& line) {
    return Vector3(line.NumberArgument(0, "metres east"), 0, line.NumberArgument(1, "metres north"));
  };
  const auto sizeOf = [](const FileLine& line) {
    return Vector3(line.NumberArgument(2, "a width"), line.NumberArgument(4, "a height"),
                   line.NumberArgument(3, "a depth"));
  };
  std::size_t houseCount = 0;
  // The colours repeat: with three of them, the fourth house looks like the first.
  for (const FileLine& houseLine : scenario.FindLines("house"))
    AddHouse(*_root, southWestCornerOf(houseLine), sizeOf(houseLine),
             BRICK_COLOURS[houseCount++ % BRICK_COLOURS.size()]);
  for (const FileLine& tableLine : scenario.FindLines("table"))
    AddTable(*_root, southWestCornerOf(tableLine), sizeOf(tableLine));
  for (const FileLine& hedgeLine : scenario.FindLines("hedge"))
    AddBox(*_root, "Hedge", southWestCornerOf(hedgeLine), sizeOf(hedgeLine), LEAF_COLOUR);
  const FileLine* daylightLine = scenario.FindLastLine("daylight");
  const auto brightness = static_cast<float>(daylightLine ? daylightLine->NumberArgument(0, "a brightness") : 1);
  const auto applyDaylight = [brightness](Colour colour) {
    return Colour{brightness * colour.R, brightness * colour.G, brightness * colour.B, colour.A};
  };
  // Must follow the last added object, or that object would keep its full brightness. The sky is
  // dimmed separately below, as it is only a clear colour.
  for (auto* renderer : _root->GetAllInChildren<MeshRenderer>()) {
    Material& material = *renderer->SharedMaterial();
    material.SetMainColour(applyDaylight(material.MainColour()));
  }
  const Vector2 slope(_walk->Ground().SlopeEast(), _walk->Ground().SlopeNorth());
  // Turns the vertical to the normal of the sloping ground, and everything on the site with it. A
  // rise of 0.1 to the east gives the normal (-0.1, 1, 0) before scaling, which leans west.
  _root->SetRotation(Quaternion(UP, glm::normalize(Vector3(-slope.x, 1, -slope.y))));
  const auto cameraObject = SceneObject::Create("SimulatedLens", _root.Get());
  auto& camera = cameraObject->Add<Camera>();
  camera.LayerMask = 1u << BACKDROP_LAYER;
  camera.ClearColour = applyDaylight(SKY_COLOUR);
  camera.SetEnabled(false);  // only DrawCameraImage() renders this camera, before all others
  _camera = &camera;
}

void Street::DrawCameraImage() {
  if (!_camera || !HasGraphics()) return;
  // Without the permission, also takes away a picture that was shown before.
  if (!MayUseCamera()) return SetCameraBackground(nullptr);
  const Vector2 screenSize = ScreenSize();
  // The texture follows the size of the screen, for example after a rotation.
  if (!_camera->TargetTexture || _camera->SizeInPixels() != screenSize)
    _camera->TargetTexture = Texture::CreateTarget(static_cast<int>(screenSize.x), static_cast<int>(screenSize.y));
  SetCameraBackground(_camera->TargetTexture);
  const TruePose phonePose = _walk->CurrentPose();
  // The pose's height is above the ground, but the scene needs it above the site's origin. On a
  // hill, the camera would otherwise be too low.
  _camera->Object().SetPosition(_walk->WithHeightAboveOrigin(phonePose.Position));
  _camera->Object().SetRotation(phonePose.Rotation());
  // Uses the projection of the AR session, so that virtual objects and the street line up.
  _camera->Projection = _ar->CameraProjection(screenSize.x / screenSize.y, _camera->NearMetres, _camera->FarMetres);
  _camera->DrawNow();
}

CameraFrame Street::Capture(int maximumWidth) {
  if (_ar->State() == ArTrackingState::None || !MayUseCamera()) return {};
  // Draws again, so that the frame shows the pose of this moment and not that of the last drawn
  // frame.
  DrawCameraImage();
  // Without a rendered texture, the caller still gets a plain image in the colour of the sky.
  Image cameraImage = _camera && _camera->TargetTexture ? _camera->TargetTexture->Pixels() : Image(64, 128, SKY_COLOUR);
  // Multiplies before the integer division, to keep the proportions: 1080 by 2400 with a maximum
  // of 540 becomes 540 by 1200.
  if (cameraImage.Width > maximumWidth)
    cameraImage = Resized(cameraImage, maximumWidth, cameraImage.Height * maximumWidth / cameraImage.Width);
  return {cameraImage.Width, cameraImage.Height, std::move(cameraImage.Rgba)};
}

void Street::ShowQrCode(const std::string& text) {
  // Removes the previous code first, so there is at most one. An empty text only removes it.
  DestroyNow(_qrCode);
  if (text.empty() || !_camera) return;
  // As a child of the camera, the code stays half a metre in front of the lens wherever the phone
  // moves. It needs the camera from Build(), and being added later, it is not dimmed by the
  // daylight.
  _qrCode = SceneObject::Create("Code", &_camera->Object());
  _qrCode->SetLayer(BACKDROP_LAYER);
  _qrCode->SetLocalPosition({0, 0, 0.5f});
  _qrCode->SetLocalScale(Vector3(0.22f));
  auto& renderer = _qrCode->Add<MeshRenderer>();
  renderer.SetSharedMesh(QuadMesh());
  auto material = std::make_shared<Material>("VertexColour");
  material->SetMainTexture(CreateQrCodeTexture(text));
  renderer.SetSharedMaterial(std::move(material));
}

}  // namespace plom
