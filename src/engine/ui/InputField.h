// A field in which the user types text.
#pragma once

#include <string>

#include "Selectable.h"

namespace plom {

struct KeyInput;

class InputField : public Selectable {
 public:
  enum class Kind { Text, Integer, Decimal, Email, Url, Password };

  Event<const std::string&> ValueChanged;
  Event<const std::string&> EditEnded;
  Event<> Focused;
  Ref<TextGraphic> TextArea;
  Ref<TextGraphic> Placeholder;
  Ref<Graphic> Caret;
  Kind AcceptedKind = Kind::Text;
  int MaximumCharacters = 0;  // 0 if unlimited
  bool IsMultiLine = false;   // lines only wrap if Wrap is set in the format of TextArea, too
  // If true, the first tap selects the whole text, so that the first key replaces it. The second tap places the caret.
  // Useful for short values with a unit.
  bool SelectsAllOnFocus = false;

  const std::string& Text() const { return _text; }
  void SetText(std::string text);
  void SetTextSilently(std::string text);
  void Focus();
  void Unfocus();
  bool IsFocused() const { return _isFocused; }

  void OnEnabled() override;
  void OnDisabled() override;
  void OnEveryFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  void OnReleased(const PointerEvent& pointer) override;

 private:
  std::size_t CaretIndexAt(const PointerEvent& pointer) const;
  void HandleKey(const KeyInput& key);
  bool CanInsert(char32_t letter, const std::u32string& currentText) const;
  void ShowTextAndCaret();  // shows the placeholder if there is no text, and the caret only while focused
  void PlaceCaret();
  void ScrollToCaret(const Vector2& caretPosition, const Vector2& textEnd);

  std::string _text;
  std::size_t _caretIndex = 0;  // the number of characters before the caret
  bool _isFocused = false;
  bool _isAllSelected = false;
  double _blinkStartedAt = 0;
  Vector2 _areaSizeWhenCaretPlaced{0};
};

}  // namespace plom
