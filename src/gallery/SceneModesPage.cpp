#include "SceneModesPage.h"

#include "AreaHighlighter.h"
#include "Camera.h"
#include "DepthIndicators.h"
#include "Layouts.h"
#include "MapProjectionRenderer.h"
#include "MobileCursorState.h"
#include "PitViewConfiguration.h"
#include "PlacemarkCalloutController.h"
#include "PlacemarksManager.h"
#include "ProjectionsRadiusDetector.h"
#include "Scene.h"
#include "SceneManager.h"
#include "SitePage.h"
#include "SliderControllers.h"
#include "TooltipController.h"
#include "Widgets.h"

namespace plom {
namespace {

// Adds a button that shows the current value. Each press applies the next one.
template <class Value>
void AddChoice(SceneObject& row, const std::string& name, std::vector<std::pair<std::string, Value>> values,
               std::function<void(Value)> apply) {
  Button& button = AddButton(row, name, values.front().first);
  TextGraphic& caption = *button.Object().GetInChildren<TextGraphic>(true);
  TextFormat format = caption.Format();
  format.Size = 8;
  format.Wrap = false;
  caption.SetFormat(format);
  button.Clicked.AddListener(&button, [&caption, values, apply, current = std::size_t{0}]() mutable {
    current = (current + 1) % values.size();
    caption.SetText(values[current].first);
    apply(values[current].second);
  });
}

template <class Value>
std::vector<std::pair<std::string, Value>> WithNames(std::initializer_list<Value> values) {
  std::vector<std::pair<std::string, Value>> named;
  for (const Value value : values) named.emplace_back(std::string(ToText(value)), value);
  return named;
}

void OpenPit(float diameter) {
  auto& scene = SingletonOf<SceneManager>();
  const SceneObject& camera = Camera::Main()->Object();
  const Vector3 ahead = FromEuler({0, camera.Euler().y, 0}) * FORWARD;
  const Vector3 pitCentre = scene.GetLandscape().GetSurfacePoint(camera.Position() + ahead * 5.0f);
  SingletonOf<ScenePit>().Configuration = {pitCentre, diameter, 3};
  SetGlobalVector("PitViewPosition", Vector4(pitCentre, 0));
  SetGlobalFloat("PitViewRadius", diameter / 2);
  SetGlobalFloat("PitViewHeight", 3);
  scene.SetRenderMode(diameter > 0 ? RenderMode::PitViewClippingMode : RenderMode::TransparentMode, true);
}

void BuildTooltip(SceneObject& root) {
  auto& text = root.Add<TextRenderer>();
  text.SetFormat({.Size = 0.1f, .Alignment = TextAlignment::Centre, .Wrap = false});
  text.SetText("A tooltip");
}

// Shows components that the application does not use yet, some of them on objects of the demo site.
void AddUnusedComponents(bool isOn) {
  if (!isOn) return;
  auto& cursor = SingletonOf<MobileCursorState>();
  const auto find = [](std::string_view title) -> SceneObject* {
    for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->Title == title) return &placemark->Placemark();
    return nullptr;
  };
  for (const char* title : {"Hydrant 4", "Water main", "Cabinet 5"})
    if (SceneObject* object = find(title)) {
      object->Add<PlacemarkCalloutController>().Init(cursor);
      auto& tooltip = object->Add<TooltipController>();
      tooltip.CursorState = &cursor;
      tooltip.Tooltip = BuildTooltip;
    }
  const SceneObject& camera = Camera::Main()->Object();
  const auto root = SceneObject::Create("Rest");
  const Vector3 ground =
      SingletonOf<SceneManager>().GetLandscape().GetSurfacePoint(camera.Position() + camera.Forward() * 4.0f);
  root->SetPosition(ground);
  SceneObject::Create("Ring", &*root)
      ->Add<AreaHighlighter>()
      .Init({{-1, 0, -1}, {-1, 0, 1}, {1, 0, 1}, {1, 0, -1}}, {1, 0.4f, 0, 1}, false);
  auto& line = SceneObject::Create("MapLine", &*root)->Add<MapProjectionRenderer>();
  line.Width = 0.2f;
  line.DirectionInterval = 0.5f;
  line.ShowDirection = line.Direction = true;
  line.MainColor = {0, 0.4f, 0.3f, 1};
  line.SetVertices({{-0.8f, 0.05f, -0.5f}, {0.8f, 0.05f, 0.5f}});
  auto& bar = SceneObject::Create("Bar", &*root)->Add<DepthIndicatorController>();
  bar.UpdateHeight(ground.y, ground.y + 1.2f, 1.2, 4);
}

}  // namespace

void BuildSceneModesPage(SceneObject& root) {
  BuildSitePage(root);

  const auto menu = SceneObject::Create("Modes", &root);
  auto& canvas = menu->Add<Canvas>();
  canvas.SetScaler({400, 800}, 0.5f);
  auto& bar = AddRectangle(*menu, "Bar");
  RectOf(bar).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 24});
  auto& row = bar.Add<ListLayout>();
  row.IsVertical = false;
  row.ExpandsWidth = true;

  const auto scene = [] { return &SingletonOf<SceneManager>(); };
  using enum SceneMode;
  AddChoice<SceneMode>(bar, "mode",
                       WithNames({SmartProjections, Infrastructure, Projections, Visible, ProjectionsOnly}),
                       [scene](SceneMode mode) { scene()->ChangeProjectionMode(mode); });
  AddChoice<ProjectionType>(bar, "marks", WithNames({ProjectionType::Dashed, ProjectionType::Solid}),
                            [scene](ProjectionType type) { scene()->ChangeProjectionType(type); });
  AddChoice<SurfaceShadingType>(bar, "shading",
                                WithNames({SurfaceShadingType::Plain, SurfaceShadingType::Wireframe,
                                           SurfaceShadingType::Grid, SurfaceShadingType::EdgeOutlines}),
                                [scene](SurfaceShadingType type) { scene()->ChangeSurfaceShadingType(type); });
  AddChoice<SurfaceGridMode>(bar, "grid",
                             WithNames({SurfaceGridMode::Radius, SurfaceGridMode::Visible,
                                        SurfaceGridMode::RadiusWithoutGlobalTransparency, SurfaceGridMode::None}),
                             [scene](SurfaceGridMode mode) { scene()->SetSurfaceGridMode(mode); });
  AddChoice<float>(bar, "transparency", {{"Opaque", 1}, {"Half", 0.5f}},
                   [](float value) { SingletonOf<PlacemarksTransparencyController>().StorageData->SetData(value); });
  AddChoice<float>(bar, "section", {{"Whole", 0}, {"Cut", 0.2f}},
                   [](float value) { SingletonOf<CrossSectionController>().StorageData->SetData(value); });
  AddChoice<bool>(bar, "glow", {{"No glow", false}, {"Glow", true}},
                  [](bool isOn) { SingletonOf<ProjectionsRadiusDetector>().SetEnabled(isOn); });
  AddChoice<bool>(bar, "outlines", {{"No outlines", false}, {"Outlines", true}}, [scene](bool isOn) {
    scene()->ChangeOutlinesVisiblity(isOn);
    scene()->ChangeProjectionAutosize(isOn);
  });
  AddChoice<float>(bar, "pit", {{"No pit", 0}, {"Pit", 2}}, OpenPit);
  AddChoice<bool>(bar, "rest", {{"", false}, {"Rest", true}}, AddUnusedComponents);
}

}  // namespace plom
