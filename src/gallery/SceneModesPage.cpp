/*
 * Puts a bar of option buttons over the demo site and passes each press on to the scene.
 * BuildSceneModesPage first has BuildSitePage create the site, whose scene is built later, in the
 * first frame; the button callbacks therefore look up the singletons at each press and hold no
 * pointers to them. AddOptionButton keeps the position in the value list inside the button's
 * listener, so the buttons share no position. The pit and rest options need several steps and have
 * their own functions.
 */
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

// Adds a button for a display option. The button shows the option's current value. Each press applies the next value.
template <class Value>
void AddOptionButton(SceneObject& row, const std::string& name, std::vector<std::pair<std::string, Value>> values,
                     std::function<void(Value)> apply) {
  // The list must not be empty, because front() and the modulo below need an entry. The first
  // value is shown but not applied, so it has to name the state that the scene starts in. For
  // example, "grid" begins with Radius, which SitePage sets before it loads the scene.
  Button& button = AddButton(row, name, values.front().first);
  TextGraphic& caption = *button.Object().GetInChildren<TextGraphic>(true);
  TextFormat captionFormat = caption.Format();
  // Ten buttons share a reference width of 400, about 40 units each, so the captions are small and
  // stay on one line.
  captionFormat.Size = 8;
  captionFormat.Wrap = false;
  caption.SetFormat(captionFormat);
  // The index lives in the listener's own copy, which is why the lambda is mutable. With two
  // values, the presses apply entries 1, 0, 1 and so on.
  button.Clicked.AddListener(&button, [&caption, values, apply, currentIndex = std::size_t{0}]() mutable {
    currentIndex = (currentIndex + 1) % values.size();
    caption.SetText(values[currentIndex].first);
    apply(values[currentIndex].second);
  });
}

template <class Value>
std::vector<std::pair<std::string, Value>> WithNames(std::initializer_list<Value> values) {
  // Keeps the order of the list, which is also the order in which the presses go through the
  // values.
  std::vector<std::pair<std::string, Value>> namedValues;
  for (const Value value : values) namedValues.emplace_back(std::string(ToText(value)), value);
  return namedValues;
}

void SetPitDiameter(float diameter) {
  auto& scene = SingletonOf<SceneManager>();
  const SceneObject& camera = Camera::Main()->Object();
  // Only the yaw counts, so the pit lies 5 m ahead even if the phone looks down. With a pitch of
  // 60 degrees, the full camera direction would reach only 2.5 m ahead.
  const Vector3 aheadDirection = FromEuler({0, camera.Euler().y, 0}) * FORWARD;
  const Vector3 pitCentre = scene.GetLandscape().GetSurfacePoint(camera.Position() + aheadDirection * 5.0f);
  SingletonOf<ScenePit>().Configuration = {pitCentre, diameter, 3};
  // The shaders get the same pit as the configuration, but with a radius: diameter 2 becomes 1.
  // The 3 is written in both places, so a change must be made in both.
  SetGlobalShaderVector("PitViewPosition", Vector4(pitCentre, 0));
  SetGlobalShaderFloat("PitViewRadius", diameter / 2);
  SetGlobalShaderFloat("PitViewHeight", 3);
  // Diameter 0 stands for no pit and brings back the transparent mode.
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
  auto& cursorState = SingletonOf<MobileCursorState>();
  // Returns null if no placemark has exactly this title, for example while the site is still
  // loading. The loop below then skips the title.
  const auto findPlacemark = [](std::string_view placemarkTitle) -> SceneObject* {
    for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->Title == placemarkTitle) return &placemark->Placemark();
    return nullptr;
  };
  for (const char* placemarkTitle : {"Hydrant 4", "Water main", "Cabinet 5"})
    if (SceneObject* placemarkObject = findPlacemark(placemarkTitle)) {
      placemarkObject->Add<PlacemarkCalloutController>().Init(cursorState);
      auto& tooltip = placemarkObject->Add<TooltipController>();
      tooltip.CursorState = &cursorState;
      tooltip.Tooltip = BuildTooltip;
    }
  const SceneObject& camera = Camera::Main()->Object();
  const auto groundObject = SceneObject::Create("Rest");
  // Unlike in SetPitDiameter, the pitch counts here: a camera that looks down by 60 degrees puts
  // the objects 2 m ahead, not 4.
  const Vector3 groundPoint =
      SingletonOf<SceneManager>().GetLandscape().GetSurfacePoint(camera.Position() + camera.Forward() * 4.0f);
  groundObject->SetPosition(groundPoint);
  SceneObject::Create("Ring", &*groundObject)
      ->Add<AreaHighlighter>()
      .Init({{-1, 0, -1}, {-1, 0, 1}, {1, 0, 1}, {1, 0, -1}}, {1, 0.4f, 0, 1}, false);
  auto& mapProjection = SceneObject::Create("MapLine", &*groundObject)->Add<MapProjectionRenderer>();
  mapProjection.Width = 0.2f;
  mapProjection.DirectionInterval = 0.5f;
  mapProjection.ShowDirection = mapProjection.Direction = true;
  mapProjection.MainColor = {0, 0.4f, 0.3f, 1};
  mapProjection.SetVertices({{-0.8f, 0.05f, -0.5f}, {0.8f, 0.05f, 0.5f}});
  auto& depthIndicator = SceneObject::Create("Bar", &*groundObject)->Add<DepthIndicatorController>();
  // The first two heights are scene heights, not relative to the parent object. They are 1.2
  // apart, which matches the third argument.
  depthIndicator.UpdateHeight(groundPoint.y, groundPoint.y + 1.2f, 1.2, 4);
}

}  // namespace

