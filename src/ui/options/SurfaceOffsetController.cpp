/*
 * Connects a vertical scale, an input field and a double tap to one surface offset in metres. A
 * typed number goes to the slider, whose change event leads to SurfaceOffsetChanged(), while a
 * double tap resets the slider and calls that method directly. It stores the value, redraws text
 * and bar, applies the offset and delays the save, and Close() makes up for a save that is still
 * pending. BuildSurfaceOffsetScreen() creates and links the widgets, but they change the offset
 * only after Initialize() has added the listeners.
 */
#include "SurfaceOffsetController.h"

#include "CanvasSafeArea.h"
#include "Culture.h"
#include "Localisation.h"
#include "SheetWidthLimiter.h"
#include "TypedNumber.h"

namespace plom {
namespace {

constexpr float MAX_OFFSET_METRES = 20, CANVAS_UNITS_PER_METRE = 100, BAR_LENGTH = 200;
constexpr float METRES_PER_INCH = 0.0254f, ZERO_OFFSET_TOLERANCE = 1e-4f;

std::string_view UnitSymbol(MeasurementSystem system) { return system == MeasurementSystem::Metric ? "M" : "\""; }

}  // namespace

std::string SurfaceOffsetController::OffsetText(float metres, MeasurementSystem system) {
  const float offsetInUnit = system == MeasurementSystem::Metric ? metres : metres / METRES_PER_INCH;
  const float magnitude = std::abs(offsetInUnit);
  // Magnitudes below 0.001 show without decimals as 0, those below the threshold get two decimals
  // and the rest one. For example, 0.254 m is 10 inches and shows as 10.0".
  const char* pattern = magnitude < 0.001f ? "F0" : magnitude < OFFSET_THRESHOLD ? "0.00" : "00.0";
  return FormatNumberForUser(offsetInUnit, pattern) + std::string(UnitSymbol(system));
}

void SurfaceOffsetController::Initialize(std::shared_ptr<ApplicationOptionsManager> applicationOptionsManager) {
  _applicationOptionsManager = std::move(applicationOptionsManager);
  const ApplicationOptionsViewModel options = _applicationOptionsManager->GetOptions();
  _measurementSystem = options.MeasurementSystem;
  _offset = options.SurfaceOffset;
  // Sets the slider before its listener is added, so that opening the screen neither applies nor
  // saves the offset again.
  Slider->Initialize(_offset);
  Show(_offset);
  Slider->OnSliderValueChanged.AddListener(this, &SurfaceOffsetController::SurfaceOffsetChanged);
  OffsetInputField->EditEnded.AddListener(this, &SurfaceOffsetController::OffsetChangedManually);
  TapRecognizer->Tapped.AddListener(this, [this](const PointerEvent&, int) { ResetOffset(); });
}

// Applies the offset at once, but saves the options only 0.3 s after the last change, as a drag makes many changes.
void SurfaceOffsetController::SurfaceOffsetChanged(float metres) {
  constexpr double SAVE_DELAY_SECONDS = 0.3;
  _offset = metres;
  Show(metres);
  _applicationOptionsManager->ChangeSurfaceOffset(metres);
  StartTimer("save", SAVE_DELAY_SECONDS, [this] { Save(); });
}

void SurfaceOffsetController::Save() const {
  // GetOptions() already contains the new offset, because ChangeSurfaceOffset() has set it.
  _applicationOptionsManager->TryUpdateOptions(_applicationOptionsManager->GetOptions());
}

void SurfaceOffsetController::OffsetChangedManually(const std::string& text) {
  const auto typedNumber = ParseTypedNumber(text, UnitSymbol(_measurementSystem));
  // Text that equals the shown one is not taken as a new offset, because it is rounded: 1.234 m
  // shows as 1.23M and must stay 1.234 m. Text without a number brings back the old display.
  if (!typedNumber || text == OffsetText(_offset, _measurementSystem)) return Show(_offset);
  const double metres = _measurementSystem == MeasurementSystem::Metric ? *typedNumber : *typedNumber * METRES_PER_INCH;
  Slider->SetSliderValue(static_cast<float>(metres));
}

void SurfaceOffsetController::ResetOffset() {
  // An offset that is already 0 needs no save, and the tip stays visible until a double tap has
  // had an effect.
  if (std::abs(_offset) < ZERO_OFFSET_TOLERANCE) return;
  Slider->ResetSliderValue();
  SurfaceOffsetChanged(0);
  DoubleTapResettingTip->SetActive(false);
}

void SurfaceOffsetController::Show(float metres) const {
  OffsetInputField->SetTextSilently(OffsetText(metres, _measurementSystem));
  // Half the background, 100 units, stands for 20 m, so a metre takes 5 units and -4 m gives a
  // length of 20.
  const float barLength = BAR_LENGTH / 2 / MAX_OFFSET_METRES * std::abs(metres);
  OffsetBar->SetSizeDelta({OffsetBar->SizeDelta().x, barLength});
  OffsetBar->Object().SetLocalEuler({0, 0, metres > 0 ? 180.0f : 0.0f});
}

void SurfaceOffsetController::Close() {
  // Must ask before the timer is cancelled, otherwise a change from the last 0.3 s would not be
  // saved.
  if (IsTimerRunning("save")) Save();
  CancelTimer("save");
  OnSurfaceOffsetClosedEvent.Invoke();
}

void BuildSurfaceOffsetScreen(SceneObject& root) {
  constexpr float SCALE_WIDTH = 80, FIELD_WIDTH = 130, BAR_WIDTH = 8;
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);
  root.Get<CanvasSafeArea>()->AvoidsKeyboard = true;
  auto& tapArea = AddImage(screen, "Taps", TRANSPARENT);
  RectOf(tapArea.Object()).FillParent();
  auto& controller = root.Add<SurfaceOffsetController>();
  controller.TapRecognizer = &tapArea.Object().Add<TapGesture>();
  controller.TapRecognizer->RequiredTaps = 2;

