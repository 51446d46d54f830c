/*
 * Builds three pages that try out the engine: objects in the scene, widgets, and a long list. The
 * scene page places meshes, a line, a sprite and texts directly under its root, without a canvas.
 * The other two start with AddPanel, which creates the canvas and a rounded panel, and put their
 * items into the content of a scroll view. The helpers return the object or renderer they made, so
 * that the page can adjust it further.
 */
#include "EnginePages.h"

#include "Renderer.h"
#include "Text3d.h"
#include "Widgets.h"

namespace plom {
namespace {

// The position and the scale are relative to the root, so moving the root moves all shapes
// together.
MeshRenderer& AddShape(SceneObject& root, const char* name, MeshPtr mesh, const char* shader, Colour colour,
                       const Vector3& position, const Vector3& scale) {
  const auto object = SceneObject::Create(name, &root);
  object->SetLocalPosition(position);
  object->SetLocalScale(scale);
  auto& renderer = object->Add<MeshRenderer>();
  renderer.SetSharedMesh(std::move(mesh));
  // Each shape gets a new material, so its colour does not affect other shapes.
  auto material = std::make_shared<Material>(shader);
  material->SetMainColour(colour);
  renderer.SetSharedMaterial(std::move(material));
  return renderer;
}

void AddWorldText(SceneObject& root, const char* text, const Vector3& position, float size) {
  auto& textRenderer = SceneObject::Create("Text", &root)->Add<TextRenderer>();
  // Without wrapping, a text stays on one line however long it is.
  textRenderer.SetFormat({.Size = size, .Alignment = TextAlignment::Centre, .Tint = WHITE, .Wrap = false});
  textRenderer.SetText(text);
  textRenderer.Object().SetLocalPosition(position);
}

TexturePtr CreateDashTexture() {
  Image image(32, 4, TRANSPARENT);
  // Columns 0 to 19 of 32 are white and the other 12 stay transparent, which gives a dash of 62.5
  // % and a gap of 37.5 %. The texture must repeat, because the line tiles it along its length.
  for (int x = 0; x < 20; ++x)
    for (int y = 0; y < 4; ++y) image.SetPixel(x, y, WHITE);
  return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
}

SceneObject& AddPanel(SceneObject& root) {
  auto& canvas = root.Add<Canvas>();
  canvas.SetReferenceSize({400, 800}, 0.5f);
  auto& panel = AddImage(root, "Panel", WHITE.WithAlpha(0.92f));
  panel.SetSprite(RoundedSprite(12));
  RectOf(panel.Object()).FillParent(20, 20, 20, 40);
  return panel.Object();
}

}  // namespace

void BuildScenePage(SceneObject& root) {
  // The camera is 1.5 m above the ground, which is at y = -1.5. The objects are so far away that a phone in landscape
  // shows all of them.
  root.SetLocalPosition({0, 0, 1.5f});
  auto& tube =
      AddShape(root, "Tube", CylinderMesh(), "Standard", {0.1f, 0.45f, 0.85f, 1}, {0, -1.3f, 6}, {0.25f, 1.3f, 0.25f});
  // Lays the cylinder on its side: its y axis, scaled by 1.3, now runs along x.
  tube.Object().SetLocalEuler({0, 0, 90});
  AddShape(root, "Cube", CubeMesh(), "Standard", {0.85f, 0.3f, 0.2f, 1}, {-0.9f, -1.2f, 5}, Vector3(0.5f));
  AddShape(root, "Ball", SphereMesh(), "Standard", {0.95f, 0.75f, 0.15f, 1}, {0.9f, -1.2f, 5}, Vector3(0.6f));
  // The alpha of 0.45 blends with what is already drawn, so the surface has to come after the
  // opaque shapes for them to show through. The queue is set on the surface's own material.
  AddShape(root, "Surface", PlaneMesh(), "Standard", {0.3f, 0.8f, 0.5f, 0.45f}, {0, -1, 5.5f}, {1.6f, 1, 1.5f})
      .OwnMaterial()
      .SetRenderQueue(QUEUE_TRANSPARENT);
  auto& dashedLine = SceneObject::Create("Band", &root)->Add<LineRenderer>();
  // The points are relative to the root and shift with it: a z of 3.5 ends up at 5. Their y of
  // -1.45 keeps the band 0.05 m above the ground.
  dashedLine.UseWorldSpace = false;
  dashedLine.Points = {{-0.8f, -1.45f, 3.5f}, {0, -1.45f, 4.3f}, {0.8f, -1.45f, 3.5f}};
  dashedLine.StartWidth = dashedLine.EndWidth = 0.15f;
  dashedLine.StartColour = dashedLine.EndColour = {1, 0.85f, 0, 1};
  // Repeats the dash along the line instead of stretching one dash and gap over its whole length.
  dashedLine.TextureFit = LineRenderer::TextureMode::Tile;
  dashedLine.Object().SetLocalEuler({0, 0, 0});
  dashedLine.OwnMaterial().SetMainTexture(CreateDashTexture());
  auto& sprite = SceneObject::Create("Sprite", &root)->Add<SpriteRenderer>();
  sprite.Sprite = DiscSprite().Image;
  sprite.Tint = {0.9f, 0.1f, 0.4f, 1};
  // An image 160 pixels wide would be 1 m wide in the scene.
  sprite.PixelsPerMetre = 160;
  sprite.Object().SetLocalPosition({0, 0.9f, 5});
  // The three texts cover Latin, Cyrillic and Japanese glyphs. They are 0.35 apart, more than
  // their size of 0.25.
  AddWorldText(root, "Valve 12 · Ø 150 mm", {0, 0.45f, 5}, 0.25f);
  AddWorldText(root, "Водопровод", {0, 0.1f, 5}, 0.25f);
  AddWorldText(root, "水道管 バルブ", {0, -0.25f, 5}, 0.25f);
  // Ten times as deep as the texts above and ten times as large, so that it stays readable at that
  // distance.
  AddWorldText(root, "50 m", {8, 7, 50}, 2.5f);
}

void BuildWidgetsPage(SceneObject& root) {
  auto& scrollView = AddScrollView(AddPanel(root), "Scroll");
  // Lets the panel behind the scroll view show through.
  scrollView.Object().Get<ImageGraphic>()->SetTint(TRANSPARENT);
  RectOf(scrollView.Object()).FillParent(0, 8, 0, 8);
  // Widgets go into the content, not the scroll view itself, so that its ListLayout stacks them
  // and they scroll.
  SceneObject& scrollContent = scrollView.Content->Object();
  auto& listLayout = *scrollContent.Get<ListLayout>();
  listLayout.InnerPadding = {20, 20, 12, 12};
  listLayout.Spacing = 12;
  AddText(scrollContent, "Title", "Widgets", {.Size = 26, .Style = FontStyle::Bold, .Tint = TEXT_COLOUR});
  AddText(scrollContent, "Texts",
          "Русский текст, 日本語の文章。 A longer text that wraps at the end of its line and goes on below.",
          {.Size = 17, .Tint = HINT_COLOUR});
  AddButton(scrollContent, "Button", "Button");
  AddButton(scrollContent, "Disabled", "Switched off").SetInteractable(false);
  AddToggle(scrollContent, "Toggle", "A choice that is on").SetOnSilently(true);
  AddSlider(scrollContent, "Slider").SetValueSilently(0.4f);
  AddDropdown(scrollContent, "Dropdown", {"Water", "Sewer", "Gas", "Electricity"});
  AddInputField(scrollContent, "Field", "Type here");
  auto& radialImage = AddImage(scrollContent, "Radial", ACCENT_COLOUR);
  radialImage.SetSprite(DiscSprite());
  radialImage.SetPreserveAspect(true);
  // Draws 70 % of the disc, a sector of 252 degrees. Preserving the aspect keeps it round although
  // the row is much wider than its height of 48.
  radialImage.SetFill(ImageGraphic::FillMethod::Radial, 0.7f);
  radialImage.Object().Add<LayoutElement>().PreferredSize = {-1, 48};
}

void BuildListPage(SceneObject& root) {
  SceneObject& panel = AddPanel(root);
  auto& scrollView = AddScrollView(panel, "List");
  RectOf(scrollView.Object()).FillParent(12, 12, 12, 12);
  // 40 rows of 48 are 1920 high, more than the reference height of 800, so the list has to scroll.
  for (int i = 1; i <= 40; ++i) {
    // Odd rows are white and even rows have the field colour, starting with white for row 1.
    auto& row = AddImage(scrollView.Content->Object(), "Row", i % 2 ? WHITE : FIELD_COLOUR);
    row.Object().Add<LayoutElement>().PreferredSize = {-1, 48};
    auto& text = AddText(row.Object(), "Text", "Row " + std::to_string(i),
                         {.Size = 18, .Alignment = TextAlignment::Left, .Tint = TEXT_COLOUR});
    RectOf(text.Object()).FillParent(16, 0, 16, 0);
  }
}

}  // namespace plom
