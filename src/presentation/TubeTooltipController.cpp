/*
 * Builds a container of columns, each with a bar and a text, at regular distances along the pipe.
 * A change of focus starts a timer, which ends in ShowTooltip() or HideTooltip(). ShowTooltip()
 * removes earlier columns first, so it can run repeatedly, and its subscription calls it again
 * when the height of the pipe changes. Until Init() has set the placemark, nothing is shown.
 */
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

// The material is created at the first call and shared by the bars of all tooltips, so a change to
// it would affect all of them.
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
  // Without ending the subscription, the next change of the pipe's height would show the columns
  // again.
  _pipeHeightSubscription = nullptr;
  DestroyNow(std::exchange(_columnContainer, nullptr));
}

void TubeTooltipController::ShowTooltip() {
  constexpr float FIRST_COLUMN_DISTANCE = 0.5f;  // metres from the start of the pipe
  constexpr float TOLERANCE = 0.01f;             // metres, for rounding errors
  HideTooltip();
  const auto* pipe = _placemarkObject ? _placemarkObject->Get<AbstractLineRenderer>() : nullptr;
  if (!pipe || pipe->Vertices().size() < 2) return;
  std::vector<Vector3> columnPath = pipe->Vertices();
  const float firstSegmentLength = glm::distance(columnPath[0], columnPath[1]);
  // Moves the start 0.5 m along the first segment, but at most to its middle. A segment of 4 m
  // gives the ratio 0.125, thus 0.5 m; one of 0.8 m gives 0.625, which is limited to 0.5, thus 0.4
  // m. The inner maximum prevents a division by zero if both vertices are equal.
  columnPath[0] = glm::mix(columnPath[0], columnPath[1],
                           std::min(FIRST_COLUMN_DISTANCE / std::max(firstSegmentLength, FIRST_COLUMN_DISTANCE), 0.5f));
  std::vector<Vector3> columnPositions =
      ProceduralMeshUtils::DetailLineVerticesIgnoreOriginal(columnPath, _columnDistance);
  const std::size_t columnCount = columnPositions.size();
  if (columnCount > 1 &&
      glm::distance(columnPositions[columnCount - 2], columnPositions[columnCount - 1]) < _columnDistance - TOLERANCE)
    columnPositions.pop_back();  // the pipe bends, so that the last two columns are too near each other
  _columnContainer = SceneObject::Create("ColumnContainer", &Object());
  for (const Vector3& position : columnPositions)
    AddDepthColumn(_placemarkObject->ToWorld(position) + UP * pipe->TopHeightAboveLine());
  // Creates the columns again when the height of the pipe changes, for example shortly after a hidden pipe has become
  // visible.
  if (auto* follower = _placemarkObject->Get<OnSurfaceLine>())
    _pipeHeightSubscription = follower->UpdateHeightEvent.Subscribe([this] { ShowTooltip(); });
}

void TubeTooltipController::AddDepthColumn(const Vector3& topOfPipe) {
  constexpr float BAR_WIDTH = 0.015f, TEXT_SIZE = 0.11f;  // metres
  const auto& sceneManager = SingletonOf<ISceneManager>();
  const float heightAboveGround = sceneManager.HeightAboveGround(topOfPipe, *_placemarkObject),
              groundHeight = topOfPipe.y - heightAboveGround;
  const double roundedHeight = RoundToEven(heightAboveGround, 2);
  const auto column = SceneObject::Create(std::to_string(_columnContainer->ChildCount()), _columnContainer.Get());
  // The centre of the bar is halfway between the ground and the rounded height. With the ground at
  // 10 m and a height of -1.5 m, it is at 9.25 m and the bar reaches down to 8.5 m.
  column->SetPosition({topOfPipe.x, groundHeight + static_cast<float>(roundedHeight) / 2, topOfPipe.z});

  const auto bar = SceneObject::Create("Vertical Bar", &*column);
  // The height is negative if the pipe is below the ground, but the scale must not be.
  bar->SetLocalScale({BAR_WIDTH, static_cast<float>(std::abs(roundedHeight)), BAR_WIDTH});
  auto& renderer = bar->Add<MeshRenderer>();
  renderer.SetSharedMesh(CylinderMesh());
  renderer.SetSharedMaterial(BarMaterial());

  auto& text = SceneObject::Create("Information", &*column)->Add<BillboardText>();
  text.SetFormat({.Size = TEXT_SIZE, .Alignment = TextAlignment::Left, .Wrap = false});
  text.SetText(" " + MetersToMeasurementUnitsInText(roundedHeight, sceneManager.GetMeasurementUnits()));
}

void TooltipForTubeFromProjections::ShowOrHideTooltipAfterDelay(bool isInFocus) {
  constexpr double DELAY_SECONDS = 0.51;  // longer than the delay of TubeTooltipController, whose timer must end first
  StartTimer(FOCUS_TIMER, DELAY_SECONDS, [this, isInFocus] {
    if (!TubeTooltip) return;
    // OnFocusEnter() only starts the other component's timer, so the columns appear about 0.51 +
    // 0.5 = 1.01 seconds after this object got the focus.
    if (isInFocus) TubeTooltip->Object().SetActive(true);
    isInFocus ? TubeTooltip->OnFocusEnter() : TubeTooltip->OnFocusExit();
  });
}

}  // namespace plom
