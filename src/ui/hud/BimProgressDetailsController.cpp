/*
 * Builds the details panel and keeps one row for each model source up to date. Init listens for
 * new sources; each one gets a row from BuildSourceRow, whose controller then follows that
 * source's own tracker. Load, render and cancel events all lead to Show, which works out the state
 * afresh from the tracker and the row's two flags and repaints the whole row. The panel grows with
 * the number of rows, within limits. AddProgressBar also serves code outside this panel.
 */
#include "BimProgressDetailsController.h"

#include "Clock.h"
#include "Graphics.h"
#include "Localisation.h"

namespace plom {
namespace {

constexpr float STRIP_HEIGHT = 4, RUNNER_WIDTH = 60, ROW_HEIGHT = TOUCH_TARGET_SIZE + 2 * STRIP_HEIGHT;
constexpr Colour STRIP_COLOUR{1, 1, 1, 0.2f}, LOADING_COLOUR = WHITE, WARNING_STRIP_COLOUR{1, 0.8f, 0.133f, 1},
                                              RENDERING_COLOUR{0, 0.66666f, 1, 1}, SUCCESS_COLOUR{0.4f, 0.8f, 0.2f, 1},
                                              CANCEL_COLOUR{0.93f, 0.13f, 0.2f, 1};

const char* SourceTypeName(BimSourceType type) {
  switch (type) {
    case BimSourceType::SceneService: return "ArcGIS";
    case BimSourceType::Kml: return "KML";
    case BimSourceType::IModel: return "IModel";
    case BimSourceType::Bim360: return "BIM360";
    case BimSourceType::ModelFile: return "Model File";
  }
  return "";
}

// Adds an empty line of text, 26 high, whose upper edge lies "top" below the row's upper edge. The
// right end stays free for the cancel button, which is TOUCH_TARGET_SIZE wide.
TextGraphic& AddTextLine(SceneObject& row, std::string name, TextRole role, float top, TextAlignment alignment) {
  auto& text = AddText(row, std::move(name), "", FormatOf(role, Background::Glass, alignment));
  RectOf(text.Object())
      .SetAnchors({0, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetOffsetMin({0, -top - 26})
      .SetOffsetMax({-TOUCH_TARGET_SIZE, -top});
  return text;
}

void BuildSourceRow(SceneObject& row) {
  RectOf(row);
  row.Add<LayoutElement>().PreferredSize = {-1, ROW_HEIGHT};
  auto& controller = row.Add<BimDataSourceProgressController>();
  // The slug and the type share one line, aligned left and right. It spans 4 to 30 from the top,
  // so the state line can start at 30.
  controller.SlugText = &AddTextLine(row, "Slug", TextRole::Heading, 4, TextAlignment::Left);
  controller.TypeText = &AddTextLine(row, "Type", TextRole::Note, 4, TextAlignment::Right);
  controller.StateText = &AddTextLine(row, "State", TextRole::Note, 30, TextAlignment::Left);
  auto& cancelButton = AddIconButton(row, "Cancel", ICON_CLOSE, Background::Glass);
  RectOf(cancelButton.Object()).PlaceAtAnchor({1, 1}, Vector2(TOUCH_TARGET_SIZE));
  cancelButton.Clicked.AddListener(&controller, &BimDataSourceProgressController::Cancel);
  controller.CancelButton = &cancelButton;
  // Kept because Show replaces the cross with a check mark or a warning sign when the source is
  // done.
  controller.Icon = cancelButton.Object().FindChild("Icon")->Get<ImageGraphic>();

  const auto [background, fill] = AddProgressBar(row, "Strip", 0);
  // Moves the strip from the middle of the row, where AddProgressBar puts it, to the lower edge.
  RectOf(background.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetAnchoredPosition({0, 0});
  controller.BackgroundImage = &background;
  controller.ProgressImage = &fill;
  // Has to be a child of the strip's background, because Runner takes its range of movement from
  // its parent's width.
  controller.RunnerImage = &AddImage(background.Object(), "Runner");
  RectOf(controller.RunnerImage->Object()).PlaceAtAnchor({0, 0.5f}, {RUNNER_WIDTH, STRIP_HEIGHT});
  controller.RunnerImage->Object().Add<Runner>();
}

}  // namespace

ProgressBar AddProgressBar(SceneObject& parent, std::string name, float margin) {
  auto& background = AddImage(parent, std::move(name), STRIP_COLOUR);
  // The anchors stretch the strip across the parent, and the negative size delta takes the margin
  // off both sides: a margin of 10 in a parent 300 wide leaves 280.
  RectOf(background.Object()).SetAnchors({0, 0.5f}, {1, 0.5f}).SetSizeDelta({-2 * margin, STRIP_HEIGHT});
  auto& fill = AddImage(background.Object(), "Fill", RENDERING_COLOUR);
  RectOf(fill.Object()).FillParent();
  fill.SetFill(ImageGraphic::FillMethod::Horizontal, 0);
  // Lets taps on the strip reach the widget beneath, such as a button that the strip is placed on.
  background.IsHittable = fill.IsHittable = false;
  return {background, fill};
}

// Moves the runner to and fro within its parent, to show activity while there is no progress to
// display.
void Runner::OnEveryFrame() {
  RectTransform& rectangle = RectOf(Object());
  // The furthest position of the left edge: a runner 60 wide in a strip of 300 can go up to 240.
  const float maximumX = RectOf(*Object().Parent()).Size().x - rectangle.Size().x;
  // Multiplied by the frame's duration, so the speed doesn't depend on the frame rate.
  const float step = RUNNER_SPEED * static_cast<float>(CurrentClock().FrameDelta());
  const float newX = rectangle.AnchoredPosition().x + (_reverse ? -step : step);
  // The direction changes only at the ends: at 0 or below the runner turns right, at the far end
  // it turns left.
  if (newX <= 0 || newX >= maximumX) _reverse = newX > 0;
  // The inner maximum keeps the upper bound from falling below 0 when the parent is narrower than
  // the runner, since std::clamp requires ordered bounds.
  rectangle.SetAnchoredPosition({std::clamp(newX, 0.0f, std::max(maximumX, 0.0f)), 0});
}

// ---- the row of one source ----

void BimDataSourceProgressController::Init(const BimSourceViewModel& source, BimSourceProgressTrackerPtr tracker) {
  SlugText->SetText(source.Slug);
  TypeText->SetText(SourceTypeName(source.Type));
  _progressTracker = std::move(tracker);
  _progressTracker->OnLoadProgressChanged.AddListener(this, &BimDataSourceProgressController::Show);
  _progressTracker->OnRenderProgressChanged.AddListener(this, &BimDataSourceProgressController::Show);
  _progressTracker->OnIssueOccured.AddListener(this, [this] { _isWarningEnabled = true; });
  _progressTracker->OnCancelled.AddListener(this, [this](const std::string&) {
    // Must be set before Show, as SourceState learns of the cancellation only from this flag.
    _isLoadCancelled = true;
    Show();
  });
  // Paints the row at once; otherwise it would have no state text until the tracker's first event.
  Show();
}

// Only asks the tracker to stop. The row changes when OnCancelled arrives.
void BimDataSourceProgressController::Cancel() { _progressTracker->CancelLoad(); }

// The order of the checks matters: a cancellation overrides everything, and rendering counts only
// once loading is complete. A progress of 0 is "not tracked", so a loaded source with render
// progress 0 gives NotTrackedRendering, and TrackedRendering as soon as the progress is above 0.
BimDataSourceProgressController::State BimDataSourceProgressController::SourceState() const {
  if (_isLoadCancelled) return State::Canceled;
  if (!_progressTracker->IsLoadCompleted())
    return _progressTracker->LoadProgress() > 0 ? State::TrackedLoading : State::NotTrackedLoading;
  if (_progressTracker->IsRenderCompleted()) return State::Done;
  return _progressTracker->RenderProgress() > 0 ? State::TrackedRendering : State::NotTrackedRendering;
}

void BimDataSourceProgressController::Show() {
  if (!StateText) return;  // the panel was closed in this frame
  struct Appearance {
    const char* StateKey;
    Colour StripColour;
    float Progress;
  };
  const State state = SourceState();
  // The final states return a progress of 1 so that the whole strip takes their colour, however
  // far the load had come. The default covers both loading states.
  const auto [stateKey, stateColour, progress] = [&]() -> Appearance {
    switch (state) {
      case State::Canceled: return {"canceled", CANCEL_COLOUR, 1};
      case State::Done: return {_isWarningEnabled ? "warning" : "done", SUCCESS_COLOUR, 1};
      case State::NotTrackedRendering:
      case State::TrackedRendering: return {"rendering", RENDERING_COLOUR, _progressTracker->RenderProgress()};
      default: return {"downloading", LOADING_COLOUR, _progressTracker->LoadProgress()};
    }
  }();
  StateText->SetText(Localise(std::string("Models/bim_progress_details_") + stateKey));
  // After an issue the strip has the warning colour in every state except cancelled, so a source
  // that is done with issues isn't green.
  const Colour stripColour = _isWarningEnabled && state != State::Canceled ? WARNING_STRIP_COLOUR : stateColour;
  ProgressImage->SetTint(stripColour);
  ProgressImage->SetFill(ImageGraphic::FillMethod::Horizontal, progress);
  RunnerImage->SetTint(stripColour);
  // The runner is visible only while the progress is 0 and the strip itself would look empty.
  RunnerImage->Object().SetActive(state == State::NotTrackedLoading || state == State::NotTrackedRendering);
  if (state == State::Done) Icon->SetTexture(IconTexture(_isWarningEnabled ? ICON_WARNING : ICON_CHECK_MARK));
  // Once done, the button stays visible as a status icon but can't be tapped. After a cancellation
  // it disappears.
  CancelButton->SetInteractable(state != State::Done);
  CancelButton->Object().SetActive(state != State::Canceled);
}

// ---- the panel ----

void BuildBimProgressDetails(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Menu);
  auto& panel = AddRoundedPanel(screen, "Panel", Background::Glass);
  AddTitle(panel.Object(), Localise("Models/bim_progress_details"), Background::Glass);
  auto& closeButton = AddCloseButton(panel.Object(), Background::Glass);
  SceneObject& content = AddScrollingList(panel.Object(), "Sources");
  auto& controller = root.Add<BimProgressDetailsController>();
  // The panel, not the whole screen: FitHeightToRows resizes it and measures the screen through
  // its parent.
  controller.Root = &RectOf(panel.Object());
  controller.Content = &content;
  // The button only raises the request; the panel doesn't hide itself.
  closeButton.Clicked.AddListener(&controller, [&controller] { controller.OnMenuHideRequest.Invoke(); });
}

// The tracker is captured by reference, so it must still exist whenever this event is raised.
void BimProgressDetailsController::Init(BimDataProgressTracker& tracker) {
  tracker.OnSourceTrackerAdded.AddListener(this, [this, &tracker](const BimSourceViewModel& source) {
    AddProgressSectionForSource(source, tracker.GetSourceTracker(source.Slug));
  });
}

void BimProgressDetailsController::AddProgressSectionForSource(const BimSourceViewModel& source,
                                                               BimSourceProgressTrackerPtr tracker) {
  Instantiate(&BuildSourceRow, source.Slug, &*Content)->Get<BimDataSourceProgressController>()->Init(source, tracker);
  // Called after the new row has been added, because the height depends on the number of children.
  FitHeightToRows();
}

// Sets the panel's height to that of its rows, between a minimum and a maximum.
void BimProgressDetailsController::FitHeightToRows() {
  constexpr float LANDSCAPE_WIDTH_RATIO = 0.6f;
  const float screenHeight = RectOf(*Root->Object().Parent()).Size().y;
  // The fixed part covers the title and the gaps, and each source adds ROW_HEIGHT +
  // SCREEN_SPACING. Beyond the maximum below, the panel stops growing and the list scrolls.
  const float neededHeight = TOUCH_TARGET_SIZE + 2 * SCREEN_SPACING + SCREEN_MARGIN +
                             (ROW_HEIGHT + SCREEN_SPACING) * static_cast<float>(Content->ChildCount());
  const float panelHeight = std::clamp(neededHeight, COEF_MIN_SIZE * screenHeight, COEF_MAX_SIZE * screenHeight);
  // In landscape, the panel leaves the right side of the screen free for messages.
  const Vector2 topRightAnchor(ScreenSize().x > ScreenSize().y ? LANDSCAPE_WIDTH_RATIO : 1, 0);
  // Nothing to do if the width and height are unchanged, for example when another source is added
  // at the maximum height.
  if (Root->AnchorMax() == topRightAnchor && Root->SizeDelta().y == panelHeight) return;
  // Both anchors lie on the lower edge, so the size delta is the full height, while the width
  // comes from the anchors alone: 600 of 1000 in landscape.
  Root->SetAnchors({0, 0}, topRightAnchor)
      .SetPivot({0.5f, 0})
      .SetSizeDelta({0, panelHeight})
      .SetAnchoredPosition({0, 0});
}

}  // namespace plom
