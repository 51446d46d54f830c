#include "DialogWindowController.h"

#include "Layouts.h"
#include "Rows.h"
#include "SceneExtensions.h"

namespace plom {

void DialogField::OnCreated() {
  if (auto* button = Object().Get<Button>()) button->Clicked.AddListener(this, &DialogField::OnButtonClickDown);
}

void DialogField::Init(std::string fieldName, int value) {
  _value = value;
  Object().GetInChildren<TextGraphic>(true)->SetText(std::move(fieldName));
  Object().SetLocalScale(Vector3(1));
}

void DialogWindowController::OpenDialog(Choices fieldsName, int activeValue, DialogType dialogType) {
  DestroyChildren(*Content, true);  // removes the old rows if the dialog is open already
  Object().SetActive(true);
  _dialogData = {std::move(fieldsName), activeValue, dialogType, true};
  Ref<SceneObject> currentChoiceRow;
  for (std::size_t i = 0; i < _dialogData.DialogFields.size(); ++i) {
    const auto& [name, value] = _dialogData.DialogFields[i];
    DialogField& row = CreateRow(*Content);
    row.OnValueChangeEvent.AddListener(this, &DialogWindowController::FieldValueChanged);
    row.Init(name, value);
    if (value == activeValue) {
      MarkAsSelected(row.Object());
      currentChoiceRow = &row.Object();
    }
    if (UseSeparator && CreateSeparator && i + 1 < _dialogData.DialogFields.size())
      CreateSeparator(*Content).SetLocalScale(Vector3(1));
  }
  if (ContentSizeValidator) StartRoutine(ContentSizeValidator->ShowCloseWhenContentOversizeScreen());
  StartRoutine(BringToFrontAndScroll(&Object(), currentChoiceRow));
}

Routine DialogWindowController::BringToFrontAndScroll(Ref<SceneObject> dialog, Ref<SceneObject> currentChoiceRow) {
  co_yield EndOfFrame{};
  dialog->SetAsLastSibling();
  auto* scrollView = currentChoiceRow ? currentChoiceRow->GetInParents<ScrollView>() : nullptr;
  if (scrollView) scrollView->ScrollTo(RectOf(*currentChoiceRow));
}

void DialogWindowController::FieldValueChanged(int value) {
  const Ref<DialogWindowController> self(this);
  OnValueChangeEvent.Invoke(_dialogData.DialogType, value);
  if (self && CloseDialogAfterSelection) CloseDialog();  // a listener may have destroyed the whole screen
}

void DialogWindowController::CloseDialog() {
  DestroyChildren(*Content);
  Object().SetActive(false);
  _dialogData.IsDialogEnabled = false;
}

void DialogFieldsScaler::OnEveryFrame() {
  const Canvas* canvas = CanvasOf(Object());
  auto* grid = Object().Get<GridLayout>();
  const float canvasWidth = canvas ? RectOf(canvas->Object()).Size().x : 0;
  if (!grid || canvasWidth == grid->CellSize.x) return;
  grid->CellSize.x = canvasWidth;
  Object().MarkSubtreeChanged();
}

}  // namespace plom
