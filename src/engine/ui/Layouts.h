// Components that place their children in a row, a column or a grid. They run before the next drawing if anything on
// the canvas has changed. After a change of a public member, call Object().MarkSubtreeChanged().
#pragma once

#include "Component.h"
#include "RectTransform.h"
#include "Text3d.h"

namespace plom {

class TextGraphic;

struct Padding {
  float Left = 0, Right = 0, Top = 0, Bottom = 0;
  Vector2 Total() const { return {Left + Right, Top + Bottom}; }
};

// Sets the sizes that the parent's layout uses for this object. Negative values are ignored.
class LayoutElement : public Component {
 public:
  Vector2 MinimumSize{-1}, PreferredSize{-1}, FlexibleSize{-1};  // FlexibleSize: weight for sharing the remaining space
  bool IsIgnored = false;                                        // if true, layouts skip this object
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

class Layout : public Component {
 public:
  Padding InnerPadding;  // between the border and the children
  TextAlignment ChildAlignment = TextAlignment::TopLeft;

  virtual Vector2 PreferredSize() const = 0;
  virtual void PlaceChildren() const = 0;
};

class ListLayout : public Layout {
 public:
  bool IsVertical = true;
  float Spacing = 0;
  // If true, the layout sets the width or height of its children. Along the list, they get their preferred size, or
  // less if there is too little space. Across the list, they get its full size.
  bool ControlsWidth = true, ControlsHeight = true;
  // If true, the children share the space that remains along the list.
  bool ExpandsWidth = false, ExpandsHeight = false;

  Vector2 PreferredSize() const override;
  void PlaceChildren() const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

class GridLayout : public Layout {
 public:
  Vector2 CellSize{100};
  Vector2 Spacing{0};
  int Columns = 0;              // 0: as many as fit
  bool StretchesCells = false;  // makes the cells wider until their row is full

  Vector2 PreferredSize() const override;
  void PlaceChildren() const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  int ColumnCountFor(float width) const;
};

// Calculates the preferred height of a row: as high as its text needs, but never lower than the row's original height.
// The text must be anchored to the upper and the lower edge of the row.
class TextRowLayout : public Layout {
 public:
  Ref<TextGraphic> Text;

  Vector2 PreferredSize() const override;
  void PlaceChildren() const override {}
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

// Sets the size of its object to the preferred size of the content.
class ContentFitter : public Component {
 public:
  bool FitsWidth = false;
  bool FitsHeight = true;
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

// Returns the preferred size of an object: from its LayoutElement, else from its Layout, else from its Graphic, else
// its own size before the layout.
Vector2 PreferredSizeOf(const SceneObject& object);

}  // namespace plom
