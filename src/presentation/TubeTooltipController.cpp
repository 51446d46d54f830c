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

MaterialPtr BarMaterial() {
  static const auto barMaterial = std::make_shared<Material>("Highlight");
  return barMaterial;
}

}  // namespace

void TubeTooltipController::Init(SceneObject& placemarkObject, SceneObject& projectionObject, float columnDistance) {
  _placemarkObject = &placemarkObject;
  _columnDistance = columnDistance;
  AddFocusListener(placemarkObject, *this);
  AddFocusListener(projectionObject, *this);
}

void TubeTooltipController::ShowOrHideTooltipAfterDelay(bool isInFocus) {
  constexpr double DELAY_SECONDS = 0.5;
  StartTimer(FOCUS_TIMER, DELAY_SECONDS, [this, isInFocus] { isInFocus ? ShowTooltip() : HideTooltip(); });
}

void TubeTooltipController::HideTooltip() {
  _pipeHeightSubscription = nullptr;
  DestroyNow(std::exchange(_columnContainer, nullptr));
}

void TubeTooltipController::ShowTooltip() {
  constexpr float FIRST_COLUMN = 0.5f;  // metres from the start of the pipe
  constexpr float TOLERANCE = 0.01f;    // metres, for rounding errors
  HideTooltip();
  const auto* pipe = _placemarkObject ? _placemarkObject->Get<AbstractLineRenderer>() : nullptr;
  if (!pipe || pipe->Vertices().size() < 2) return;
  std::vector<Vector3> line = pipe->Vertices();
  const float firstSegment = glm::distance(line[0], line[1]);
  line[0] = glm::mix(line[0], line[1], std::min(FIRST_COLUMN / std::max(firstSegment, FIRST_COLUMN), 0.5f));
  std::vector<Vector3> positions = ProceduralMeshUtils::DetailLineVerticesIgnoreOriginal(line, _columnDistance);
  const std::size_t count = positions.size();
  if (count > 1 && glm::distance(positions[count - 2], positions[count - 1]) < _columnDistance - TOLERANCE)
    positions.pop_back();  // the last column is too near the one before, because of a bend
  _columnContainer = SceneObject::Create("ColumnContainer", &Object());
  for (const Vector3& position : positions) AddColumn(_placemarkObject->ToWorld(position) + UP * pipe->TopAboveLine());
  // Creates the columns again when a hidden pipe gets its correct height, shortly after it has become visible.
  if (auto* follower = _placemarkObject->Get<OnSurfaceLine>())
    _pipeHeightSubscription = follower->UpdateHeightEvent.Subscribe([this] { ShowTooltip(); });
}

void TubeTooltipController::AddColumn(const Vector3& topOfPipe) {
  constexpr float WIDTH = 0.015f, TEXT_SIZE = 0.11f;  // metres
  const auto& scene = SingletonOf<ISceneManager>();
  const float height = scene.HeightAboveGround(topOfPipe, *_placemarkObject), ground = topOfPipe.y - height;
  const double depth = RoundToEven(height, 2);
  const auto column = SceneObject::Create(std::to_string(_columnContainer->ChildCount()), _columnContainer.Get());
  column->SetPosition({topOfPipe.x, ground + static_cast<float>(depth) / 2, topOfPipe.z});

  const auto bar = SceneObject::Create("Vertical Bar", &*column);
  bar->SetLocalScale({WIDTH, static_cast<float>(std::abs(depth)), WIDTH});
  auto& renderer = bar->Add<MeshRenderer>();
  renderer.SetSharedMesh(CylinderMesh());
  renderer.SetSharedMaterial(BarMaterial());

  auto& text = SceneObject::Create("Information", &*column)->Add<BillboardText>();
  text.SetFormat({.Size = TEXT_SIZE, .Alignment = TextAlignment::Left, .Wrap = false});
  text.SetText(" " + MetersToMeasurementUnitsInText(depth, scene.GetMeasurementUnits()));
}

void TooltipForTubeFromProjections::ShowOrHideTooltipAfterDelay(bool isInFocus) {
  constexpr double DELAY_SECONDS = 0.51;  // longer than that of TubeTooltipController, whose timer runs first
  StartTimer(FOCUS_TIMER, DELAY_SECONDS, [this, isInFocus] {
    if (!TubeTooltip) return;
    if (isInFocus) TubeTooltip->Object().SetActive(true);
    isInFocus ? TubeTooltip->OnFocusEnter() : TubeTooltip->OnFocusExit();
  });
}

}  // namespace plom
