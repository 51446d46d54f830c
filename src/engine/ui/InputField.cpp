/*
 * Lets the user type and edit a text in a single field, which draws itself through a text, a
 * placeholder and a caret graphic. At most one field has the focus: Focus takes it from the
 * previous field, and OnEveryFrame then passes the typed keys to HandleKey until Unfocus. _text
 * holds the real content and _caretIndex counts its code points, not its bytes. Code that changes
 * either must call ShowTextAndCaret afterwards, which derives the visible text, the caret and the
 * scroll position from them.
 */
#include "InputField.h"

#include "Clock.h"
#include "Phone.h"
#include "Screen.h"
#include "Text.h"

namespace plom {
namespace {

constexpr double BLINK_SECONDS = 0.5;
constexpr float SELECTION_ALPHA = 0.35f;
constexpr char32_t PASSWORD_CHARACTER = U'•';

// Still refers to the last field after Unfocus, so _isFocused decides whether a field handles
// keys. If that field is focused again, Focus calls Unfocus on it, which returns at once.
Ref<InputField> focusedField;  // receives typed keys

IScreen::KeyboardKind KeyboardFor(InputField::Kind kind) {
  switch (kind) {
    case InputField::Kind::Integer: return IScreen::KeyboardKind::Number;
    case InputField::Kind::Decimal: return IScreen::KeyboardKind::Decimal;
    case InputField::Kind::Email: return IScreen::KeyboardKind::Email;
    case InputField::Kind::Url: return IScreen::KeyboardKind::Url;
    default: return IScreen::KeyboardKind::Text;
  }
}

}  // namespace

// Setting an equal text does nothing, so the caret stays where it is and no event is sent. Neither
// MaximumCharacters nor CanInsert is applied here, because they only limit typing.
void InputField::SetText(std::string text) {
  if (text == _text) return;
  SetTextSilently(std::move(text));
  ValueChanged.Invoke(_text);
}

void InputField::SetTextSilently(std::string text) {
  _text = std::move(text);
  _caretIndex = ToCodePoints(_text).size();
  ShowTextAndCaret();
}

void InputField::Focus() {
  if (_isFocused || !IsInteractable()) return;
  if (const Ref<InputField> previousField = std::exchange(focusedField, this)) previousField->Unfocus();
  if (!(focusedField == this)) return;  // a listener of EditEnded has focused another field
  _isFocused = true;
  _isAllSelected = SelectsAllOnFocus;
  // Restarts the blinking, so that the caret is visible for the first half second.
  _blinkStartedAt = CurrentClock().FrameStartedAt();
  if (CurrentPhone().Screen) CurrentPhone().Screen->ShowKeyboard(KeyboardFor(AcceptedKind));
  ShowTextAndCaret();
  Focused.Invoke();
}

void InputField::Unfocus() {
  // Clears the flag before anything else, so that a nested call, for example from a listener of
  // EditEnded, returns here and the event is sent once.
  if (!std::exchange(_isFocused, false)) return;
  if (CurrentPhone().Screen) CurrentPhone().Screen->HideKeyboard();
  ShowTextAndCaret();
  EditEnded.Invoke(_text);
}

void InputField::OnEnabled() {
  Selectable::OnEnabled();
  ShowTextAndCaret();
}

void InputField::OnDisabled() {
  Selectable::OnDisabled();
  Unfocus();
}

// Returns the index of the caret position that is nearest to the pointer.
std::size_t InputField::CaretIndexAt(const PointerEvent& pointer) const {
  const auto& textRect = RectOf(TextArea->Object());
  const Vector2 pointInText =
      Vector2(TextArea->Object().ToLocal(pointer.Hit.WorldPoint)) - textRect.LocalRectangle().Minimum;
  const auto& carets = TextArea->Layout(textRect.Size()).Carets;
  // Vertical distance counts four times, so that the touched line wins over a nearer caret in
  // another line. A caret 30 units to the side costs 30, but one that is 10 units too high costs
  // 40. Half the font size is added to compare with the middle of the letters.
  const auto distanceToCaret = [&](const Vector2& caret) {
    return std::abs(caret.x - pointInText.x) + 4 * std::abs(caret.y + TextArea->Format().Size / 2 - pointInText.y);
  };
  const auto nearestCaret = std::min_element(carets.begin(), carets.end(), [&](const Vector2& a, const Vector2& b) {
    return distanceToCaret(a) < distanceToCaret(b);
  });
  return static_cast<std::size_t>(nearestCaret - carets.begin());
}

void InputField::OnReleased(const PointerEvent& pointer) {
  Selectable::OnReleased(pointer);
  if (State() != GestureState::Ended) return;  // the release was not a click
  const bool wasFocused = _isFocused;
  const std::size_t caretIndex = TextArea ? CaretIndexAt(pointer) : 0;  // must be found before Focus scrolls the text
  Focus();
  // The click that gave the focus keeps the whole text selected. Later clicks continue and place
  // the caret.
  if (!TextArea || (SelectsAllOnFocus && !wasFocused)) return;
  _isAllSelected = false;
  // Limits the index again, because listeners that ran during Focus may have shortened the text.
  _caretIndex = std::min(caretIndex, ToCodePoints(_text).size());
  ShowTextAndCaret();
}

void InputField::OnEveryFrame() {
  Selectable::OnEveryFrame();
  if (!_isFocused) return;
  if (!IsInteractable()) return Unfocus();
  // Presses outside the field and its children end the editing before the keys of this frame are
  // handled.
  const auto pressedPointers = PressedPointers();
  const bool isPressedOutside =
      std::any_of(pressedPointers.begin(), pressedPointers.end(), [&](const PointerEvent& pointer) {
        return !pointer.Hit.HitObject || !pointer.Hit.HitObject->IsChildOf(Object());
      });
  if (isPressedOutside) return Unfocus();
  // Iterates over a copy, because HandleKey calls listeners while the loop runs. If a key or a
  // listener ends the focus, this field ignores the remaining keys.
  for (const KeyInput& key : std::vector(CurrentPhone().Touches->Keys())) {
    HandleKey(key);
    if (!_isFocused) return;
  }
  // The caret position depends on the size of the text area, which a layout can change without any
  // key being typed.
  if (TextArea && RectOf(TextArea->Object()).Size() != _areaSizeWhenCaretPlaced) PlaceCaret();
  const double blinkingSeconds = CurrentClock().FrameStartedAt() - _blinkStartedAt;
  // The caret is on for the first half of each second: after 1.2 seconds the remainder is 0.2, so
  // it is visible; after 0.7 it is hidden. A selection does not blink.
  if (Caret) Caret->SetEnabled(_isAllSelected || std::fmod(blinkingSeconds, 2 * BLINK_SECONDS) < BLINK_SECONDS);
}

void InputField::HandleKey(const KeyInput& key) {
  std::u32string letters = ToCodePoints(_text);
  _caretIndex = std::min(_caretIndex, letters.size());
  _blinkStartedAt = CurrentClock().FrameStartedAt();
  const auto iteratorAt = [&](std::size_t index) { return letters.begin() + static_cast<std::ptrdiff_t>(index); };
  const auto insertLetter = [&](char32_t letter) {
    // Checked for each letter, so a longer input is cut at the limit: with a maximum of 5, typing
    // "wxyz" after "abc" gives "abcwx".
    const bool isTextFull = MaximumCharacters > 0 && letters.size() >= static_cast<std::size_t>(MaximumCharacters);
    if (!isTextFull && CanInsert(letter, letters)) letters.insert(iteratorAt(_caretIndex++), letter);
  };
  using Key = KeyInput::Key;
  const bool changesText = key.Special == Key::None || key.Special == Key::Backspace || key.Special == Key::Delete;
  // Any key ends the selection, but only typed text, Backspace and Delete remove the selected text
  // first. Backspace then finds the caret at 0 and erases nothing more.
  if (std::exchange(_isAllSelected, false) && changesText) {
    letters.clear();
    _caretIndex = 0;
  }
  switch (key.Special) {
    case Key::Backspace:
      if (_caretIndex > 0) letters.erase(iteratorAt(--_caretIndex));
      break;
    case Key::Delete:
      if (_caretIndex < letters.size()) letters.erase(iteratorAt(_caretIndex));
      break;
    // Subtracts 1 or 0, because the unsigned index would wrap around below 0.
    case Key::Left: _caretIndex -= _caretIndex > 0; break;
    case Key::Right: _caretIndex += _caretIndex < letters.size(); break;
    case Key::Home: _caretIndex = 0; break;
    case Key::End: _caretIndex = letters.size(); break;
    case Key::Enter:
      if (!IsMultiLine) return Unfocus();
      insertLetter(U'\n');
      break;
    case Key::Escape:
    case Key::Back: return Unfocus();
    case Key::None:
      for (const char32_t letter : ToCodePoints(key.Text)) insertLetter(letter);
  }
  const std::string newText = FromCodePoints(letters);
  const bool hasTextChanged = newText != _text;
  _text = newText;
  ShowTextAndCaret();
  // Comes last, because a listener may call SetText or Unfocus, and nothing after it relies on the
  // old state.
  if (hasTextChanged) ValueChanged.Invoke(_text);
}

// Judges one letter at the caret, not the text as a whole. In number fields, a minus is accepted
// only at the very start and only once: before "5" it is inserted, before "-5" it is not. The
// other kinds refuse control characters, except line ends in fields with several lines.
bool InputField::CanInsert(char32_t letter, const std::u32string& currentText) const {
  const bool isDigit = letter >= U'0' && letter <= U'9';
  const bool isSign = letter == U'-' && _caretIndex == 0 && !currentText.starts_with(U'-');
  const bool isSeparator = letter == U'.' || letter == U',';  // of decimals or thousands
  switch (AcceptedKind) {
    case Kind::Integer: return isDigit || isSign;
    case Kind::Decimal: return isDigit || isSign || isSeparator;
    default: return letter >= U' ' || (letter == U'\n' && IsMultiLine);
  }
}

void InputField::ShowTextAndCaret() {
  if (TextArea) {
    const bool isPassword = AcceptedKind == Kind::Password;
    // One dot for each code point keeps the caret positions of the shown text in step with
    // _caretIndex.
    std::string shownText =
        isPassword ? FromCodePoints(std::u32string(ToCodePoints(_text).size(), PASSWORD_CHARACTER)) : _text;
    // If the field has only one line, shows line ends as spaces, because texts from records may contain line ends.
    const auto isLineEnd = [](char letter) { return letter == '\n' || letter == '\r'; };
    if (!IsMultiLine) std::ranges::replace_if(shownText, isLineEnd, ' ');
    TextArea->SetText(std::move(shownText));
  }
  if (Placeholder) Placeholder->SetEnabled(_text.empty());
  if (Caret) Caret->SetEnabled(_isFocused);
  // Without focus, the text scrolls back to its start.
  if (_isFocused)
    PlaceCaret();
  else
    ScrollToCaret(Vector2(0), Vector2(0));
}

void InputField::PlaceCaret() {
  if (!Caret || !TextArea) return;
  _areaSizeWhenCaretPlaced = RectOf(TextArea->Object()).Size();
  const auto& carets = TextArea->Layout(_areaSizeWhenCaretPlaced).Carets;
  // The layout must contain at least one caret position, also for an empty text. The index is
  // limited in case the layout has fewer positions than the text has characters.
  const Vector2 caretPosition = carets[std::min(_caretIndex, carets.size() - 1)];
  ScrollToCaret(caretPosition, carets.back());
  const float fontSize = TextArea->Format().Size;
  // If all text is selected, the caret becomes as wide as the text, to show the selection.
  const float selectionWidth = _isAllSelected ? carets.back().x - carets.front().x : 0;
  // Layout positions count from the lower edge, but the caret is anchored to the upper one: in an
  // area of height 40, y = 10 becomes -30. A selection is placed by its middle, because the pivot
  // is centred horizontally.
  const Vector2 positionFromUpperLeft = (selectionWidth > 0 ? (carets.front() + carets.back()) / 2.0f : caretPosition) -
                                        Vector2(0, _areaSizeWhenCaretPlaced.y);
  Caret->SetTint(Caret->Tint().WithAlpha(selectionWidth > 0 ? SELECTION_ALPHA : 1));
  // With font size 30, the caret is 2.5 wide and 36 high, and reaches 7.2 below its position. The
  // minimum width of 1.5 keeps it visible with small fonts.
  RectOf(Caret->Object())
      .SetAnchors({0, 1}, {0, 1})  // the upper left corner, because a growing field extends downwards
      .SetPivot({0.5f, 0.2f})
      .SetSizeDelta({std::max({1.5f, fontSize / 12, selectionWidth}), fontSize * 1.2f})
      .SetAnchoredPosition(positionFromUpperLeft);
}

// If the text is wider than its window, scrolls it so that the caret is visible.
void InputField::ScrollToCaret(const Vector2& caretPosition, const Vector2& textEnd) {
  if (!TextArea || TextArea->Format().Wrap) return;
  const SceneObject* textWindow = TextArea->Object().Parent();
  if (!textWindow || !textWindow->Get<Mask>()) return;
  RectTransform& textRect = RectOf(TextArea->Object());
  const float visibleWidth = textRect.Size().x - (Caret ? RectOf(Caret->Object()).Size().x : 0);
  // The lower limit keeps the caret right of the left edge and leaves no gap after the text. With
  // a visible width of 98, a text end of 150 and the caret at 20, the text may lie between -20 and
  // 0; with the caret at 150, only at -52.
  const float minimumTextX = std::max(-caretPosition.x, std::min(0.0f, visibleWidth - textEnd.x));
  const float maximumTextX = std::min(0.0f, visibleWidth - caretPosition.x);
  const Vector2 textPosition = textRect.AnchoredPosition();
  // In a very narrow field, the minimum can exceed the maximum, which std::clamp does not allow.
  // The maximum wins then.
  const float newTextX = std::clamp(textPosition.x, std::min(minimumTextX, maximumTextX), maximumTextX);
  if (newTextX != textPosition.x) textRect.SetAnchoredPosition({newTextX, textPosition.y});
}

// Listeners, focus and caret index are not copied. The text is assigned without an event and is
// shown when OnEnabled runs.
void InputField::CopyTo(Component& copy, const CopyMap& map) const {
  Selectable::CopyTo(copy, map);
  auto& fieldCopy = static_cast<InputField&>(copy);
  fieldCopy.TextArea = map.Find(TextArea);
  fieldCopy.Placeholder = map.Find(Placeholder);
  fieldCopy.Caret = map.Find(Caret);
  fieldCopy.AcceptedKind = AcceptedKind;
  fieldCopy.MaximumCharacters = MaximumCharacters;
  fieldCopy.IsMultiLine = IsMultiLine;
  fieldCopy.SelectsAllOnFocus = SelectsAllOnFocus;
  fieldCopy._text = _text;
}

}  // namespace plom
