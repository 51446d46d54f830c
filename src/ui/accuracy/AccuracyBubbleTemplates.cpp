#include "GnssAccuracyBubblesController.h"
#include "Localisation.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr Colour QUIET{0.72f, 0.77f, 0.82f, 1};
constexpr float TEXT_SIZE = 16, ROW_HEIGHT = 24, MARK_SIZE = 22, MARGIN = 10, LABEL_WIDTH = 72;
constexpr float ONE_ROW = ROW_HEIGHT + 2 * MARGIN, WIDTH = GnssAccuracyBubblesController::MAX_WIDTH;

struct Mark {
  const char* Name;
  Colour Tint;
  const char* Sign;
  Colour SignTint = WHITE;
};
// In the order of AccuracyIndicator. The sign tells apart what colours alone may not.
constexpr std::array<Mark, 7> MARKS{{{"NormalIndicator", {0.16f, 0.65f, 0.3f, 1}, ""},
                                     {"WarningIndicator", {0.95f, 0.66f, 0.1f, 1}, "!", TEXT_COLOUR},
                                     {"ErrorIndicator", {0.86f, 0.2f, 0.18f, 1}, "!!"},
                                     {"LostConnectionIndicator", {0.5f, 0.54f, 0.58f, 1}, "–"},
                                     {"ValidationDataIndicator", {0.2f, 0.5f, 0.85f, 1}, "..."},
                                     {"InternalDeviceConnectedIndicator", {0.2f, 0.5f, 0.85f, 1}, "i"},
                                     {"UntrustedIndicator", {0.6f, 0.35f, 0.75f, 1}, "?"}}};

void AddTick(SceneObject& disc) {
  auto& tick = AddRectangle(disc, "Tick").Add<MeshGraphic>();
  const auto at = [](float x, float y) { return CanvasVertex{{x, y, 0}, {}, WHITE}; };
  tick.SetTriangles({at(-6, 0), at(-4.5f, 1.6f), at(-1.5f, -4.5f), at(-1.5f, -1.5f), at(6, 3.5f), at(4.5f, 5)},
                    {0, 1, 3, 0, 3, 2, 2, 3, 5, 2, 5, 4});
  tick.IsHittable = false;
}

void AddMarks(AbstractAccuracyGnssIndicator& bubble) {
  for (std::size_t i = 0; i < MARKS.size(); ++i) {
    auto& disc = AddImage(bubble.Object(), MARKS[i].Name, MARKS[i].Tint);
    disc.SetSprite(DiscSprite());
    disc.IsHittable = false;
    RectOf(disc.Object()).Place({0, 1}, Vector2(MARK_SIZE), {MARGIN, -(ROW_HEIGHT + 2 * MARGIN - MARK_SIZE) / 2});
    if (i == 0) AddTick(disc.Object());
    auto& sign = AddText(disc.Object(), "Sign", MARKS[i].Sign,
                         {.Size = 14,
                          .Style = FontStyle::Bold,
                          .Alignment = TextAlignment::Centre,
                          .Tint = MARKS[i].SignTint,
                          .Wrap = false});
    RectOf(sign.Object()).Stretch();
    disc.Object().SetActive(false);
    bubble.Indicators[i] = &disc.Object();
  }
}

// A lamp with a small picture: a place, a direction or a height.
Ref<CorrectionIndicator> AddLamp(SceneObject& row, const char* name, float x, std::vector<Vector2> triangles) {
  auto& disc = AddImage(row, name);
  disc.SetSprite(DiscSprite());
  disc.IsHittable = false;
  RectOf(disc.Object()).Place({0, 0.5f}, Vector2(18), {x, 0});
  auto& picture = AddRectangle(disc.Object(), "Picture").Add<MeshGraphic>();
  std::vector<CanvasVertex> corners;
  std::vector<std::uint32_t> indices;
  for (const Vector2& corner : triangles) {
    indices.push_back(static_cast<std::uint32_t>(corners.size()));
    corners.push_back({Vector3(corner, 0), {}, WHITE});
  }
  picture.SetTriangles(std::move(corners), std::move(indices));
  picture.IsHittable = false;
  auto& lamp = disc.Object().Add<CorrectionIndicator>();
  lamp.Indicator = &disc;
  lamp.DisableIndicator();
  return &lamp;
}

