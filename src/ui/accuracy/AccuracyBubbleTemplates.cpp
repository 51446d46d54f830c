#include "GnssAccuracyBubblesController.h"
#include "Localisation.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr Colour LABEL_COLOUR{0.72f, 0.77f, 0.82f, 1};
constexpr float TEXT_SIZE = 16, ROW_HEIGHT = 24, STATUS_ICON_SIZE = 22, BUBBLE_PADDING = 10, LABEL_WIDTH = 72;
constexpr float ONE_ROW_BUBBLE_HEIGHT = ROW_HEIGHT + 2 * BUBBLE_PADDING,
                DETAILED_BUBBLE_WIDTH = GnssAccuracyBubblesController::MAX_BUBBLE_WIDTH;

struct StatusIcon {
  const char* Name;
  Colour DiscTint;
  const char* SymbolText;
  Colour SymbolTint = WHITE;
};
// One icon for each AccuracyIndicator, in the same order. The symbols help users who cannot distinguish the colours.
constexpr std::array<StatusIcon, 7> STATUS_ICONS{{{"NormalIndicator", {0.16f, 0.65f, 0.3f, 1}, ""},
                                                  {"WarningIndicator", {0.95f, 0.66f, 0.1f, 1}, "!", TEXT_COLOUR},
                                                  {"ErrorIndicator", {0.86f, 0.2f, 0.18f, 1}, "!!"},
                                                  {"LostConnectionIndicator", {0.5f, 0.54f, 0.58f, 1}, "–"},
                                                  {"ValidationDataIndicator", {0.2f, 0.5f, 0.85f, 1}, "..."},
                                                  {"InternalDeviceConnectedIndicator", {0.2f, 0.5f, 0.85f, 1}, "i"},
                                                  {"UntrustedIndicator", {0.6f, 0.35f, 0.75f, 1}, "?"}}};

void AddCheckmark(SceneObject& icon) {
  auto& checkmark = AddRectangle(icon, "Tick").Add<MeshGraphic>();
  const auto vertexAt = [](float x, float y) { return CanvasVertex{{x, y, 0}, {}, WHITE}; };
  checkmark.SetTriangles({vertexAt(-6, 0), vertexAt(-4.5f, 1.6f), vertexAt(-1.5f, -4.5f), vertexAt(-1.5f, -1.5f),
                          vertexAt(6, 3.5f), vertexAt(4.5f, 5)},
                         {0, 1, 3, 0, 3, 2, 2, 3, 5, 2, 5, 4});
  checkmark.IsHittable = false;
}

void AddStatusIcons(AbstractAccuracyGnssIndicator& bubble) {
  for (std::size_t i = 0; i < STATUS_ICONS.size(); ++i) {
    auto& icon = AddImage(bubble.Object(), STATUS_ICONS[i].Name, STATUS_ICONS[i].DiscTint);
    icon.SetSprite(DiscSprite());
    icon.IsHittable = false;
    RectOf(icon.Object())
        .PlaceAtAnchor({0, 1}, Vector2(STATUS_ICON_SIZE),
                       {BUBBLE_PADDING, -(ROW_HEIGHT + 2 * BUBBLE_PADDING - STATUS_ICON_SIZE) / 2});
    if (i == 0) AddCheckmark(icon.Object());
    auto& symbol = AddText(icon.Object(), "Sign", STATUS_ICONS[i].SymbolText,
                           {.Size = 14,
                            .Style = FontStyle::Bold,
                            .Alignment = TextAlignment::Centre,
                            .Tint = STATUS_ICONS[i].SymbolTint,
                            .Wrap = false});
    RectOf(symbol.Object()).FillParent();
    icon.Object().SetActive(false);
    bubble.StatusIcons[i] = &icon.Object();
  }
}

