#include "ControlPanel.h"

#include "Graphics.h"

namespace plom {

void ControlPanel::OnEveryFrame() {
  const Vector2 screenSize = ScreenSize();
  const bool isPortrait = screenSize.y > screenSize.x;
  const Vector2 anchor(isPortrait ? 0.5f : 1, 0);
  RectTransform& panelRect = RectOf(Object());
  if (panelRect.Pivot() != anchor)
    panelRect.SetAnchors(anchor, anchor)
        .SetPivot(anchor)
        .SetAnchoredPosition({isPortrait ? 0 : -SCREEN_MARGIN, SCREEN_MARGIN});
}

SceneObject& AddControlPanel(SceneObject& screen) {
  constexpr float PANEL_WIDTH = 304;
  SceneObject& panel = AddRoundedPanel(screen, "Panel", Background::Glass).Object();
  RectOf(panel).SetSizeDelta({PANEL_WIDTH, 0});
  auto& panelLayout = panel.Add<ListLayout>();
  panelLayout.InnerPadding = {SCREEN_MARGIN, SCREEN_MARGIN, SCREEN_SPACING, SCREEN_MARGIN};
  panelLayout.Spacing = SCREEN_SPACING;
  panel.Add<ContentFitter>();
  panel.Add<ControlPanel>();
  return panel;
}

SceneObject& AddButtonRow(SceneObject& panel) {
  SceneObject& row = AddRectangle(panel, "Buttons");
  auto& rowLayout = row.Add<ListLayout>();
  rowLayout.IsVertical = false;
  rowLayout.ExpandsWidth = true;
  rowLayout.Spacing = SCREEN_SPACING;
  return row;
}

}  // namespace plom