void BuildSceneModesPage(SceneObject& root) {
  BuildSitePage(root);

  const auto optionsMenu = SceneObject::Create("Modes", &root);
  auto& canvas = optionsMenu->Add<Canvas>();
  canvas.SetReferenceSize({400, 800}, 0.5f);
  auto& buttonBar = AddRectangle(*optionsMenu, "Bar");
  RectOf(buttonBar).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 24});
  auto& barLayout = buttonBar.Add<ListLayout>();
  barLayout.IsVertical = false;
  barLayout.ExpandsWidth = true;

  const auto getScene = [] { return &SingletonOf<SceneManager>(); };
  using enum SceneMode;
  AddOptionButton<SceneMode>(buttonBar, "mode",
                             WithNames({SmartProjections, Infrastructure, Projections, Visible, ProjectionsOnly}),
                             [getScene](SceneMode mode) { getScene()->ChangeProjectionMode(mode); });
  AddOptionButton<ProjectionType>(buttonBar, "marks", WithNames({ProjectionType::Dashed, ProjectionType::Solid}),
                                  [getScene](ProjectionType type) { getScene()->ChangeProjectionType(type); });
  AddOptionButton<SurfaceShadingType>(
      buttonBar, "shading",
      WithNames({SurfaceShadingType::Plain, SurfaceShadingType::Wireframe, SurfaceShadingType::Grid,
                 SurfaceShadingType::EdgeOutlines}),
      [getScene](SurfaceShadingType type) { getScene()->ChangeSurfaceShadingType(type); });
  AddOptionButton<SurfaceGridMode>(buttonBar, "grid",
                                   WithNames({SurfaceGridMode::Radius, SurfaceGridMode::Visible,
                                              SurfaceGridMode::RadiusWithoutGlobalTransparency, SurfaceGridMode::None}),
                                   [getScene](SurfaceGridMode mode) { getScene()->SetSurfaceGridMode(mode); });
  AddOptionButton<float>(buttonBar, "transparency", {{"Opaque", 1}, {"Half", 0.5f}}, [](float value) {
    SingletonOf<PlacemarksTransparencyController>().StorageData->SetData(value);
  });
  AddOptionButton<float>(buttonBar, "section", {{"Whole", 0}, {"Cut", 0.2f}},
                         [](float value) { SingletonOf<CrossSectionController>().StorageData->SetData(value); });
  AddOptionButton<bool>(buttonBar, "glow", {{"No glow", false}, {"Glow", true}},
                        [](bool isOn) { SingletonOf<ProjectionsRadiusDetector>().SetEnabled(isOn); });
  // One button drives two settings, so the outlines and the automatic size of the projections
  // change together.
  AddOptionButton<bool>(buttonBar, "outlines", {{"No outlines", false}, {"Outlines", true}}, [getScene](bool isOn) {
    getScene()->ChangeOutlinesVisiblity(isOn);
    getScene()->ChangeProjectionAutosize(isOn);
  });
  AddOptionButton<float>(buttonBar, "pit", {{"No pit", 0}, {"Pit", 2}}, SetPitDiameter);
  AddOptionButton<bool>(buttonBar, "rest", {{"", false}, {"Rest", true}}, AddUnusedComponents);
}

}  // namespace plom
