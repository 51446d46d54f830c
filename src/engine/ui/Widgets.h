// The widgets. A value set from code raises the change event only on a real change; Set…Silently raises none.
#pragma once

#include <string>
#include <vector>

#include "Canvas.h"
#include "Event.h"
#include "Graphics.h"
#include "RectTransform.h"

namespace plom {

// What a canvas draws. Its colour multiplies everything below.
class Graphic : public Component {
 public:
  bool IsHit = true;  // takes part in pointer hits

  Colour Tint() const { return _tint; }
  void SetTint(Colour tint);
  void SetAlpha(float alpha) { SetTint(_tint.WithAlpha(alpha)); }
  const MaterialPtr& CustomMaterial() const { return _material; }
  void SetCustomMaterial(MaterialPtr material);

  // Draw again; called by every setter.
  void Invalidate();
  virtual void Paint(std::vector<CanvasBatch>& batches, const Rectangle& area) const = 0;
  virtual bool Hits(const Vector2& localPoint) const;  // the rectangle unless told otherwise

 private:
  Colour _tint = WHITE;
  MaterialPtr _material;
};

// Fades and blocks a whole subtree.
class CanvasGroup : public Component {
 public:
  float Alpha() const { return _alpha; }
  void SetAlpha(float alpha);
  bool Interactable = true;
  bool BlocksPointers = true;

 private:
  float _alpha = 1;
};

struct Sprite {
  TexturePtr Image;
  Vector4 BorderPixels{0};  // left, bottom, right, top: corners that do not stretch
};

class ImageGraphic : public Graphic {
 public:
  enum class FillMethod { None, Horizontal, Vertical, Radial };

  const Sprite& Picture() const { return _sprite; }
  void SetSprite(Sprite sprite);
  void SetTexture(TexturePtr texture) { SetSprite({std::move(texture)}); }
  void SetFill(FillMethod method, float amount, bool clockwise = true);
  float FillAmount() const { return _fillAmount; }
  void SetPreserveAspect(bool preserve);
  void SetUvRectangle(const Rectangle& uv);

  void Paint(std::vector<CanvasBatch>& batches, const Rectangle& area) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  Sprite _sprite;
  FillMethod _fill = FillMethod::None;
  float _fillAmount = 1;
  bool _clockwise = true;
  bool _preserveAspect = false;
  Rectangle _uv{{0, 0}, {1, 1}};
};

class TextGraphic : public Graphic {
 public:
  const std::string& Text() const { return _text; }
  void SetText(std::string text);
  const TextFormat& Format() const { return _format; }
  void SetFormat(TextFormat format);
  Vector2 PreferredSize() const;  // at the present width

  void Paint(std::vector<CanvasBatch>& batches, const Rectangle& area) const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  std::string _text;
  TextFormat _format;
};

// Triangles of one's own, in canvas units about the pivot, with a hit test of one's own.
class MeshGraphic : public Graphic {
 public:
  void SetTriangles(std::vector<CanvasVertex> vertices, std::vector<std::uint32_t> indices, TexturePtr image = nullptr);
  std::function<bool(const Vector2& localPoint)> HitTest;

  void Paint(std::vector<CanvasBatch>& batches, const Rectangle& area) const override;
  bool Hits(const Vector2& localPoint) const override;

 private:
  std::vector<CanvasVertex> _vertices;
  std::vector<std::uint32_t> _indices;
  TexturePtr _image;
};

// Cuts its children to its rectangle, or to the shape of its own image.
class Mask : public Component {
 public:
  bool ByShape = false;
  bool ShowsOwnImage = true;
};

// Whatever can be switched off and shows that it is pressed.
class Selectable : public Component {
 public:
  bool IsInteractable() const;  // its own flag and every CanvasGroup above
  void SetInteractable(bool interactable);
  Colour NormalColour = WHITE, PressedColour{0.78f, 0.78f, 0.78f, 1}, DisabledColour{0.78f, 0.78f, 0.78f, 0.5f};
  Ref<Graphic> Target;  // takes those colours; none: the graphic on the same object

 private:
  bool _interactable = true;
};

class Button : public Selectable {
 public:
  Event<> Clicked;
  void Click() { Clicked.Invoke(); }
};

class Toggle : public Selectable {
 public:
  Event<bool> ValueChanged;
  Ref<Graphic> Checkmark;
  bool IsOn() const { return _isOn; }
  void SetOn(bool on);
  void SetOnSilently(bool on);
  // At most one toggle of a group is on.
  void SetGroup(Ref<class ToggleGroup> group);

