#include "Street.h"

#include <ZXing/BarcodeFormat.h>
#include <ZXing/BitMatrix.h>
#include <ZXing/MultiFormatWriter.h>

#include "Graphics.h"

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
constexpr float SITE_REACH = 400;  // metres

void AddBox(SceneObject& root, const char* name, const Vector3& minimum, const Vector3& size, Colour colour) {
  const auto object = SceneObject::Create(name, &root);
  object->SetLayer(BACKDROP_LAYER);
  object->SetPosition(minimum + size / 2.0f);
  object->SetLocalScale(size);
  auto& renderer = object->Add<MeshRenderer>();
  renderer.SetSharedMesh(CubeMesh());
  auto material = std::make_shared<Material>("Standard");
  material->SetMainColour(colour);
  renderer.SetSharedMaterial(std::move(material));
}

// Windows in rows on all four sides, standing out a little.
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

TexturePtr CodePicture(const std::string& text) {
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
  AddBox(*_root, "Road", {-SITE_REACH, -1, -SITE_REACH}, {2 * SITE_REACH, 1, 2 * SITE_REACH}, ASPHALT);
  for (const FileLine& kerb : scenario.Lines("kerb")) {
    const auto number = [&](std::size_t i, const char* meaning) { return static_cast<float>(kerb.Number(i, meaning)); };
    const bool isPavement = kerb.NumberOr(3, 1, "a width") > 1;
    AddBox(*_root, "Kerb", {number(0, "metres east"), 0, number(1, "metres north")},
           {number(2, "a length"), KERB_HEIGHT, number(3, "a width")}, isPavement ? PAVEMENT : KERB);
  }
  const auto corner = [](const FileLine& line) {
    return Vector3(line.Number(0, "metres east"), 0, line.Number(1, "metres north"));
  };
  const auto size = [](const FileLine& line) {
    return Vector3(line.Number(2, "a width"), line.Number(4, "a height"), line.Number(3, "a depth"));
  };
  std::size_t count = 0;
  for (const FileLine& house : scenario.Lines("house"))
    AddHouse(*_root, corner(house), size(house), BRICKS[count++ % BRICKS.size()]);
  for (const FileLine& table : scenario.Lines("table")) AddTable(*_root, corner(table), size(table));
  const Vector2 slope = _walk->Slope();
  _root->SetRotation(Quaternion(UP, glm::normalize(Vector3(-slope.x, 1, -slope.y))));
  const auto eye = SceneObject::Create("SimulatedLens", _root.Get());
  auto& camera = eye->Add<Camera>();
  camera.LayerMask = 1u << BACKDROP_LAYER;
  camera.ClearColour = SKY;
  camera.SetEnabled(false);  // drawn by hand, before the others
  _camera = &camera;
}

void Street::Draw() {
  if (!_camera || !HasGraphics()) return;
  const Vector2 size = ScreenSize();
  if (!_camera->TargetTexture || _camera->PixelSize() != size) {
    _camera->TargetTexture = Texture::Target(static_cast<int>(size.x), static_cast<int>(size.y));
    SetCameraBackground(_camera->TargetTexture);
  }
  const TruePose pose = _walk->Now();
  _camera->Object().SetPosition(_walk->OverOrigin(pose.Position));
  _camera->Object().SetRotation(pose.Rotation());
  _camera->Projection = _ar->CameraProjection(size.x / size.y, _camera->NearMetres, _camera->FarMetres);
  _camera->DrawNow();
}

CameraFrame Street::Capture(int maximumWidth) {
  if (_ar->State() == ArTrackingState::None) return {};
  Draw();
  Image image = _camera && _camera->TargetTexture ? _camera->TargetTexture->Pixels() : Image(64, 128, SKY);
  if (image.Width > maximumWidth) image = Resized(image, maximumWidth, image.Height * maximumWidth / image.Width);
  return {image.Width, image.Height, std::move(image.Rgba)};
}

void Street::ShowCode(const std::string& text) {
  DestroyNow(_code);
  if (text.empty() || !_camera) return;
  _code = SceneObject::Create("Code", &_camera->Object());
  _code->SetLayer(BACKDROP_LAYER);
  _code->SetLocalPosition({0, 0, 0.5f});
  _code->SetLocalScale(Vector3(0.22f));
  auto& renderer = _code->Add<MeshRenderer>();
  renderer.SetSharedMesh(QuadMesh());
  auto material = std::make_shared<Material>("VertexColour");
  material->SetMainTexture(CodePicture(text));
  renderer.SetSharedMaterial(std::move(material));
}

}  // namespace plom
