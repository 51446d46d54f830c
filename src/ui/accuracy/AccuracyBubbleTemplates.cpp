#include "GnssAccuracyBubblesController.h"
#include "Localisation.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr Colour LABEL_COLOUR{0.72f, 0.77f, 0.82f, 1};
constexpr float TEXT_SIZE = 16, ROW_HEIGHT = 24, STATUS_ICON_SIZE = 22, MARGIN = 10, LABEL_WIDTH = 72;
constexpr float SINGLE_ROW_HEIGHT = ROW_HEIGHT + 2 * MARGIN, WIDTH = GnssAccuracyBubblesController::MAX_WIDTH;

struct StatusIcon {
  const char* Name;
  Colour Tint;
  const char* Sign;
  Colour SignTint = WHITE;
};
// One icon for each AccuracyIndicator, in the same order. The signs help users who cannot distinguish the colours.
constexpr std::array<StatusIcon, 7> STATUS_ICONS{{{"NormalIndicator", {0.16f, 0.65f, 0.3f, 1}, ""},
                                                  {"WarningIndicator", {0.95f, 0.66f, 0.1f, 1}, "!", TEXT_COLOUR},
                                                  {"ErrorIndicator", {0.86f, 0.2f, 0.18f, 1}, "!!"},
                                                  {"LostConnectionIndicator", {0.5f, 0.54f, 0.58f, 1}, "–"},
                                                  {"ValidationDataIndicator", {0.2f, 0.5f, 0.85f, 1}, "..."},
                                                  {"InternalDeviceConnectedIndicator", {0.2f, 0.5f, 0.85f, 1}, "i"},
                                                  {"UntrustedIndicator", {0.6f, 0.35f, 0.75f, 1}, "?"}}};

void AddCheckmark(SceneObject& disc) {
  auto& checkmark = AddRectangle(disc, "Tick").Add<MeshGraphic>();
  const auto vertexAt = [](float x, float y) { return CanvasVertex{{x, y, 0}, {}, WHITE}; };
  checkmark.SetTriangles({vertexAt(-6, 0), vertexAt(-4.5f, 1.6f), vertexAt(-1.5f, -4.5f), vertexAt(-1.5f, -1.5f),
                          vertexAt(6, 3.5f), vertexAt(4.5f, 5)},
                         {0, 1, 3, 0, 3, 2, 2, 3, 5, 2, 5, 4});
  checkmark.IsHittable = false;
}

void AddStatusIcons(AbstractAccuracyGnssIndicator& bubble) {
  for (std::size_t i = 0; i < STATUS_ICONS.size(); ++i) {
    auto& disc = AddImage(bubble.Object(), STATUS_ICONS[i].Name, STATUS_ICONS[i].Tint);
    disc.SetSprite(DiscSprite());
    disc.IsHittable = false;
    RectOf(disc.Object())
        .Place({0, 1}, Vector2(STATUS_ICON_SIZE), {MARGIN, -(ROW_HEIGHT + 2 * MARGIN - STATUS_ICON_SIZE) / 2});
    if (i == 0) AddCheckmark(disc.Object());
    auto& sign = AddText(disc.Object(), "Sign", STATUS_ICONS[i].Sign,
                         {.Size = 14,
                          .Style = FontStyle::Bold,
                          .Alignment = TextAlignment::Centre,
                          .Tint = STATUS_ICONS[i].SignTint,
                          .Wrap = false});
    RectOf(sign.Object()).Stretch();
    disc.Object().SetActive(false);
    bubble.Indicators[i] = &disc.Object();
  }
}

// Adds an indicator with a symbol for position, direction or height. The symbol consists of triangles.
Ref<CorrectionIndicator> AddCorrectionIndicator(SceneObject& row, const char* name, float x,
                                                std::vector<Vector2> triangles) {
  auto& disc = AddImage(row, name);
  disc.SetSprite(DiscSprite());
  disc.IsHittable = false;
  RectOf(disc.Object()).Place({0, 0.5f}, Vector2(18), {x, 0});
  auto& symbol = AddRectangle(disc.Object(), "Picture").Add<MeshGraphic>();
  std::vector<CanvasVertex> vertices;
  std::vector<std::uint32_t> indices;
  for (const Vector2& vertex : triangles) {
    indices.push_back(static_cast<std::uint32_t>(vertices.size()));
    vertices.push_back({Vector3(vertex, 0), {}, WHITE});
  }
  symbol.SetTriangles(std::move(vertices), std::move(indices));
  symbol.IsHittable = false;
  auto& indicator = disc.Object().Add<CorrectionIndicator>();
  indicator.Indicator = &disc;
  indicator.DisableIndicator();
  return &indicator;
}

void AddCorrectionIndicators(SceneObject& data, float top) {
  SceneObject& row = AddRectangle(data, "LocationCorrectionIndicators");
  RectOf(row).Place({0, 1}, {72, ROW_HEIGHT}, {0, -top});
  auto& indicators = row.Add<CorrectionIndicatorsController>();
  indicators.PositionIndicator =
      AddCorrectionIndicator(row, "Position", 0, {{-4, 0}, {0, 4}, {4, 0}, {-4, 0}, {4, 0}, {0, -4}});
  indicators.DirectionIndicator =
      AddCorrectionIndicator(row, "Direction", 24, {{-4, -4}, {0, 5}, {0, -2}, {0, -2}, {0, 5}, {4, -4}});
  indicators.HeightIndicator =
      AddCorrectionIndicator(row, "Height", 48, {{-3, 1}, {0, 5}, {3, 1}, {-3, -1}, {3, -1}, {0, -5}});
}

