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

Ref<InputField> focusedField;  // receives the keys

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

void InputField::SetText(std::string text) {
  if (text == _text) return;
  SetTextSilently(std::move(text));
  ValueChanged.Invoke(_text);
}

void InputField::SetTextSilently(std::string text) {
  _text = std::move(text);
  _caretIndex = ToCodePoints(_text).size();
  UpdateDisplay();
}

void InputField::Focus() {
  if (_isFocused || !IsInteractable()) return;
  if (const Ref<InputField> previous = std::exchange(focusedField, this)) previous->Unfocus();
  if (!(focusedField == this)) return;  // a listener of EditEnded has focused another field
  _isFocused = true;
  _isAllSelected = SelectsAllOnFocus;
  _blinkStartSeconds = CurrentClock().FrameSeconds();
  if (CurrentPhone().Screen) CurrentPhone().Screen->ShowKeyboard(KeyboardFor(Accepts));
  UpdateDisplay();
  Focused.Invoke();
}

void InputField::Unfocus() {
  if (!std::exchange(_isFocused, false)) return;
  if (CurrentPhone().Screen) CurrentPhone().Screen->HideKeyboard();
  UpdateDisplay();
  EditEnded.Invoke(_text);
}

void InputField::OnEnabled() {
  Selectable::OnEnabled();
  UpdateDisplay();
}

void InputField::OnDisabled() {
  Selectable::OnDisabled();
  Unfocus();
}

// Returns the position between two characters that is nearest to the pointer.
std::size_t InputField::CaretIndexAt(const PointerEvent& pointer) const {
  const auto& rect = RectOf(TextArea->Object());
  const Vector2 point = Vector2(TextArea->Object().ToLocal(pointer.Hit.WorldPoint)) - rect.LocalRectangle().Minimum;
  const auto& carets = TextArea->Layout(rect.Size()).Carets;
  const auto distance = [&](const Vector2& caret) {
    return std::abs(caret.x - point.x) + 4 * std::abs(caret.y + TextArea->Format().Size / 2 - point.y);
  };
  const auto nearest = std::min_element(carets.begin(), carets.end(),
                                        [&](const Vector2& a, const Vector2& b) { return distance(a) < distance(b); });
  return static_cast<std::size_t>(nearest - carets.begin());
}

void InputField::OnReleased(const PointerEvent& pointer) {
  Selectable::OnReleased(pointer);
  if (State() != GestureState::Ended) return;  // the release was not a click
  const bool wasFocused = _isFocused;
  const std::size_t caret = TextArea ? CaretIndexAt(pointer) : 0;  // before Focus scrolls the text
  Focus();
  if (!TextArea || (SelectsAllOnFocus && !wasFocused)) return;
  _isAllSelected = false;
  _caretIndex = std::min(caret, ToCodePoints(_text).size());
  UpdateDisplay();
}

void InputField::OnEveryFrame() {
  Selectable::OnEveryFrame();
  if (!_isFocused) return;
  if (!IsInteractable()) return Unfocus();
  const auto pressed = PressedPointers();
  const bool isOutside = std::any_of(pressed.begin(), pressed.end(), [&](const PointerEvent& pointer) {
    return !pointer.Hit.Target || !pointer.Hit.Target->IsChildOf(Object());
  });
  if (isOutside) return Unfocus();
  for (const KeyInput& key : std::vector(CurrentPhone().Touches->Keys())) {
    HandleKey(key);
    if (!_isFocused) return;
  }
  if (TextArea && RectOf(TextArea->Object()).Size() != _areaSizeAtCaret) PlaceCaret();
  const double elapsed = CurrentClock().FrameSeconds() - _blinkStartSeconds;
  if (Caret) Caret->SetEnabled(_isAllSelected || std::fmod(elapsed, 2 * BLINK_SECONDS) < BLINK_SECONDS);
}

void InputField::HandleKey(const KeyInput& key) {
  std::u32string letters = ToCodePoints(_text);
  _caretIndex = std::min(_caretIndex, letters.size());
  _blinkStartSeconds = CurrentClock().FrameSeconds();
  const auto iteratorAt = [&](std::size_t index) { return letters.begin() + static_cast<std::ptrdiff_t>(index); };
  const auto insert = [&](char32_t letter) {
    const bool isFull = MaximumCharacters > 0 && letters.size() >= static_cast<std::size_t>(MaximumCharacters);
    if (!isFull && CanInsert(letter, letters)) letters.insert(iteratorAt(_caretIndex++), letter);
  };
  using Key = KeyInput::Key;
  const bool changesText = key.Special == Key::None || key.Special == Key::Backspace || key.Special == Key::Delete;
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
    case Key::Left: _caretIndex -= _caretIndex > 0; break;
    case Key::Right: _caretIndex += _caretIndex < letters.size(); break;
    case Key::Home: _caretIndex = 0; break;
    case Key::End: _caretIndex = letters.size(); break;
    case Key::Enter:
      if (!IsMultiLine) return Unfocus();
      insert(U'\n');
      break;
    case Key::Escape:
    case Key::Back: return Unfocus();
    case Key::None:
      for (const char32_t letter : ToCodePoints(key.Text)) insert(letter);
  }
  const std::string text = FromCodePoints(letters);
  const bool isChanged = text != _text;
  _text = text;
  UpdateDisplay();
  if (isChanged) ValueChanged.Invoke(_text);
}

