/*
 * Lets the user pick a placemark by aiming at it, and shows a linked placemark in a row of a form.
 * The picker compares the cursor with its stored state in every frame, and updates the bubble, the
 * highlighted cursor and the select button together when something has changed. A click then
 * raises PlacemarkSelected with the placemark from that stored state. The form row keeps no flag
 * of its own: whether a link is shown is the recorded state of its button pair.
 */
#include "LinkerTagController.h"

#include "ControlPanel.h"
#include "Localisation.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr std::string_view ICON_LINK =
    "a 8.5 8.5 4.5 90 360, 8.5 13 11 13, a 15.5 15.5 4.5 -90 180, 15.5 11 13 11, 9 9 15 15";

}  // namespace

void LinkerTagController::OnCreated() {
  SelectButton->Clicked.AddListener(this, &LinkerTagController::OnPlacemarkSelectButtonClick);
}

// Until this is called, OnEveryFrame() returns at once and no placemark can be selected.
void LinkerTagController::Initialize(const Ref<ICursorState>& cursorState) {
  ThrowIfEmpty(cursorState, "cursorState");
  _cursorState = cursorState;
}

// Uses the values that OnEveryFrame() stored and not the live cursor. A click therefore selects
// the placemark in the bubble, even if the phone has moved during the press.
PlacemarkPtr LinkerTagController::DisplayedPlacemark() const {
  const PlacemarkController* placemarkController = _wasCursorOnObject ? PlacemarkOf(_objectUnderCursor.Get()) : nullptr;
  return placemarkController ? placemarkController->PlacemarkViewModel : nullptr;
}

// Shows the placemark under the cursor. Ignores the cursor while the user presses the button, because pressing may
// shake the phone.
void LinkerTagController::OnEveryFrame() {
  if (!_cursorState || SelectButton->IsPressed()) return;
  const Ref<SceneObject> hitObject = _cursorState->HitObject();
  const bool isCursorOnObject = _cursorState->IsGazingAtObject();
  // Both values are compared, so a change in either one refreshes the screen, and an unchanged aim
  // costs no update.
  if (hitObject == _objectUnderCursor && isCursorOnObject == _wasCursorOnObject) return;
  _objectUnderCursor = hitObject;
  _wasCursorOnObject = isCursorOnObject;
  // DisplayedPlacemark() reads the two members, so they must be stored before this call.
  const bool isCursorOnPlacemark = DisplayedPlacemark() != nullptr;
  isCursorOnPlacemark ? LinkObjectInfoBubble->Show(*_cursorState) : LinkObjectInfoBubble->Hide();
  HighlightedCursor->SetActive(isCursorOnPlacemark);
  SelectButton->SetInteractable(isCursorOnPlacemark);
}

void LinkerTagController::OnPlacemarkSelectButtonClick() {
  if (const PlacemarkPtr placemark = DisplayedPlacemark()) PlacemarkSelected.Invoke(placemark);
}

LinkerTagController& AddPlacemarkPicker(SceneObject& screenRoot) {
  constexpr float RING_SIZE = 44, DOT_SIZE = 16, BUBBLE_WIDTH = 260;
  SceneObject& pickerObject = AddRectangle(screenRoot, "PlacemarkPicker");
  RectOf(pickerObject).FillParent();
  pickerObject.SetActive(false);  // OnCreated() must run only when all members are set
  auto& picker = pickerObject.Add<LinkerTagController>();

  const auto addCursor = [&](const char* name, std::string_view icon, float size, Colour colour) {
    auto& cursor = AddIcon(pickerObject, name, icon, colour);
    RectOf(cursor.Object()).PlaceAtAnchor({0.5f, 0.5f}, Vector2(size));
    return &cursor.Object();
  };
  // The ring stays visible while the picker is open, so its pointer is not kept. The smaller dot
  // in its middle is switched by OnEveryFrame().
  addCursor("Cursor", "o 12 12 10", RING_SIZE, WHITE);
  picker.HighlightedCursor = addCursor("HighlightedCursor", ". 12 12 10", DOT_SIZE, ACCENT_COLOUR);
  picker.HighlightedCursor->SetActive(false);

  SceneObject& bubble = AddRectangle(pickerObject, "Bubble");
  // Half of the bubble's height is added to the offset, so its lower edge is 44 above the centre
  // of the screen. The ring reaches 44 / 2 = 22 upwards, which leaves a gap of 22.
  RectOf(bubble).PlaceAtAnchor({0.5f, 0.5f}, {BUBBLE_WIDTH, TOUCH_TARGET_SIZE}, {0, RING_SIZE + TOUCH_TARGET_SIZE / 2});
  BuildLinkObjectInfoBubble(bubble);
  picker.LinkObjectInfoBubble = bubble.Get<plom::LinkObjectInfoBubble>();
  bubble.SetActive(false);

  SceneObject& pickerPanel = AddControlPanel(pickerObject);
  AddText(pickerPanel, "Hint", Localise("Tags/link_hint"),
          FormatOf(TextRole::Body, Background::Glass, TextAlignment::Centre));
  SceneObject& buttonRow = AddButtonRow(pickerPanel);
  picker.CancelButton =
      &AddActionButton(buttonRow, "Cancel", Localise("Labels/cancel_label"), ButtonRole::Other, Background::Glass);
  picker.SelectButton = &AddActionButton(buttonRow, "Select", Localise("Tags/link"));
  // The button, the dot and the bubble must start in the state for "no placemark". OnEveryFrame()
  // skips its update while the cursor is still on nothing, as this equals the initial values of
  // its members.
  picker.SelectButton->SetInteractable(false);
  return picker;
}

