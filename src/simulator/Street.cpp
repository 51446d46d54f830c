#include "Street.h"

#include <ZXing/BarcodeFormat.h>
#include <ZXing/BitMatrix.h>
#include <ZXing/MultiFormatWriter.h>

#include "Graphics.h"
#include "SiteGround.h"

namespace plom {
namespace {

constexpr Colour SKY{0.62f, 0.75f, 0.88f, 1};
constexpr Colour ASPHALT{0.36f, 0.37f, 0.39f, 1};
constexpr Colour PAVEMENT{0.62f, 0.61f, 0.58f, 1};
constexpr Colour KERB{0.78f, 0.77f, 0.74f, 1};
constexpr std::array BRICKS{Colour{0.71f, 0.5f, 0.42f, 1}, Colour{0.8f, 0.74f, 0.62f, 1},
                            Colour{0.6f, 0.63f, 0.68f, 1}};
constexpr Colour WINDOW{0.25f, 0.31f, 0.38f, 1};
constexpr Colour WOOD{0.55f, 0.4f, 0.27f, 1};
constexpr float KERB_HEIGHT = 0.12f;
constexpr Colour LEAVES{0.24f, 0.4f, 0.2f, 1};
constexpr Colour SOIL{0.45f, 0.34f, 0.25f, 1};
constexpr Colour PIPE{0.2f, 0.42f, 0.66f, 1};
constexpr float SITE_REACH = 400;  // metres
constexpr float ROAD_THICKNESS = 0.2f;

SceneObject& AddPart(SceneObject& root, const char* name, MeshPtr mesh, Colour colour) {
  const auto object = SceneObject::Create(name, &root);
  object->SetLayer(BACKDROP_LAYER);
  auto& renderer = object->Add<MeshRenderer>();
  renderer.SetSharedMesh(std::move(mesh));
  auto material = std::make_shared<Material>("Standard");
  material->SetMainColour(colour);
  renderer.SetSharedMaterial(std::move(material));
  return *object;
}

void AddBox(SceneObject& root, const char* name, const Vector3& minimum, const Vector3& size, Colour colour) {
  SceneObject& box = AddPart(root, name, CubeMesh(), colour);
  box.SetPosition(minimum + size / 2.0f);
  box.SetLocalScale(size);
}

// Adds a house with rows of windows on all four sides.
void AddHouse(SceneObject& root, const Vector3& corner, const Vector3& size, Colour colour) {
  AddBox(root, "House", corner, size, colour);
  constexpr float STOREY = 3, WIDTH = 1.1f, HEIGHT = 1.4f, SPACING = 2.5f, DEPTH = 0.04f;
  for (float y = 1; y + HEIGHT < size.y; y += STOREY) {
    for (float x = 1; x + WIDTH < size.x; x += SPACING)
      AddBox(root, "Window", corner + Vector3(x, y, -DEPTH), {WIDTH, HEIGHT, size.z + 2 * DEPTH}, WINDOW);
    for (float z = 1; z + WIDTH < size.z; z += SPACING)
      AddBox(root, "Window", corner + Vector3(-DEPTH, y, z), {size.x + 2 * DEPTH, HEIGHT, WIDTH}, WINDOW);
  }
}

void AddTable(SceneObject& root, const Vector3& corner, const Vector3& size) {
  constexpr float BOARD = 0.04f, LEG = 0.06f;  // metres
  AddBox(root, "Table", corner + UP * (size.y - BOARD), {size.x, BOARD, size.z}, WOOD);
  for (const float x : {0.0f, size.x - LEG})
    for (const float z : {0.0f, size.z - LEG})
      AddBox(root, "TableLeg", corner + Vector3(x, 0, z), {LEG, size.y - BOARD, LEG}, WOOD);
}

struct Patch {
  Vector2 SouthWest, NorthEast;
};

std::vector<Patch> Overlaps(const Patch& area, const std::vector<Patch>& ground) {
  std::vector<Patch> overlaps;
  for (const Patch& patch : ground) {
    const Patch common{glm::max(area.SouthWest, patch.SouthWest), glm::min(area.NorthEast, patch.NorthEast)};
    if (common.SouthWest.x < common.NorthEast.x && common.SouthWest.y < common.NorthEast.y) overlaps.push_back(common);
  }
  return overlaps;
}

// Returns the ground without the area of the hole.
std::vector<Patch> Without(const Patch& hole, const std::vector<Patch>& ground) {
  std::vector<Patch> remaining;
  for (const Patch& patch : ground) {
    const Vector2 low = glm::clamp(hole.SouthWest, patch.SouthWest, patch.NorthEast),
                  high = glm::clamp(hole.NorthEast, patch.SouthWest, patch.NorthEast);
    for (const Patch& piece :
         {Patch{patch.SouthWest, {patch.NorthEast.x, low.y}}, Patch{{patch.SouthWest.x, high.y}, patch.NorthEast},
          Patch{{patch.SouthWest.x, low.y}, {low.x, high.y}}, Patch{{high.x, low.y}, {patch.NorthEast.x, high.y}}})
      if (piece.SouthWest.x < piece.NorthEast.x && piece.SouthWest.y < piece.NorthEast.y) remaining.push_back(piece);
  }
  return remaining;
}

// Adds the ground of a hill, as a grid of squares.
void AddHillside(SceneObject& root, const Patch& patch, const SiteGround& ground) {
  constexpr float SQUARE = 4;  // metres
  const Vector2 size = patch.NorthEast - patch.SouthWest;
  const auto columns = static_cast<std::uint32_t>(std::ceil(size.x / SQUARE)),
             rows = static_cast<std::uint32_t>(std::ceil(size.y / SQUARE));
  MeshData mesh;
  for (std::uint32_t row = 0; row <= rows; ++row)
    for (std::uint32_t column = 0; column <= columns; ++column) {
      const Vector2 position = patch.SouthWest + size * Vector2(column, row) / Vector2(columns, rows);
      mesh.Positions.emplace_back(position.x, ground.HillsAt(position.x, position.y), position.y);
      if (row == rows || column == columns) continue;
      const std::uint32_t corner = row * (columns + 1) + column, above = corner + columns + 1;
      mesh.Indices().insert(mesh.Indices().end(), {corner, above, above + 1, corner, above + 1, corner + 1});
    }
  mesh.RecalculateNormals();
  AddPart(root, "Road", std::make_shared<Mesh>(std::move(mesh)), ASPHALT);
}

// Adds a trench with a floor and walls of soil, and the open pipe if the line describes one.
void AddTrench(SceneObject& root, const Vector3& corner, const Vector3& size, const FileLine& line) {
  constexpr float WALL = 0.05f;  // metres
  AddBox(root, "Trench", corner - UP * (size.y + WALL), {size.x, WALL, size.z}, SOIL);
  for (const float x : {-WALL, size.x})
    AddBox(root, "Trench", corner + Vector3(x, -size.y, 0), {WALL, size.y, size.z}, SOIL);
  for (const float z : {-WALL, size.z})
    AddBox(root, "Trench", corner + Vector3(0, -size.y, z), {size.x, size.y, WALL}, SOIL);
  const auto depth = static_cast<float>(line.NumberOr(5, 0, "the pipe's depth"));
  const auto diameter = static_cast<float>(line.NumberOr(6, 0, "the pipe's diameter"));
  if (diameter <= 0) return;
  AddBox(root, "BarePipe", {}, Vector3(1), PIPE);
  SceneObject& pipe = *root.Children().back();
  pipe.Get<MeshRenderer>()->SetSharedMesh(CylinderMesh());
  pipe.SetPosition(corner + Vector3(size.x / 2, -depth, size.z / 2));
  pipe.SetRotation(FromEuler({0, 0, 90}));
  pipe.SetLocalScale({diameter, size.x, diameter});
}

TexturePtr QrCodeTexture(const std::string& text) {
  const auto matrix = ZXing::MultiFormatWriter(ZXing::BarcodeFormat::QRCode).setMargin(3).encode(text, 0, 0);
  Image image(matrix.width(), matrix.height());
  for (int y = 0; y < image.Height; ++y)
    for (int x = 0; x < image.Width; ++x) image.Set(x, image.Height - 1 - y, matrix.get(x, y) ? BLACK : WHITE);
  return std::make_shared<Texture>(std::move(image), Texture::Filter::Nearest);
}

}  // namespace

void Street::Build(const Scenario& scenario) {
  _root = SceneObject::Create("SimulatedStreet");
  _root->SetLayer(BACKDROP_LAYER);
  std::vector<Patch> ground{{Vector2(-SITE_REACH), Vector2(SITE_REACH)}};
  for (const FileLine& line : scenario.Lines("trench")) {
    const Vector3 corner(line.Number(0, "metres east"), 0, line.Number(1, "metres north"));
    const Vector3 size(line.Number(2, "a width"), line.Number(4, "a depth"), line.Number(3, "a length"));
    ground = Without({{corner.x, corner.z}, {corner.x + size.x, corner.z + size.z}}, ground);
    AddTrench(*_root, corner, size, line);
  }
  for (const SiteGround::Hill& hill : _walk->Ground().Hills()) {
    const Vector2 top(hill.East, hill.North), reach(hill.Radius);
    const Patch slopes{top - reach, top + reach};
    for (const Patch& patch : Overlaps(slopes, ground)) AddHillside(*_root, patch, _walk->Ground());
    ground = Without(slopes, ground);
  }
  for (const Patch& patch : ground) {
    const Vector2 size = patch.NorthEast - patch.SouthWest;
    AddBox(*_root, "Road", {patch.SouthWest.x, -ROAD_THICKNESS, patch.SouthWest.y}, {size.x, ROAD_THICKNESS, size.y},
           ASPHALT);
  }
  for (const FileLine& kerb : scenario.Lines("kerb")) {
    const auto number = [&](std::size_t i, const char* meaning) { return static_cast<float>(kerb.Number(i, meaning)); };
    const bool isPavement = kerb.NumberOr(3, 1, "a width") > 1;
    AddBox(*_root, "Kerb", {number(0, "metres east"), 0, number(1, "metres north")},
           {number(2, "a length"), KERB_HEIGHT, number(3, "a width")}, isPavement ? PAVEMENT : KERB);
  }
  const auto cornerOf = [](const FileLine& line) {
    return Vector3(line.Number(0, "metres east"), 0, line.Number(1, "metres north"));
  };
  const auto sizeOf = [](const FileLine& line) {
    return Vector3(line.Number(2, "a width"), line.Number(4, "a height"), line.Number(3, "a depth"));
  };
  std::size_t count = 0;
  for (const FileLine& house : scenario.Lines("house"))
    AddHouse(*_root, cornerOf(house), sizeOf(house), BRICKS[count++ % BRICKS.size()]);
  for (const FileLine& table : scenario.Lines("table")) AddTable(*_root, cornerOf(table), sizeOf(table));
  for (const FileLine& hedge : scenario.Lines("hedge")) AddBox(*_root, "Hedge", cornerOf(hedge), sizeOf(hedge), LEAVES);
  const FileLine* daylight = scenario.Line("daylight");
  const auto brightness = static_cast<float>(daylight ? daylight->Number(0, "a brightness") : 1);
  const auto applyDaylight = [brightness](Colour colour) {
    return Colour{brightness * colour.R, brightness * colour.G, brightness * colour.B, colour.A};
  };
  for (auto* renderer : _root->GetAllInChildren<MeshRenderer>()) {
    Material& material = *renderer->SharedMaterial();
    material.SetMainColour(applyDaylight(material.MainColour()));
  }
  const Vector2 slope(_walk->Ground().RiseEast(), _walk->Ground().RiseNorth());
  _root->SetRotation(Quaternion(UP, glm::normalize(Vector3(-slope.x, 1, -slope.y))));
  const auto lens = SceneObject::Create("SimulatedLens", _root.Get());
  auto& camera = lens->Add<Camera>();
  camera.LayerMask = 1u << BACKDROP_LAYER;
  camera.ClearColour = applyDaylight(SKY);
  camera.SetEnabled(false);  // only Draw() renders this camera, before all others
  _camera = &camera;
}

void Street::Draw() {
  if (!_camera || !HasGraphics()) return;
  if (!HasPermission()) return SetCameraBackground(nullptr);
  const Vector2 size = ScreenSize();
  if (!_camera->TargetTexture || _camera->PixelSize() != size)
    _camera->TargetTexture = Texture::Target(static_cast<int>(size.x), static_cast<int>(size.y));
  SetCameraBackground(_camera->TargetTexture);
  const TruePose pose = _walk->Now();
  _camera->Object().SetPosition(_walk->WithHeightAboveOrigin(pose.Position));
  _camera->Object().SetRotation(pose.Rotation());
  _camera->Projection = _ar->CameraProjection(size.x / size.y, _camera->NearMetres, _camera->FarMetres);
  _camera->DrawNow();
}

CameraFrame Street::Capture(int maximumWidth) {
  if (_ar->State() == ArTrackingState::None || !HasPermission()) return {};
  Draw();
  Image image = _camera && _camera->TargetTexture ? _camera->TargetTexture->Pixels() : Image(64, 128, SKY);
  if (image.Width > maximumWidth) image = Resized(image, maximumWidth, image.Height * maximumWidth / image.Width);
  return {image.Width, image.Height, std::move(image.Rgba)};
}

void Street::ShowQrCode(const std::string& text) {
  DestroyNow(_qrCode);
  if (text.empty() || !_camera) return;
  _qrCode = SceneObject::Create("Code", &_camera->Object());
  _qrCode->SetLayer(BACKDROP_LAYER);
  _qrCode->SetLocalPosition({0, 0, 0.5f});
  _qrCode->SetLocalScale(Vector3(0.22f));
  auto& renderer = _qrCode->Add<MeshRenderer>();
  renderer.SetSharedMesh(QuadMesh());
  auto material = std::make_shared<Material>("VertexColour");
  material->SetMainTexture(QrCodeTexture(text));
  renderer.SetSharedMaterial(std::move(material));
}

}  // namespace plom