void AddLamps(SceneObject& data, float top) {
  SceneObject& row = AddRectangle(data, "LocationCorrectionIndicators");
  RectOf(row).Place({0, 1}, {72, ROW_HEIGHT}, {0, -top});
  auto& lamps = row.Add<CorrectionIndicatorsController>();
  lamps.PositionIndicator = AddLamp(row, "Position", 0, {{-4, 0}, {0, 4}, {4, 0}, {-4, 0}, {4, 0}, {0, -4}});
  lamps.DirectionIndicator = AddLamp(row, "Direction", 24, {{-4, -4}, {0, 5}, {0, -2}, {0, -2}, {0, 5}, {4, -4}});
  lamps.HeightIndicator = AddLamp(row, "Height", 48, {{-3, 1}, {0, 5}, {3, 1}, {-3, -1}, {3, -1}, {0, -5}});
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
  AddMarks(bubble);
  return bubble;
}

SceneObject& AddArea(SceneObject& bubble, const char* name) {
  SceneObject& area = AddRectangle(bubble, name);
  RectOf(area).Stretch(MARK_SIZE + 2 * MARGIN, MARGIN, MARGIN, MARGIN);
  return area;
}

// The bubbles live longer than the choice of a language.
void ShowLocalisedText(AbstractAccuracyGnssIndicator& bubble, TextGraphic& line, const char* term) {
  const auto show = [line = Ref<TextGraphic>(&line), term] {
    if (line) line->SetText(Localise(term));
  };
  show();
  LanguageChanged().AddListener(&bubble, show);
}

void AddLostConnection(AbstractAccuracyGnssIndicator& bubble, float top) {
  SceneObject& area = AddArea(bubble.Object(), "LostConnectionScreen");
  ShowLocalisedText(bubble, AddLine(area, "Value", top, QUIET), "Accuracy/no_position");
  bubble.LostConnection = &area;
}

SimpleAccuracyBubble& AddSimple(SceneObject& root) {
  auto& simple = AddBubble<SimpleAccuracyBubble>(root, "Simple", {116, ONE_ROW});
  simple.Accuracy = &AddLine(AddArea(simple.Object(), "Accuracy"), "Value", 0);
  return simple;
}

SimpleAccuracyBubbleWithDeviceName& AddNamed(SceneObject& root) {
  auto& named =
      AddBubble<SimpleAccuracyBubbleWithDeviceName>(root, "SimpleWithDeviceName", {WIDTH, ONE_ROW + 2 * ROW_HEIGHT});
  named.DeviceName = &AddLine(AddArea(named.Object(), "Device"), "Name", 0);
  SceneObject& data = AddArea(named.Object(), "Data");
  named.DataContainer = &data;
  named.Accuracy = &AddLine(data, "Accuracy", ROW_HEIGHT);
  AddLamps(data, 2 * ROW_HEIGHT);
  AddLostConnection(named, ROW_HEIGHT);
  return named;
}

DetailedAccuracyBubble& AddDetailed(SceneObject& root, GnssAccuracyBubblesController& controller) {
  auto& detailed = AddBubble<DetailedAccuracyBubble>(root, "Detailed", {WIDTH, ONE_ROW + 5 * ROW_HEIGHT});
  detailed.DeviceName = &AddLine(AddArea(detailed.Object(), "Device"), "Name", 0);
  SceneObject& details = AddArea(detailed.Object(), "Data");
  RectOf(details).Stretch(MARGIN, MARGIN, MARGIN, MARGIN);  // below the mark
  detailed.DataContainer = &details;
  float top = ROW_HEIGHT;
  const auto addRow = [&](const char* name, const char* term = nullptr) {
    if (term) ShowLocalisedText(detailed, AddLine(details, "Label", top, QUIET), term);
    auto& value = AddLine(details, name, top);
    RectOf(value.Object()).SetOffsetMin({LABEL_WIDTH, -top - ROW_HEIGHT});
    top += ROW_HEIGHT;
    return Ref<TextGraphic>(&value);
  };
  detailed.Latitude = addRow("Latitude", "Accuracy/latitude");
  detailed.Longitude = addRow("Longitude", "Accuracy/longitude");
  detailed.Elevation = addRow("Elevation", "Accuracy/height");
  detailed.Accuracy = addRow("Accuracy");
  AddLamps(details, top);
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
  controller.ReducedDetailedBubble = &AddNamed(root);
  controller.ExpandedDetailedBubble = &AddDetailed(root, controller);
  return controller;
}

}  // namespace plom
