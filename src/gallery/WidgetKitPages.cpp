/*
 * Builds one form screen in two variants and keeps them in step. BuildWidgetKitPage hands the two
 * build functions to the orientation controller, and KitScreen listens to it: at each change of
 * orientation it copies the field texts and an open dialog from the previous variant to the shown
 * one. The unit options are linked across both variants in the same way. The Add functions create
 * the parts and connect them by pointers and listeners, so a part must exist before the one that
 * refers to it.
 */
#include "WidgetKitPages.h"

#include "AboveKeyboardField.h"
#include "FillingTimerController.h"
#include "FocusInputField.h"
#include "Hints.h"
#include "InstantiatableOrientationController.h"
#include "OptionWithDialog.h"
#include "Screens.h"
#include "SwipeUpScreen.h"
#include "Widgets.h"

namespace plom {
namespace {

// Height of the strip of the sliding panel that stays visible when the panel is closed. It also
// holds the caption.
constexpr float PANEL_HANDLE_HEIGHT = 56;
constexpr Colour FORM_COLOUR{0.2f, 0.24f, 0.3f, 0.95f}, FORM_FIELD_COLOUR{0.27f, 0.31f, 0.38f, 1};
constexpr Colour FORM_HINT_COLOUR{0.65f, 0.7f, 0.76f, 1};

DialogField& AddDialogRow(SceneObject& content) {
  auto& button = AddButton(content, "Choice", "");
  button.Object().Get<ImageGraphic>()->SetTint(WHITE);
  button.Object().GetInChildren<TextGraphic>(true)->SetFormat(
      {.Size = WIDGET_TEXT_SIZE, .Alignment = TextAlignment::Centre, .Tint = TEXT_COLOUR});
  return button.Object().Add<DialogField>();
}

SceneObject& AddSeparator(SceneObject& content) {
  auto& separator = AddImage(content, "Separator", {0.85f, 0.88f, 0.9f, 1});
  separator.Object().Add<LayoutElement>().PreferredSize = {-1, 1};
  return separator.Object();
}

// The controller sits on the dimmed background, with the window as its child, so switching the
// background off hides the whole dialog. It gets AddDialogRow and AddSeparator as callbacks to
// create the content of the window.
DialogWindowController& AddDialog(SceneObject& screen) {
  auto& dialogBackground = AddImage(screen, "Dialog", {0, 0, 0, 0.45f});
  RectOf(dialogBackground.Object()).FillParent();
  auto& dialogWindow = AddImage(dialogBackground.Object(), "Window", WHITE);
  dialogWindow.SetSprite(RoundedSprite(10));
  // Only the width is fixed. The height of 0 is a start value that the ContentFitter replaces to
  // suit the rows.
  RectOf(dialogWindow.Object()).SetSizeDelta({300, 0});
  auto& windowLayout = dialogWindow.Object().Add<ListLayout>();
  windowLayout.InnerPadding = {8, 8, 8, 8};
  dialogWindow.Object().Add<ContentFitter>();
  dialogWindow.Object().Add<TapGesture>();  // taps on the window must not close the dialog
  auto& dialog = dialogBackground.Object().Add<DialogWindowController>();
  dialog.Content = &dialogWindow.Object();
  dialog.CreateRow = AddDialogRow;
  dialog.CreateSeparator = AddSeparator;
  // The background fills its parent, so a tap anywhere outside the window closes the dialog.
  dialogBackground.Object().Add<Button>().Clicked.AddListener(&dialog, &DialogWindowController::CloseDialog);
  dialogBackground.Object().SetActive(false);
  return dialog;
}

// Adds an input field that is as high as its text. The line below the text shows whether the field is active.
FocusInputField& AddFormField(SceneObject& form, const char* name, AboveKeyboardField& fieldMover) {
  auto& fieldBackground = AddImage(form, name, FORM_FIELD_COLOUR);
  // The text does not wrap, so a long entry would run out of the field without the mask.
  fieldBackground.Object().Add<Mask>();
  fieldBackground.Object().Add<ListLayout>().InnerPadding = {12, 12, 12, 12};
  RectOf(fieldBackground.Object()).SetPivot({0.5f, 1});
  SceneObject& textArea = AddRectangle(fieldBackground.Object(), "Area");
  textArea.Add<ListLayout>();
  TextFormat textFormat{.Size = WIDGET_TEXT_SIZE, .Alignment = TextAlignment::Left, .Tint = WHITE, .Wrap = false};
  auto& text = AddText(textArea, "Text", "", textFormat);
  auto& caret = AddImage(text.Object(), "Caret", WHITE);
  // Lets taps on the caret reach the field behind it.
  caret.IsHittable = false;
  textFormat.Tint = FORM_HINT_COLOUR;
  auto& hint = AddText(textArea, "Placeholder", name, textFormat);
  RectOf(hint.Object()).FillParent();
  // The hint lies over the text. If it took part in the layout, it would add a second line to the
  // field's height.
  hint.Object().Add<LayoutElement>().IsIgnored = true;
  auto& underline = AddImage(fieldBackground.Object(), "Line", WHITE.WithAlpha(0.2f));
  RectOf(underline.Object()).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({0, 2});
  // Kept out of the layout for the same reason as the hint: the line is pinned to the lower edge
  // and must not add to the height or be moved into the list.
  underline.Object().Add<LayoutElement>().IsIgnored = true;
  auto& inputField = fieldBackground.Object().Add<FocusInputField>();
  inputField.TextArea = &text;
  inputField.Placeholder = &hint;
  inputField.Caret = &caret;
  // Selecting a field passes its rectangle to the mover, which all fields of the form share.
  // Deselecting it brings back the default position.
  inputField.OnSelectEvent.AddListener(&fieldMover, [&fieldMover](RectTransform& fieldRectangle) {
    fieldMover.PlaceFieldAboveKeyboard(&fieldRectangle);
  });
  inputField.OnDeselectEvent.AddListener(&fieldMover, &AboveKeyboardField::ReplaceFieldToDefaultPosition);
  return inputField;
}

// Adds a panel that is attached to the lower edge of the screen and moves only vertically. At y =
// 0 it is fully open; at closedPanelY only the handle shows.
void AddSlidingPanel(SceneObject& screen, float height) {
  auto& panel = AddImage(screen, "SwipePanel", {0.16f, 0.2f, 0.26f, 1});
  panel.SetSprite(RoundedSprite(14));
  auto& panelRect = RectOf(panel.Object());
  auto& caption = AddText(panel.Object(), "Caption", "Flick me up",
                          {.Size = 17, .Alignment = TextAlignment::Centre, .Tint = WHITE});
  RectOf(caption.Object()).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, PANEL_HANDLE_HEIGHT});
  auto& swipeUpScreen = panel.Object().Add<SwipeUpScreen>();
  // Makes a clip with a single track, which moves the panel from one y to the other between time 0
  // and 0.3.
  const auto createSlideClip = [&panelRect](const char* name, float from, float to) {
    const auto movePanel = [panel = Ref<RectTransform>(&panelRect)](float y) { panel->SetAnchoredPosition({0, y}); };
    return AnimationClip{.Name = name, .Tracks = {{movePanel, {{0, from}, {0.3, to}}}}, .Events = {}};
  };
  // A panel of height 420 gets 56 - 420 = -364, so 364 units lie below the edge and 56 stay
  // visible.
  const float closedPanelY = PANEL_HANDLE_HEIGHT - height;
  AnimationScenario slideAnimation({{SwipeDirection::Up, createSlideClip("up", closedPanelY, 0)},
                                    {SwipeDirection::Down, createSlideClip("down", 0, closedPanelY)}},
                                   "Panel");
  // Describes the closed position and must agree with closedPanelY. For height 420, the lower edge
  // is at -364 and the upper edge at -364 + 420 = 56, which is -56 when counted inwards from the
  // top.
  slideAnimation.DefaultPositionPreset = {.Top = -PANEL_HANDLE_HEIGHT,
                                          .Bottom = closedPanelY,
                                          .Left = 0,
                                          .Right = 0,
                                          .AnchorMin = {0, 0},
                                          .AnchorMax = {1, 0},
                                          .Pivot = {0.5f, 0},
                                          .SizeDelta = Vector2(0, height)};
  swipeUpScreen.Scenarios.push_back(std::move(slideAnimation));
  // The caption names the next gesture, so after a flick up it asks for a flick down.
  swipeUpScreen.SwipeEnded.AddListener(&swipeUpScreen, [&caption](SwipeDirection direction) {
    caption.SetText(direction == SwipeDirection::Up ? "Flick me down" : "Flick me up");
  });
  // Added after the panel and as large as the screen, so it would cover everything if it were
  // active from the start. The swipe component gets it as its InteractionBlocker.
  auto& touchBlocker = AddImage(screen, "Blocker", TRANSPARENT);
  RectOf(touchBlocker.Object()).FillParent();
  touchBlocker.Object().SetActive(false);
  swipeUpScreen.InteractionBlocker = &touchBlocker.Object();
}

