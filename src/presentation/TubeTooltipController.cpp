#include "TubeTooltipController.h"

#include "BillboardText.h"
#include "FloatingPoint.h"
#include "ISceneManager.h"
#include "MeasurementUnits.h"
#include "OnSurface.h"
#include "ProceduralMeshUtils.h"
#include "Scene.h"
#include "VertexRenderer.h"

namespace plom {
namespace {

constexpr const char* FOCUS_TIMER = "Focus";

MaterialPtr BarLook() {
  static const auto look = std::make_shared<Material>("Highlight");
  return look;
}

}  // namespace

void TubeTooltipController::Init(SceneObject& placemarkObject, SceneObject& projectionObject, float columnDistance) {
  _placemarkObject = &placemarkObject;
  _columnDistance = columnDistance;
  AddFocusListener(placemarkObject, *this);
  AddFocusListener(projectionObject, *this);
}

void TubeTooltipController::ChangeLater(bool isInFocus) {
  constexpr double DELAY_SECONDS = 0.5;
  StartTimer(FOCUS_TIMER, DELAY_SECONDS, [this, isInFocus] { isInFocus ? ShowTooltip() : HideTooltip(); });
}

void TubeTooltipController::HideTooltip() {
  _heightChanges = nullptr;
  DestroyNow(std::exchange(_columnContainer, nullptr));
}

void TubeTooltipController::ShowTooltip() {
  constexpr float FIRST = 0.5f, TOLERANCE = 0.01f;  // metres: from the pipe's start, and of rounding
  HideTooltip();
  const auto* pipe = _placemarkObject ? _placemarkObject->Get<AbstractLineRenderer>() : nullptr;
  if (!pipe || pipe->Vertices().size() < 2) return;
  std::vector<Vector3> line = pipe->Vertices();
  const float firstStretch = glm::distance(line[0], line[1]);
  line[0] = glm::mix(line[0], line[1], std::min(FIRST / std::max(firstStretch, FIRST), 0.5f));
  std::vector<Vector3> places = ProceduralMeshUtils::DetailLineVerticesIgnoreOriginal(line, _columnDistance);
  const std::size_t count = places.size();
  if (count > 1 && glm::distance(places[count - 2], places[count - 1]) < _columnDistance - TOLERANCE)
    places.pop_back();  // round a bend
  _columnContainer = SceneObject::Create("ColumnContainer", &Object());
  for (const Vector3& place : places) AddColumn(_placemarkObject->ToWorld(place) + UP * pipe->TopAboveLine());
  // One that was hidden comes to its height a moment after it was brought out.
  if (auto* follower = _placemarkObject->Get<OnSurfaceLine>())
    _heightChanges = follower->UpdateHeightEvent.Subscribe([this] { ShowTooltip(); });
}

void TubeTooltipController::AddColumn(const Vector3& placeOnPipe) {
  constexpr float WIDTH = 0.015f, TEXT_SIZE = 0.11f;  // metres
  const auto& scene = SingletonOf<ISceneManager>();
  const float height = scene.HeightAboveGround(placeOnPipe, *_placemarkObject), ground = placeOnPipe.y - height;
  const double depth = RoundToEven(height, 2);
  const auto column = SceneObject::Create(std::to_string(_columnContainer->ChildCount()), _columnContainer.Get());
  column->SetPosition({placeOnPipe.x, ground + static_cast<float>(depth) / 2, placeOnPipe.z});

  const auto bar = SceneObject::Create("Vertical Bar", &*column);
  bar->SetLocalScale({WIDTH, static_cast<float>(std::abs(depth)), WIDTH});
  auto& renderer = bar->Add<MeshRenderer>();
  renderer.SetSharedMesh(CylinderMesh());
  renderer.SetSharedMaterial(BarLook());

  auto& text = SceneObject::Create("Information", &*column)->Add<BillboardText>();
  text.SetFormat({.Size = TEXT_SIZE, .Alignment = TextAlignment::Left, .Wrap = false});
  text.SetText(" " + MetersToMeasurementUnitsInText(depth, scene.GetMeasurementUnits()));
}

void TooltipForTubeFromProjections::ChangeLater(bool isInFocus) {
  constexpr double DELAY_SECONDS = 0.51;  // after the pipe's own
  StartTimer(FOCUS_TIMER, DELAY_SECONDS, [this, isInFocus] {
    if (!TubeTooltip) return;
    if (isInFocus) TubeTooltip->Object().SetActive(true);
    isInFocus ? TubeTooltip->OnFocusEnter() : TubeTooltip->OnFocusExit();
  });
}

}  // namespace plom
