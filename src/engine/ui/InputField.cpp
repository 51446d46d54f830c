#include "InputField.h"

#include "Clock.h"
#include "Phone.h"
#include "Screen.h"
#include "Text.h"

namespace plom {
namespace {

constexpr double BLINK_SECONDS = 0.5;
constexpr float CHOSEN_ALPHA = 0.35f;
constexpr char32_t HIDDEN_LETTER = U'•';

Ref<InputField> focused;  // takes the keys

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
  _caret = ToCodePoints(_text).size();
  Show();
}

void InputField::Focus() {
  if (_isFocused || !IsInteractable()) return;
  if (const Ref<InputField> before = std::exchange(focused, this)) before->Unfocus();
  if (!(focused == this)) return;  // a listener to that has chosen another field
  _isFocused = true;
  _isAllChosen = SelectsAllOnFocus;
  _caretSince = CurrentClock().FrameSeconds();
  if (CurrentPhone().Screen) CurrentPhone().Screen->ShowKeyboard(KeyboardFor(Accepts));
  Show();
  Focused.Invoke();
}

void InputField::Unfocus() {
  if (!std::exchange(_isFocused, false)) return;
  if (CurrentPhone().Screen) CurrentPhone().Screen->HideKeyboard();
  Show();
  EditEnded.Invoke(_text);
}

void InputField::OnEnabled() {
  Selectable::OnEnabled();
  Show();
}

void InputField::OnDisabled() {
  Selectable::OnDisabled();
  Unfocus();
}

// The gap between letters that is nearest to the finger.
std::size_t InputField::CaretUnder(const PointerEvent& finger) const {
  const auto& rect = RectOf(TextArea->Object());
  const Vector2 point = Vector2(TextArea->Object().ToLocal(finger.Hit.WorldPoint)) - rect.LocalRectangle().Minimum;
  const auto& carets = TextArea->Layout(rect.Size()).Carets;
  const auto distance = [&](const Vector2& caret) {
    return std::abs(caret.x - point.x) + 4 * std::abs(caret.y + TextArea->Format().Size / 2 - point.y);
  };
  const auto nearest = std::min_element(carets.begin(), carets.end(),
                                        [&](const Vector2& a, const Vector2& b) { return distance(a) < distance(b); });
  return static_cast<std::size_t>(nearest - carets.begin());
}

void InputField::OnReleased(const PointerEvent& finger) {
  Selectable::OnReleased(finger);
  if (State() != GestureState::Ended) return;  // no click
  const bool wasFocused = _isFocused;
  const std::size_t caret = TextArea ? CaretUnder(finger) : 0;  // before the line scrolls to its end
  Focus();
  if (!TextArea || (SelectsAllOnFocus && !wasFocused)) return;
  _isAllChosen = false;
  _caret = std::min(caret, ToCodePoints(_text).size());
  Show();
}

void InputField::OnEveryFrame() {
  Selectable::OnEveryFrame();
  if (!_isFocused) return;
  if (!IsInteractable()) return Unfocus();
  const auto pressed = PressedFingers();
  const bool isElsewhere = std::any_of(pressed.begin(), pressed.end(), [&](const PointerEvent& finger) {
    return !finger.Hit.Target || !finger.Hit.Target->IsChildOf(Object());
  });
  if (isElsewhere) return Unfocus();
  for (const KeyInput& key : std::vector(CurrentPhone().Touches->Keys())) {
    Apply(key);
    if (!_isFocused) return;
  }
  if (TextArea && RectOf(TextArea->Object()).Size() != _caretArea) PlaceCaret();
  const double sinceKey = CurrentClock().FrameSeconds() - _caretSince;
  if (Caret) Caret->SetEnabled(_isAllChosen || std::fmod(sinceKey, 2 * BLINK_SECONDS) < BLINK_SECONDS);
}

void InputField::Apply(const KeyInput& key) {
  std::u32string letters = ToCodePoints(_text);
  _caret = std::min(_caret, letters.size());
  _caretSince = CurrentClock().FrameSeconds();
  const auto at = [&](std::size_t place) { return letters.begin() + static_cast<std::ptrdiff_t>(place); };
  const auto insert = [&](char32_t letter) {
    const bool isFull = MaximumCharacters > 0 && letters.size() >= static_cast<std::size_t>(MaximumCharacters);
    if (!isFull && MayInsert(letter, letters)) letters.insert(at(_caret++), letter);
  };
  using Key = KeyInput::Key;
  const bool changesText = key.Special == Key::None || key.Special == Key::Backspace || key.Special == Key::Delete;
  if (std::exchange(_isAllChosen, false) && changesText) {
    letters.clear();
    _caret = 0;
  }
  switch (key.Special) {
    case Key::Backspace:
      if (_caret > 0) letters.erase(at(--_caret));
      break;
    case Key::Delete:
      if (_caret < letters.size()) letters.erase(at(_caret));
      break;
    case Key::Left: _caret -= _caret > 0; break;
    case Key::Right: _caret += _caret < letters.size(); break;
    case Key::Home: _caret = 0; break;
    case Key::End: _caret = letters.size(); break;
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
  Show();
  if (isChanged) ValueChanged.Invoke(_text);
}

bool InputField::MayInsert(char32_t letter, const std::u32string& into) const {
  const bool isDigit = letter >= U'0' && letter <= U'9';
  const bool isSign = letter == U'-' && _caret == 0 && !into.starts_with(U'-');
  const bool isMark = letter == U'.' || letter == U',';  // of decimals or groups
  switch (Accepts) {
    case Kind::Integer: return isDigit || isSign;
    case Kind::Decimal: return isDigit || isSign || isMark;
    default: return letter >= U' ' || (letter == U'\n' && IsMultiLine);
  }
}

void InputField::Show() {
  if (TextArea) {
    const bool isHidden = Accepts == Kind::Password;
    std::string shown = isHidden ? FromCodePoints(std::u32string(ToCodePoints(_text).size(), HIDDEN_LETTER)) : _text;
    const auto isLineEnd = [](char letter) { return letter == '\n' || letter == '\r'; };  // as a record may have them
    if (!IsMultiLine) std::ranges::replace_if(shown, isLineEnd, ' ');
    TextArea->SetText(std::move(shown));
  }
  if (Placeholder) Placeholder->SetEnabled(_text.empty());
  if (Caret) Caret->SetEnabled(_isFocused);
  if (_isFocused)
    PlaceCaret();
  else
    ScrollTo(Vector2(0), Vector2(0));
}

void InputField::PlaceCaret() {
  if (!Caret || !TextArea) return;
  _caretArea = RectOf(TextArea->Object()).Size();
  const auto& carets = TextArea->Layout(_caretArea).Carets;
  const Vector2 place = carets[std::min(_caret, carets.size() - 1)];
  ScrollTo(place, carets.back());
  const float size = TextArea->Format().Size;
  const float chosen = _isAllChosen ? carets.back().x - carets.front().x : 0;  // the caret lies over what is chosen
  const Vector2 fromTop = (chosen > 0 ? (carets.front() + carets.back()) / 2.0f : place) - Vector2(0, _caretArea.y);
  Caret->SetTint(Caret->Tint().WithAlpha(chosen > 0 ? CHOSEN_ALPHA : 1));
  RectOf(Caret->Object())
      .SetAnchors({0, 1}, {0, 1})  // a field grows downwards with its text
      .SetPivot({0.5f, 0.2f})
      .SetSizeDelta({std::max({1.5f, size / 12, chosen}), size * 1.2f})
      .SetAnchoredPosition(fromTop);
}

// A line that is longer than the window it is seen through moves along with its caret.
void InputField::ScrollTo(const Vector2& caret, const Vector2& end) {
  if (!TextArea || TextArea->Format().Wrap) return;
  const SceneObject* window = TextArea->Object().Parent();
  if (!window || !window->Get<Mask>()) return;
  RectTransform& rect = RectOf(TextArea->Object());
  const float room = rect.Size().x - (Caret ? RectOf(Caret->Object()).Size().x : 0);
  const float leftmost = std::max(-caret.x, std::min(0.0f, room - end.x));
  const float rightmost = std::min(0.0f, room - caret.x);
  const Vector2 now = rect.AnchoredPosition();
  const float place = std::clamp(now.x, std::min(leftmost, rightmost), rightmost);
  if (place != now.x) rect.SetAnchoredPosition({place, now.y});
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