void LinkedPlacemarkPreviewController::Show(const PlacemarkBaseDataViewModel& model) {
  PlacemarkSymbol->SetSymbol(model.GISSymbol, model.MainColor, model.ObjectType);
  Show(model.Name, model.Id);
}

// Without a model there is neither a symbol nor a name, so the line for the name is hidden.
void LinkedPlacemarkPreviewController::Show(const std::string& id) {
  PlacemarkSymbol->SetSymbol("", "", ObjectType::Unknown);
  Show("", id);
}

// An empty text deactivates its line, so that it takes no room in the list layout. The row counts
// as linked afterwards, even if both texts are empty.
void LinkedPlacemarkPreviewController::Show(const std::string& name, const std::string& id) {
  PlacemarkName->SetText(name);
  PlacemarkName->Object().SetActive(!name.empty());
  PlacemarkId->SetText(id);
  PlacemarkId->Object().SetActive(!id.empty());
  LinkButtonPair->SetIsMediaRecorded(true);
}

// Turns an ordinary button pair into a row with a symbol and two lines of text. The pair's own
// picture and text are only deactivated: their position, size and format serve as the pattern for
// the replacements.
LinkedPlacemarkPreviewController& AddLinkedPlacemark(SceneObject& list) {
  auto& linkRow = AddButtonPair(list, "Link", ICON_LINK, Localise("Tags/add_link"));
  auto& preview = linkRow.Object().Add<LinkedPlacemarkPreviewController>();
  preview.LinkButtonPair = &linkRow;

  SceneObject& symbolObject = AddRectangle(*linkRow.ButtonPreview, "Symbol");
  const RectTransform& pictureRect = RectOf(linkRow.PreviewImage->Object());
  // Centres the symbol on the place of the hidden picture. With a picture 40 wide at x = 10 and an
  // icon 24 wide, x would be 10 + (40 - 24) / 2 = 18.
  RectOf(symbolObject)
      .PlaceAtAnchor({0, 0.5f}, Vector2(ICON_SIZE),
                     {pictureRect.AnchoredPosition().x + (pictureRect.Size().x - ICON_SIZE) / 2, 0});
  preview.PlacemarkSymbol = &symbolObject.Add<SymbolController>();
  AddSymbolImages(*preview.PlacemarkSymbol);
  linkRow.PreviewImage->Object().SetActive(false);

  SceneObject& captions = AddRectangle(*linkRow.ButtonPreview, "Lines");
  const RectTransform& textRect = RectOf(linkRow.Text->Object());
  RectOf(captions).SetOffsetMin(textRect.OffsetMin()).SetOffsetMax(textRect.OffsetMax()).SetAnchors({0, 0}, {1, 1});
  linkRow.Text->Object().SetActive(false);
  auto& captionLayout = captions.Add<ListLayout>();
  captionLayout.ChildAlignment = TextAlignment::Left;
  TextFormat textFormat = linkRow.Text->Format();
  // The name is added before the format is changed, so only the id gets the smaller size and the
  // hint colour.
  preview.PlacemarkName = &AddText(captions, "Name", "", textFormat);
  textFormat.Size = FormatOf(TextRole::Note).Size;
  textFormat.Tint = HINT_COLOUR;
  preview.PlacemarkId = &AddText(captions, "Id", "", textFormat);
  return preview;
}

}  // namespace plom