// Builds the variant for portrait or landscape. Both have the same widgets, and differ only in these sizes.
void BuildFormScreen(SceneObject& root, float formWidth, float slidingHeight) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);

  auto& form = AddImage(screen, "Form", FORM_COLOUR);
  form.SetSprite(RoundedSprite(12));
  // The form is centred and 130 lower than the screen, then moved up by 10. With a centred pivot
  // this leaves 75 units below, more than the panel's handle of 56, and 55 above, more than the 48
  // that the hint needs.
  RectOf(form.Object()).SetAnchors({0.5f, 0}, {0.5f, 1}).SetSizeDelta({formWidth, -130}).SetAnchoredPosition({0, 10});
  auto& formLayout = form.Object().Add<ListLayout>();
  formLayout.InnerPadding = {16, 16, 16, 16};
  formLayout.Spacing = 10;
  // Sits on the form and not on a single field, so that one mover serves all three fields.
  auto& fieldMover = form.Object().Add<AboveKeyboardField>();
  fieldMover.ScreenRect = &RectOf(screen);
  fieldMover.MainCanvasRect = &RectOf(root);

  auto& dialog = AddDialog(root);  // its background also covers the area outside the safe area
  auto& unitsButton = AddButton(form.Object(), "Units", "");
  auto& unitsOption = unitsButton.Object().Add<OptionWithDialog>();
  unitsOption.Dialog = &dialog;
  unitsOption.ChoiceText = unitsButton.Object().GetInChildren<TextGraphic>(true);
  // The second argument selects the entry with value 0, Metric, at the start.
  unitsOption.Init({{"Metric", 0}, {"Imperial", 1}, {"Nautical", 2}}, 0, DialogType::MeasurementSystemSelection);

  auto& timerCircle = AddImage(form.Object(), "Timer", ACCENT_COLOUR);
  timerCircle.SetSprite(DiscSprite());
  timerCircle.SetPreserveAspect(true);
  timerCircle.Object().Add<LayoutElement>().PreferredSize = {-1, 44};
  // An empty area above the fields moves them to the lower edge, where the keyboard would cover them.
  auto& gapAboveFields = AddRectangle(form.Object(), "Gap").Add<LayoutElement>();
  gapAboveFields.PreferredSize = {-1, 0};
  // The gap has no height of its own and takes what the other rows leave over, which pushes the
  // fields down.
  gapAboveFields.FlexibleSize = {-1, 1};
  auto& fillingTimer = form.Object().Add<FillingTimerController>();
  fillingTimer.CircleImage = &timerCircle;
  fillingTimer.ResetTimer();
  for (const char* fieldName : {"Diameter", "Material", "Remarks"}) AddFormField(form.Object(), fieldName, fieldMover);

  auto& hint = AddImage(screen, "Hint", {1, 0.93f, 0.6f, 1});
  hint.SetSprite(RoundedSprite());
  RectOf(hint.Object()).PlaceAtAnchor({0.5f, 1}, {260, 40}, {0, -8});
  AddText(hint.Object(), "Text", "Tap a field to edit it",
          {.Size = 16, .Alignment = TextAlignment::Centre, .Tint = TEXT_COLOUR});
  RectOf(*hint.Object().Child(0)).FillParent();
  hint.Object().SetActive(false);
  // The controller sits on the screen because the hint itself starts inactive.
  screen.Add<HintsController>().Hint = &hint.Object();
  // Comes last, so that the panel is drawn over the form and the hint when it slides up.
  AddSlidingPanel(screen, slidingHeight);
}