 private:
  bool _isOn = false;
  Ref<ToggleGroup> _group;
};

class ToggleGroup : public Component {
 public:
  bool AllowsNone = false;
  Toggle* Active() const;
};

class Slider : public Selectable {
 public:
  Event<float> ValueChanged;
  float Minimum = 0;
  float Maximum = 1;
  bool WholeNumbers = false;
  bool IsVertical = false;
  Ref<RectTransform> Handle;
  Ref<RectTransform> FillArea;
  float Value() const { return _value; }
  void SetValue(float value);
  void SetValueSilently(float value);

 private:
  float _value = 0;
};

class Dropdown : public Selectable {
 public:
  Event<int> ValueChanged;
  Ref<TextGraphic> Caption;
  const std::vector<std::string>& Options() const { return _options; }
  void SetOptions(std::vector<std::string> options);
  int Value() const { return _value; }
  void SetValue(int index);
  void SetValueSilently(int index);
  void Open();
  void Close();
  bool IsOpen() const { return static_cast<bool>(_list); }

 private:
  std::vector<std::string> _options;
  int _value = 0;
  Ref<SceneObject> _list;
};

class InputField : public Selectable {
 public:
  enum class Content { Text, Integer, Decimal, Email, Url, Password };

  Event<const std::string&> ValueChanged;
  Event<const std::string&> EditEnded;
  Event<> Focused;
  Ref<TextGraphic> TextArea;
  Ref<TextGraphic> Placeholder;
  Content Accepts = Content::Text;
  int MaximumCharacters = 0;  // 0: any
  bool IsMultiLine = false;

  const std::string& Text() const { return _text; }
  void SetText(std::string text);
  void SetTextSilently(std::string text);
  void Focus();
  void Unfocus();
  bool IsFocused() const;

 private:
  std::string _text;
  int _caret = 0;
};

class ScrollView : public Component {
 public:
  Ref<RectTransform> Viewport;
  Ref<RectTransform> Content;
  bool Horizontal = false;
  bool Vertical = true;
  bool Inertia = true;
  Event<const Vector2&> PositionChanged;
  // 0 to 1 from the lower left; (0, 1) is the top of a list.
  Vector2 NormalisedPosition() const;
  void SetNormalisedPosition(const Vector2& position);
};

struct Padding {
  float Left = 0, Right = 0, Top = 0, Bottom = 0;
};

// Asks a layout for room; negative means no wish.
class LayoutElement : public Component {
 public:
  Vector2 MinimumSize{-1}, PreferredSize{-1}, FlexibleSize{-1};
  bool IsIgnored = false;
};

class ListLayout : public Component {
 public:
  bool IsVertical = true;
  float Spacing = 0;
  Padding Inside;
  TextAlignment ChildAlignment = TextAlignment::TopLeft;
  bool ControlsWidth = true, ControlsHeight = true;    // gives children their preferred size
  bool ExpandsWidth = false, ExpandsHeight = false;    // shares what is left
};

class GridLayout : public Component {
 public:
  Vector2 CellSize{100};
  Vector2 Spacing{0};
  Padding Inside;
  int Columns = 0;  // 0: as many as fit
};

// Makes its rectangle as large as its content wants.
class ContentFitter : public Component {
 public:
  bool FitsWidth = false;
  bool FitsHeight = true;
};

// Templates of the plain widgets, to be dressed by whoever builds with them. Each returns the widget's component.
SceneObject& AddRectangle(SceneObject& parent, std::string name);
ImageGraphic& AddImage(SceneObject& parent, std::string name, Colour tint = WHITE, TexturePtr texture = nullptr);
TextGraphic& AddText(SceneObject& parent, std::string name, std::string text, const TextFormat& format = {});
Button& AddButton(SceneObject& parent, std::string name, std::string caption);
Toggle& AddToggle(SceneObject& parent, std::string name, std::string caption);
Slider& AddSlider(SceneObject& parent, std::string name);
Dropdown& AddDropdown(SceneObject& parent, std::string name, std::vector<std::string> options);
InputField& AddInputField(SceneObject& parent, std::string name, std::string placeholder);
ScrollView& AddScrollView(SceneObject& parent, std::string name);

}  // namespace plom
