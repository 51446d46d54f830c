#include "Dropdown.h"

#include "Widgets.h"

namespace plom {
namespace {
constexpr int LIST_CANVAS_ORDER = 30000;  // in front of every screen
constexpr int MAX_VISIBLE_ROWS = 6;       // fewer if there is no space; the user scrolls to the other rows
constexpr float LIST_GAP = 4;             // between the field and its list, in canvas units
constexpr Colour BORDER_COLOUR{0, 0, 0, 0.16f};
}  // namespace

void Dropdown::SetOptions(std::vector<std::string> options) {
  _options = std::move(options);
  SetValueSilently(_value);
}

void Dropdown::SetValue(int index) {
  const int previousValue = _value;
  SetValueSilently(index);
  if (_value != previousValue) ValueChanged.Invoke(_value);
}

void Dropdown::SetValueSilently(int index) {
  _value = std::clamp(index, 0, std::max(0, static_cast<int>(_options.size()) - 1));
  if (Caption) Caption->SetText(_options.empty() ? "" : _options[static_cast<std::size_t>(_value)]);
}

void Dropdown::Open() {
  const Canvas* fieldCanvas = CanvasOf(Object());
  if (IsOpen() || !fieldCanvas || _options.empty()) return;
  const Rectangle fieldArea = RectOf(Object()).ScreenRectangle();
  const float pixelsPerUnit = fieldCanvas->ScaleFactor();

  _screenSizeWhenOpened = ScreenSize();
  _optionList = SceneObject::Create("DropdownList");
  auto& listCanvas = _optionList->Add<Canvas>();
  listCanvas.Order = LIST_CANVAS_ORDER;
  auto& screenCover = AddImage(*_optionList, "Blocker", TRANSPARENT);  // receives taps outside the list
  RectOf(screenCover.Object()).FillParent();
  screenCover.Object().Add<Button>().Clicked.AddListener(this, &Dropdown::Close);

  const float rowHeight = RowHeight * pixelsPerUnit;
  const float listGap = LIST_GAP * pixelsPerUnit;
  const float fullListHeight =
      rowHeight * static_cast<float>(std::min(MAX_VISIBLE_ROWS, static_cast<int>(_options.size())));
  const float spaceBelow = fieldArea.Minimum.y - listGap, spaceAbove = ScreenSize().y - fieldArea.Maximum.y - listGap;
  const bool opensUpwards = spaceBelow < fullListHeight && spaceAbove > spaceBelow;
  const float listHeight = std::min(fullListHeight, std::max(opensUpwards ? spaceAbove : spaceBelow, rowHeight));
  const Vector2 listLowerLeft = glm::round(Vector2(
      fieldArea.Minimum.x, opensUpwards ? fieldArea.Maximum.y + listGap : fieldArea.Minimum.y - listHeight - listGap));
  const Vector2 listSize = glm::round(Vector2(fieldArea.Size().x, listHeight));
  const float borderWidth = std::max(1.0f, std::round(pixelsPerUnit));
  auto& listBorder = AddImage(*_optionList, "Edge", BORDER_COLOUR);
  RectOf(listBorder.Object()).PlaceAtAnchor({0, 0}, listSize + 2 * borderWidth, listLowerLeft - borderWidth);
  auto& scrollView = AddScrollView(*_optionList, "Options");
  RectOf(scrollView.Object()).PlaceAtAnchor({0, 0}, listSize, listLowerLeft);
  const float captionMargin =
      Caption ? RectOf(Caption->Object()).ScreenRectangle().Minimum.x - fieldArea.Minimum.x : listGap;
  for (int i = 0; i < static_cast<int>(_options.size()); ++i) {
    auto& row =
        AddButton(scrollView.Content->Object(), "Option " + std::to_string(i), _options[static_cast<std::size_t>(i)]);
    row.Object().Get<ImageGraphic>()->SetSprite({});
    row.Object().Get<ImageGraphic>()->SetTint(i == _value ? SELECTED_COLOUR : WHITE);
    auto* rowText = row.Object().GetInChildren<TextGraphic>();
    TextFormat rowFormat = Caption ? Caption->Format() : rowText->Format();
    rowFormat.Size *= pixelsPerUnit;
    rowFormat.Tint = TEXT_COLOUR;
    rowText->SetFormat(rowFormat);
    RectOf(rowText->Object()).FillParent(captionMargin, 0, captionMargin, 0);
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
  auto& dropdownCopy = static_cast<Dropdown&>(copy);
  dropdownCopy.Caption = map.Find(Caption);
  dropdownCopy.RowHeight = RowHeight;
  dropdownCopy._options = _options;
  dropdownCopy._value = _value;
}

}  // namespace plom