TextGraphic& AddLine(SceneObject& parent, const char* name, float top, Colour tint = WHITE) {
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
Bubble& AddBubble(SceneObject& root, const char* name, const Vector2& size) {
  auto& glass = AddImage(root, name, GLASS_COLOUR);
  glass.Object().SetActive(false);
  glass.SetSprite(RoundedSprite(12));
  RectOf(glass.Object()).Place({0.5f, 1}, size);
  glass.Object().Add<Button>();
  auto& bubble = glass.Object().Add<Bubble>();
  AddStatusIcons(bubble);
  return bubble;
}

SceneObject& AddArea(SceneObject& bubble, const char* name) {
  SceneObject& area = AddRectangle(bubble, name);
  RectOf(area).Stretch(STATUS_ICON_SIZE + 2 * MARGIN, MARGIN, MARGIN, MARGIN);
  return area;
}

// Shows a text in the current language, and translates it again when the user changes the language.
void ShowLocalisedText(AbstractAccuracyGnssIndicator& bubble, TextGraphic& line, const char* term) {
  const auto show = [line = Ref<TextGraphic>(&line), term] {
    if (line) line->SetText(Localise(term));
  };
  show();
  LanguageChanged().AddListener(&bubble, show);
}

void AddLostConnection(AbstractAccuracyGnssIndicator& bubble, float top) {
  SceneObject& area = AddArea(bubble.Object(), "LostConnectionScreen");
  ShowLocalisedText(bubble, AddLine(area, "Value", top, LABEL_COLOUR), "Accuracy/no_position");
  bubble.LostConnection = &area;
}

SimpleAccuracyBubble& AddSimple(SceneObject& root) {
  auto& simple = AddBubble<SimpleAccuracyBubble>(root, "Simple", {116, SINGLE_ROW_HEIGHT});
  simple.Accuracy = &AddLine(AddArea(simple.Object(), "Accuracy"), "Value", 0);
  return simple;
}

SimpleAccuracyBubbleWithDeviceName& AddWithDeviceName(SceneObject& root) {
  auto& bubble = AddBubble<SimpleAccuracyBubbleWithDeviceName>(root, "SimpleWithDeviceName",
                                                               {WIDTH, SINGLE_ROW_HEIGHT + 2 * ROW_HEIGHT});
  bubble.DeviceName = &AddLine(AddArea(bubble.Object(), "Device"), "Name", 0);
  SceneObject& data = AddArea(bubble.Object(), "Data");
  bubble.DataContainer = &data;
  bubble.Accuracy = &AddLine(data, "Accuracy", ROW_HEIGHT);
  AddCorrectionIndicators(data, 2 * ROW_HEIGHT);
  AddLostConnection(bubble, ROW_HEIGHT);
  return bubble;
}

DetailedAccuracyBubble& AddDetailed(SceneObject& root, GnssAccuracyBubblesController& controller) {
  auto& detailed = AddBubble<DetailedAccuracyBubble>(root, "Detailed", {WIDTH, SINGLE_ROW_HEIGHT + 5 * ROW_HEIGHT});
  detailed.DeviceName = &AddLine(AddArea(detailed.Object(), "Device"), "Name", 0);
  SceneObject& details = AddArea(detailed.Object(), "Data");
  RectOf(details).Stretch(MARGIN, MARGIN, MARGIN, MARGIN);  // full width, as the rows are below the status icon
  detailed.DataContainer = &details;
  float top = ROW_HEIGHT;
  const auto addRow = [&](const char* name, const char* term = nullptr) {
    if (term) ShowLocalisedText(detailed, AddLine(details, "Label", top, LABEL_COLOUR), term);
    auto& value = AddLine(details, name, top);
    RectOf(value.Object()).SetOffsetMin({LABEL_WIDTH, -top - ROW_HEIGHT});
    top += ROW_HEIGHT;
    return Ref<TextGraphic>(&value);
  };
  detailed.Latitude = addRow("Latitude", "Accuracy/latitude");
  detailed.Longitude = addRow("Longitude", "Accuracy/longitude");
  detailed.Elevation = addRow("Elevation", "Accuracy/height");
  detailed.Accuracy = addRow("Accuracy");
  AddCorrectionIndicators(details, top);
  auto& source = AddIconButton(details, "ChangeSource", "4 9 20 9 15 4, 20 15 4 15 9 20", Background::Glass);
  RectOf(source.Object()).Place({1, 0}, Vector2(TOUCH_SIZE), {MARGIN, -MARGIN});
  source.Clicked.AddListener(&controller, &GnssAccuracyBubblesController::ChangeLocationDataSource);
  detailed.ChangeSource = &source.Object();
  AddLostConnection(detailed, ROW_HEIGHT);
  return detailed;
}

}  // namespace

GnssAccuracyBubblesController& AddAccuracyBubbles(SceneObject& parent) {
  SceneObject& root = AddRectangle(parent, "AccuracyBubbles");
  auto& controller = root.Add<GnssAccuracyBubblesController>();
  controller.SimpleBubble = &AddSimple(root);
  controller.ReducedDetailedBubble = &AddWithDeviceName(root);
  controller.ExpandedDetailedBubble = &AddDetailed(root, controller);
  return controller;
}

}  // namespace plom