// Adds a lamp that lights up when the scene has been corrected. symbolTriangles: the lamp's symbol, with three corners
// for each triangle.
Ref<CorrectionIndicator> AddCorrectionIndicator(SceneObject& row, const char* name, float x,
                                                std::vector<Vector2> symbolTriangles) {
  auto& lamp = AddImage(row, name);
  lamp.SetSprite(DiscSprite());
  lamp.IsHittable = false;
  RectOf(lamp.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(18), {x, 0});
  auto& symbol = AddRectangle(lamp.Object(), "Picture").Add<MeshGraphic>();
  std::vector<CanvasVertex> vertices;
  std::vector<std::uint32_t> indices;
  for (const Vector2& vertex : symbolTriangles) {
    indices.push_back(static_cast<std::uint32_t>(vertices.size()));
    vertices.push_back({Vector3(vertex, 0), {}, WHITE});
  }
  symbol.SetTriangles(std::move(vertices), std::move(indices));
  symbol.IsHittable = false;
  auto& indicator = lamp.Object().Add<CorrectionIndicator>();
  indicator.LampImage = &lamp;
  indicator.DisableIndicator();
  return &indicator;
}

void AddCorrectionIndicators(SceneObject& positionDataArea, float rowTop) {
  SceneObject& row = AddRectangle(positionDataArea, "LocationCorrectionIndicators");
  RectOf(row).PlaceAtAnchor({0, 1}, {72, ROW_HEIGHT}, {0, -rowTop});
  auto& indicators = row.Add<CorrectionIndicatorsController>();
  indicators.PositionIndicator =
      AddCorrectionIndicator(row, "Position", 0, {{-4, 0}, {0, 4}, {4, 0}, {-4, 0}, {4, 0}, {0, -4}});
  indicators.DirectionIndicator =
      AddCorrectionIndicator(row, "Direction", 24, {{-4, -4}, {0, 5}, {0, -2}, {0, -2}, {0, 5}, {4, -4}});
  indicators.HeightIndicator =
      AddCorrectionIndicator(row, "Height", 48, {{-3, 1}, {0, 5}, {3, 1}, {-3, -1}, {3, -1}, {0, -5}});
}

TextGraphic& AddTextLine(SceneObject& parent, const char* name, float top, Colour tint = WHITE) {
  auto& text = AddText(parent, name, "",
                       {.Size = TEXT_SIZE,
                        .Alignment = TextAlignment::Left,
                        .Tint = tint,
                        .Wrap = false,
                        .Overflow = TextFormat::TextOverflow::Ellipsis});
  RectOf(text.Object())
      .SetAnchors({0, 1}, {1, 1})
      .SetPivot({0, 1})
      .SetSizeDelta({0, ROW_HEIGHT})
      .SetAnchoredPosition({0, -top});
  return text;
}

template <class Bubble>
Bubble& AddBubble(SceneObject& parent, const char* name, const Vector2& size) {
  auto& background = AddImage(parent, name, GLASS_COLOUR);
  background.Object().SetActive(false);
  background.SetSprite(RoundedSprite(12));
  RectOf(background.Object()).PlaceAtAnchor({0.5f, 1}, size);
  background.Object().Add<Button>();
  auto& bubble = background.Object().Add<Bubble>();
  AddStatusIcons(bubble);
  return bubble;
}

SceneObject& AddContentArea(SceneObject& bubble, const char* name) {
  SceneObject& contentArea = AddRectangle(bubble, name);
  RectOf(contentArea).FillParent(STATUS_ICON_SIZE + 2 * BUBBLE_PADDING, BUBBLE_PADDING, BUBBLE_PADDING, BUBBLE_PADDING);
  return contentArea;
}

// Shows a text in the current language, and translates it again when the user changes the language.
void ShowLocalisedText(AbstractAccuracyGnssIndicator& bubble, TextGraphic& text, const char* term) {
  const auto showText = [text = Ref<TextGraphic>(&text), term] {
    if (text) text->SetText(Localise(term));
  };
  showText();
  LanguageChanged().AddListener(&bubble, showText);
}

void AddLostConnectionMessage(AbstractAccuracyGnssIndicator& bubble, float top) {
  SceneObject& messageArea = AddContentArea(bubble.Object(), "LostConnectionScreen");
  ShowLocalisedText(bubble, AddTextLine(messageArea, "Value", top, LABEL_COLOUR), "Accuracy/no_position");
  bubble.LostConnectionMessage = &messageArea;
}

