#include "Dropdown.h"

#include "Widgets.h"

namespace plom {
namespace {
constexpr int LIST_ORDER = 30000;    // in front of every screen
constexpr int MAX_VISIBLE_ROWS = 6;  // if there is enough space; the list scrolls to the others
constexpr float GAP = 4;             // between the field and its list, in canvas units
constexpr Colour EDGE_COLOUR{0, 0, 0, 0.16f};
}  // namespace

void Dropdown::SetOptions(std::vector<std::string> options) {
  _options = std::move(options);
  SetValueSilently(_value);
}

void Dropdown::SetValue(int index) {
  const int previous = _value;
  SetValueSilently(index);
  if (_value != previous) ValueChanged.Invoke(_value);
}

void Dropdown::SetValueSilently(int index) {
  _value = std::clamp(index, 0, std::max(0, static_cast<int>(_options.size()) - 1));
  if (Caption) Caption->SetText(_options.empty() ? "" : _options[static_cast<std::size_t>(_value)]);
}

void Dropdown::Open() {
  const Canvas* fieldCanvas = CanvasOf(Object());
  if (IsOpen() || !fieldCanvas || _options.empty()) return;
  const Rectangle fieldArea = RectOf(Object()).ScreenRectangle();
  const float scale = fieldCanvas->ScaleFactor();

  _screenSizeWhenOpened = ScreenSize();
  _optionList = SceneObject::Create("DropdownList");
  auto& canvas = _optionList->Add<Canvas>();
  canvas.Order = LIST_ORDER;
  auto& blocker = AddImage(*_optionList, "Blocker", CLEAR);
  RectOf(blocker.Object()).Stretch();
  blocker.Object().Add<Button>().Clicked.AddListener(this, &Dropdown::Close);

  const float rowHeight = RowHeight * scale;
  const float gap = GAP * scale;
  const float fullHeight =
      rowHeight * static_cast<float>(std::min(MAX_VISIBLE_ROWS, static_cast<int>(_options.size())));
  const float spaceBelow = fieldArea.Minimum.y - gap, spaceAbove = ScreenSize().y - fieldArea.Maximum.y - gap;
  const bool opensUpwards = spaceBelow < fullHeight && spaceAbove > spaceBelow;
  const float height = std::min(fullHeight, std::max(opensUpwards ? spaceAbove : spaceBelow, rowHeight));
  const Vector2 corner = glm::round(
      Vector2(fieldArea.Minimum.x, opensUpwards ? fieldArea.Maximum.y + gap : fieldArea.Minimum.y - height - gap));
  const Vector2 size = glm::round(Vector2(fieldArea.Size().x, height));
  const float border = std::max(1.0f, std::round(scale));
  auto& edge = AddImage(*_optionList, "Edge", EDGE_COLOUR);
  RectOf(edge.Object()).Place({0, 0}, size + 2 * border, corner - border);
  auto& scroll = AddScrollView(*_optionList, "Options");
  RectOf(scroll.Object()).Place({0, 0}, size, corner);
  const float captionLeft = Caption ? RectOf(Caption->Object()).ScreenRectangle().Minimum.x - fieldArea.Minimum.x : gap;
  for (int i = 0; i < static_cast<int>(_options.size()); ++i) {
    auto& row =
        AddButton(scroll.Content->Object(), "Option " + std::to_string(i), _options[static_cast<std::size_t>(i)]);
    row.Object().Get<ImageGraphic>()->SetSprite({});
    row.Object().Get<ImageGraphic>()->SetTint(i == _value ? SELECTED_COLOUR : WHITE);
    auto* text = row.Object().GetInChildren<TextGraphic>();
    TextFormat format = Caption ? Caption->Format() : text->Format();
    format.Size *= scale;
    format.Tint = TEXT_COLOUR;
    text->SetFormat(format);
    RectOf(text->Object()).Stretch(captionLeft, 0, captionLeft, 0);
    row.Object().GetOrAdd<LayoutElement>().PreferredSize = {-1, rowHeight};
    row.Clicked.AddListener(this, [this, i] {
      Close();
      SetValue(i);
    });
  }
}

void Dropdown::Close() { Destroy(std::exchange(_optionList, nullptr)); }

void Dropdown::OnEveryFrame() {
  Selectable::OnEveryFrame();
  if (IsOpen() && ScreenSize() != _screenSizeWhenOpened) Close();
}

void Dropdown::OnDisabled() {
  Selectable::OnDisabled();
  Close();
}

void Dropdown::CopyTo(Component& copy, const CopyMap& map) const {
  Selectable::CopyTo(copy, map);
  auto& dropdown = static_cast<Dropdown&>(copy);
  dropdown.Caption = map.Find(Caption);
  dropdown.RowHeight = RowHeight;
  dropdown._options = _options;
  dropdown._value = _value;
}

}  // namespace plom
