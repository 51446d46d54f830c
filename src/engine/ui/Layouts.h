// Components that place their children: in a row or column, or in a grid. They are asked before drawing, once anything
// on the canvas has changed; after a change of mere fields, Object().SubtreeChanged() says so.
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

// Asks a layout for room; negative means no wish.
class LayoutElement : public Component {
 public:
  Vector2 MinimumSize{-1}, PreferredSize{-1}, FlexibleSize{-1};  // flexible: its share of what is left
  bool IsIgnored = false;
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

class Layout : public Component {
 public:
  Padding Inside;
  TextAlignment ChildAlignment = TextAlignment::TopLeft;

  virtual Vector2 PreferredSize() const = 0;
  virtual void PlaceChildren() const = 0;
};

class ListLayout : public Layout {
 public:
  bool IsVertical = true;
  float Spacing = 0;
  bool ControlsWidth = true,
       ControlsHeight = true;  // gives children their preferred size, across the list all there is
  bool ExpandsWidth = false, ExpandsHeight = false;  // shares along the list what is left; what is missing, all share

  Vector2 PreferredSize() const override;
  void PlaceChildren() const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

class GridLayout : public Layout {
 public:
  Vector2 CellSize{100};
  Vector2 Spacing{0};
  int Columns = 0;              // 0: as many as fit
  bool StretchesCells = false;  // cells grow until their row is full

  Vector2 PreferredSize() const override;
  void PlaceChildren() const override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 private:
  int ColumnsFor(float width) const;
};

// Of a row whose text is anchored to its edges: as high as the text needs there, and no lower than the row was made.
class TextRowLayout : public Layout {
 public:
  Ref<TextGraphic> Text;

  Vector2 PreferredSize() const override;
  void PlaceChildren() const override {}
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

// Makes its rectangle as large as its content wants.
class ContentFitter : public Component {
 public:
  bool FitsWidth = false;
  bool FitsHeight = true;
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

// What an object wants: its layout element, else its layout, else its text, else the size it has.
Vector2 PreferredSizeOf(const SceneObject& object);

}  // namespace plom