void BuildPortrait(SceneObject& root) { BuildFormScreen(root, 360, 420); }
void BuildLandscape(SceneObject& root) { BuildFormScreen(root, 560, 300); }

// Shows the screen. When the phone is rotated, the other variant takes over the user's input and an open dialog.
class KitScreen : public Component {
 public:
  void OnFirstFrame() override {
    auto& orientationController = *Object().Get<InstantiatableOrientationController>();
    orientationController.OrientationChanged.AddListener(this, [&orientationController](SceneObject& menu) {
      // The fields are paired by index. This works because BuildFormScreen creates both variants
      // with the same fields in the same order; a field in only one of them would break the
      // pairing.
      const auto fieldsOfPreviousMenu = orientationController.PreviousMenu()->GetAllInChildren<InputField>(true);
      const auto fieldsOfShownMenu = menu.GetAllInChildren<InputField>(true);
      for (std::size_t i = 0; i < fieldsOfShownMenu.size(); ++i)
        fieldsOfShownMenu[i]->SetText(fieldsOfPreviousMenu[i]->Text());

      auto* dialogOfPreviousMenu = orientationController.PreviousMenu()->GetInChildren<DialogWindowController>(true);
      auto* dialogOfShownMenu = menu.GetInChildren<DialogWindowController>(true);
      // The state must be read before the previous dialog is closed below. Closing it also keeps
      // it from being open still when the phone is turned back.
      const DialogDataDto dialogData = dialogOfPreviousMenu->GetActualData();
      if (dialogData.IsDialogEnabled)
        dialogOfShownMenu->OpenDialog(dialogData.DialogFields, dialogData.ActiveDialogElement, dialogData.DialogType);
      dialogOfPreviousMenu->CloseDialog();
    });
    // A choice in one variant updates the name shown in both, so the units still match after a
    // rotation. Both variants must already exist under DynamicObjects at this point.
    for (auto* changedUnitOption : UnitOptions())
      changedUnitOption->OnValueChangeEvent.AddListener(this, [](int units) {
        for (auto* unitOption : UnitOptions()) unitOption->UpdateActiveStateName(units);
      });
    // Comes after the listeners are added, so that they are in place when the first variant is
    // shown.
    orientationController.ShowMenu();
  }

 private:
  static std::vector<OptionWithDialog*> UnitOptions() {  // the options in the portrait and in the landscape variant
    return FindObject("DynamicObjects")->GetAllInChildren<OptionWithDialog>(true);
  }
};

}  // namespace

void BuildWidgetKitPage(SceneObject& root) {
  // Both objects are created only if they are missing, and without the page as parent, so a page
  // built later finds and uses them again.
  if (!FindComponent<DisplayOrientation>()) SceneObject::Create("DisplayOrientation")->Add<DisplayOrientation>();
  if (!FindObject("DynamicObjects")) SceneObject::Create("DynamicObjects");
  root.Add<InstantiatableOrientationController>(BuildPortrait, BuildLandscape);
  // KitScreen gets the orientation controller from the same object, so the controller must be
  // added first.
  root.Add<KitScreen>();
}

}  // namespace plom