  auto& slider = AddEndlessSlider(screen, "Scale", SliderControl::Orientation::Vertical, CANVAS_UNITS_PER_METRE,
                                  MAX_OFFSET_METRES);
  RectOf(slider.Object()).PlaceAtAnchor({1, 0.5f}, {SCALE_WIDTH, 260}, {-SCREEN_MARGIN, 0});
  controller.Slider = &slider;

  SceneObject& card = AddCard(screen, "Panel", Background::Glass);
  // Stretches across the screen, and the negative width delta leaves room for the scale, the bar
  // and the margins on the right.
  RectOf(card)
      .SetAnchors({0, 0}, {1, 0})
      .SetPivot({0, 0})
      .SetSizeDelta({-SCALE_WIDTH - 3 * SCREEN_MARGIN - SCREEN_SPACING, 0})
      .SetAnchoredPosition({SCREEN_MARGIN, SCREEN_MARGIN});
  card.Get<ListLayout>()->InnerPadding.Top = TOUCH_TARGET_SIZE;
  card.Add<SheetWidthLimiter>();
  TextFormat titleFormat = FormatOf(TextRole::Heading, Background::Glass);
  titleFormat.Size = 16;  // so that a long word fits beside the scale
  AddTitle(card, Localise("SurfaceOffset/Title"), Background::Glass).SetFormat(titleFormat);
  AddCloseButton(card, Background::Glass).Clicked.AddListener(&controller, &SurfaceOffsetController::Close);
  SceneObject& row = AddRectangle(card, "Value");
  RectOf(row).SetSizeDelta({0, TOUCH_TARGET_SIZE});
  controller.OffsetInputField = &AddInputField(row, "Offset", "0M");
  controller.OffsetInputField->AcceptedKind = InputField::Kind::Decimal;
  controller.OffsetInputField->SelectsAllOnFocus = true;
  RectOf(controller.OffsetInputField->Object()).PlaceAtAnchor({0, 0.5f}, {FIELD_WIDTH, TOUCH_TARGET_SIZE});
  controller.DoubleTapResettingTip =
      &AddText(card, "Tip", Localise("SurfaceOffset/Tip"), FormatOf(TextRole::Note, Background::Glass)).Object();

  auto& barBackground = AddImage(screen, "Bar", GLASS_COLOUR);
  barBackground.SetSprite(RoundedSprite(BAR_WIDTH));
  barBackground.IsHittable = false;
  RectOf(barBackground.Object())
      .PlaceAtAnchor({1, 0.5f}, {2 * BAR_WIDTH, BAR_LENGTH}, {-SCALE_WIDTH - SCREEN_MARGIN - SCREEN_SPACING / 2, 0});
  auto& bar = AddImage(barBackground.Object(), "Offset", WARNING_COLOUR);
  bar.IsHittable = false;
  RectOf(bar.Object())
      .SetPivot({0.5f, 1})
      .SetSizeDelta({BAR_WIDTH, 0});  // the bar grows downwards; Show() turns the bar for positive offsets
  controller.OffsetBar = &RectOf(bar.Object());
}

}  // namespace plom