SimpleAccuracyBubble& AddSimpleBubble(SceneObject& parent) {
  auto& bubble = AddBubble<SimpleAccuracyBubble>(parent, "Simple", {116, ONE_ROW_BUBBLE_HEIGHT});
  bubble.Accuracy = &AddTextLine(AddContentArea(bubble.Object(), "Accuracy"), "Value", 0);
  return bubble;
}

SimpleAccuracyBubbleWithDeviceName& AddBubbleWithDeviceName(SceneObject& parent) {
  auto& bubble = AddBubble<SimpleAccuracyBubbleWithDeviceName>(
      parent, "SimpleWithDeviceName", {DETAILED_BUBBLE_WIDTH, ONE_ROW_BUBBLE_HEIGHT + 2 * ROW_HEIGHT});
  bubble.DeviceName = &AddTextLine(AddContentArea(bubble.Object(), "Device"), "Name", 0);
  SceneObject& positionDataArea = AddContentArea(bubble.Object(), "Data");
  bubble.PositionDataContainer = &positionDataArea;
  bubble.Accuracy = &AddTextLine(positionDataArea, "Accuracy", ROW_HEIGHT);
  AddCorrectionIndicators(positionDataArea, 2 * ROW_HEIGHT);
  AddLostConnectionMessage(bubble, ROW_HEIGHT);
  return bubble;
}

DetailedAccuracyBubble& AddDetailedBubble(SceneObject& parent, GnssAccuracyBubblesController& controller) {
  auto& bubble = AddBubble<DetailedAccuracyBubble>(parent, "Detailed",
                                                   {DETAILED_BUBBLE_WIDTH, ONE_ROW_BUBBLE_HEIGHT + 5 * ROW_HEIGHT});
  bubble.DeviceName = &AddTextLine(AddContentArea(bubble.Object(), "Device"), "Name", 0);
  SceneObject& positionDataArea = AddContentArea(bubble.Object(), "Data");
  // Uses the full width of the bubble, because all rows are below the status icon.
  RectOf(positionDataArea).FillParent(BUBBLE_PADDING, BUBBLE_PADDING, BUBBLE_PADDING, BUBBLE_PADDING);
  bubble.PositionDataContainer = &positionDataArea;
  float rowTop = ROW_HEIGHT;
  const auto addRow = [&](const char* name, const char* term = nullptr) {
    if (term) ShowLocalisedText(bubble, AddTextLine(positionDataArea, "Label", rowTop, LABEL_COLOUR), term);
    auto& valueText = AddTextLine(positionDataArea, name, rowTop);
    RectOf(valueText.Object()).SetOffsetMin({LABEL_WIDTH, -rowTop - ROW_HEIGHT});
    rowTop += ROW_HEIGHT;
    return Ref<TextGraphic>(&valueText);
  };
  bubble.Latitude = addRow("Latitude", "Accuracy/latitude");
  bubble.Longitude = addRow("Longitude", "Accuracy/longitude");
  bubble.Elevation = addRow("Elevation", "Accuracy/height");
  bubble.Accuracy = addRow("Accuracy");
  AddCorrectionIndicators(positionDataArea, rowTop);
  auto& changeSourceButton =
      AddIconButton(positionDataArea, "ChangeSource", "4 9 20 9 15 4, 20 15 4 15 9 20", Background::Glass);
  RectOf(changeSourceButton.Object())
      .PlaceAtAnchor({1, 0}, Vector2(TOUCH_TARGET_SIZE), {BUBBLE_PADDING, -BUBBLE_PADDING});
  changeSourceButton.Clicked.AddListener(&controller, &GnssAccuracyBubblesController::ChangeLocationDataSource);
  bubble.ChangeSourceButton = &changeSourceButton.Object();
  AddLostConnectionMessage(bubble, ROW_HEIGHT);
  return bubble;
}

}  // namespace

GnssAccuracyBubblesController& AddAccuracyBubbles(SceneObject& parent) {
  SceneObject& root = AddRectangle(parent, "AccuracyBubbles");
  auto& controller = root.Add<GnssAccuracyBubblesController>();
  controller.SimpleBubble = &AddSimpleBubble(root);
  controller.ReducedDetailedBubble = &AddBubbleWithDeviceName(root);
  controller.ExpandedDetailedBubble = &AddDetailedBubble(root, controller);
  return controller;
}

}  // namespace plom
