// Text that the user types.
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
  Kind Accepts = Kind::Text;
  int MaximumCharacters = 0;  // 0: any
  bool IsMultiLine = false;   // the text area should wrap, then
  // For a short value with its unit: all of it is chosen at first, and goes with the first key. A second tap places the
  // caret.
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
  void OnReleased(const PointerEvent& finger) override;

 private:
  std::size_t CaretUnder(const PointerEvent& finger) const;
  void Apply(const KeyInput& key);
  bool MayInsert(char32_t letter, const std::u32string& into) const;
  void Show();
  void PlaceCaret();
  void ScrollTo(const Vector2& caret, const Vector2& end);

  std::string _text;
  std::size_t _caret = 0;  // letters before it
  bool _isFocused = false;
  bool _isAllChosen = false;
  double _caretSince = 0;
  Vector2 _caretArea{0};  // the text area's size when the caret was placed
};

}  // namespace plom