bool InputField::CanInsert(char32_t letter, const std::u32string& into) const {
  const bool isDigit = letter >= U'0' && letter <= U'9';
  const bool isSign = letter == U'-' && _caretIndex == 0 && !into.starts_with(U'-');
  const bool isSeparator = letter == U'.' || letter == U',';  // of decimals or thousands
  switch (Accepts) {
    case Kind::Integer: return isDigit || isSign;
    case Kind::Decimal: return isDigit || isSign || isSeparator;
    default: return letter >= U' ' || (letter == U'\n' && IsMultiLine);
  }
}

void InputField::UpdateDisplay() {
  if (TextArea) {
    const bool isPassword = Accepts == Kind::Password;
    std::string shown =
        isPassword ? FromCodePoints(std::u32string(ToCodePoints(_text).size(), PASSWORD_CHARACTER)) : _text;
    const auto isLineEnd = [](char letter) { return letter == '\n' || letter == '\r'; };  // records may contain them
    if (!IsMultiLine) std::ranges::replace_if(shown, isLineEnd, ' ');
    TextArea->SetText(std::move(shown));
  }
  if (Placeholder) Placeholder->SetEnabled(_text.empty());
  if (Caret) Caret->SetEnabled(_isFocused);
  if (_isFocused)
    PlaceCaret();
  else
    ScrollToCaret(Vector2(0), Vector2(0));
}

void InputField::PlaceCaret() {
  if (!Caret || !TextArea) return;
  _areaSizeAtCaret = RectOf(TextArea->Object()).Size();
  const auto& carets = TextArea->Layout(_areaSizeAtCaret).Carets;
  const Vector2 caret = carets[std::min(_caretIndex, carets.size() - 1)];
  ScrollToCaret(caret, carets.back());
  const float size = TextArea->Format().Size;
  // If all text is selected, the caret becomes as wide as the text, to show the selection.
  const float selectionWidth = _isAllSelected ? carets.back().x - carets.front().x : 0;
  const Vector2 fromTop =
      (selectionWidth > 0 ? (carets.front() + carets.back()) / 2.0f : caret) - Vector2(0, _areaSizeAtCaret.y);
  Caret->SetTint(Caret->Tint().WithAlpha(selectionWidth > 0 ? SELECTION_ALPHA : 1));
  RectOf(Caret->Object())
      .SetAnchors({0, 1}, {0, 1})  // because a growing field extends downwards
      .SetPivot({0.5f, 0.2f})
      .SetSizeDelta({std::max({1.5f, size / 12, selectionWidth}), size * 1.2f})
      .SetAnchoredPosition(fromTop);
}

// If the text is wider than its window, scrolls it so that the caret is visible.
void InputField::ScrollToCaret(const Vector2& caret, const Vector2& end) {
  if (!TextArea || TextArea->Format().Wrap) return;
  const SceneObject* window = TextArea->Object().Parent();
  if (!window || !window->Get<Mask>()) return;
  RectTransform& rect = RectOf(TextArea->Object());
  const float visibleWidth = rect.Size().x - (Caret ? RectOf(Caret->Object()).Size().x : 0);
  const float minimum = std::max(-caret.x, std::min(0.0f, visibleWidth - end.x));
  const float maximum = std::min(0.0f, visibleWidth - caret.x);
  const Vector2 current = rect.AnchoredPosition();
  const float offset = std::clamp(current.x, std::min(minimum, maximum), maximum);
  if (offset != current.x) rect.SetAnchoredPosition({offset, current.y});
}

void InputField::CopyTo(Component& copy, const CopyMap& map) const {
  Selectable::CopyTo(copy, map);
  auto& field = static_cast<InputField&>(copy);
  field.TextArea = map.Find(TextArea);
  field.Placeholder = map.Find(Placeholder);
  field.Caret = map.Find(Caret);
  field.Accepts = Accepts;
  field.MaximumCharacters = MaximumCharacters;
  field.IsMultiLine = IsMultiLine;
  field.SelectsAllOnFocus = SelectsAllOnFocus;
  field._text = _text;
}

}  // namespace plom
