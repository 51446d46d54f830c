/*
 * Builds a card with a grid of tool tiles over the scene and turns taps into events for the owner
 * of the menu. BuildToolsMenu() creates the tiles and connects each one to its event. Initialize()
 * then decides whether the tile for reality capture is visible, and OnEveryFrame() fits the
 * columns, cells and card to the screen and to the number of visible tiles.
 */
#include "ToolsMenuController.h"

#include "Company.h"
#include "ExecutionContext.h"
#include "Localisation.h"
#include "Rows.h"
#include "Tiles.h"
#include "VideosInHistoryCounter.h"

namespace plom {

void ToolsMenuController::Initialize(const std::shared_ptr<IRealityCapturesUploadHistory>& realityCapturesUploadHistory,
                                     bool isMeshingSupported) {
  if (!realityCapturesUploadHistory)
    throw std::invalid_argument("[ToolsMenuController]: Argument realityCapturesUploadHistory can`t be null");
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const bool hasCaptureProvider = company->RealityCaptureProvider != RealityCaptureProvider::Undefined;
  // A hidden tile is not counted in OnEveryFrame(), so hiding it can also make the card narrower.
  RealityCaptureButton->SetActive(hasCaptureProvider || (company->UseLidar && isMeshingSupported));
  AddVideosInHistoryCounter(*RealityCaptureButton).Initialize(realityCapturesUploadHistory);
}

void ToolsMenuController::OnEveryFrame() {
  const Vector2 screenSize = ScreenSize();
  const int columnCount = screenSize.y > screenSize.x ? COLUMNS_COUNT_IN_PORTRAIT : COLUMNS_COUNT_IN_LANDSCAPE;
  // The width of the screen without the margins around the card and inside the card.
  const float maxGridWidth = RectOf(*Card->Object().Parent()).Size().x - 4 * SCREEN_SPACING;
  // A row of n cells has n - 1 gaps, so the cell width is (grid width + gap) / n - gap. For
  // example, 3 columns in a width of 340 with gaps of 8 give 348 / 3 - 8 = 108. The cell never
  // gets wider than a normal tile.
  const float cellWidth =
      std::min(TILE_SIZE.x, (maxGridWidth + SCREEN_SPACING) / static_cast<float>(columnCount) - SCREEN_SPACING);
  const auto& toolTiles = Grid->Object().Children();
  const auto visibleTileCount =
      std::ranges::count_if(toolTiles, [](const SceneObject* tile) { return tile->IsActiveSelf(); });
  // Adds one spacing for each cell and one more, which covers the gaps and both inner margins.
  // Five visible tiles in landscape give 5 cells and 6 spacings, although the grid has 6 columns.
  const float cardWidth =
      static_cast<float>(std::min<std::ptrdiff_t>(columnCount, visibleTileCount)) * (cellWidth + SCREEN_SPACING) +
      SCREEN_SPACING;
  // Avoids a new layout in each frame. The columns are compared too, because the width alone can
  // miss a rotation: three visible tiles of full size need the same width with 3 columns as with
  // 6.
  if (Card->SizeDelta().x == cardWidth && Grid->Columns == columnCount) return;
  Grid->Columns = columnCount;
  Grid->CellSize.x = cellWidth;
  Card->SetSizeDelta({cardWidth, Card->SizeDelta().y});
  Grid->Object().MarkSubtreeChanged();
}

void BuildToolsMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Menu);
  auto& menu = root.Add<ToolsMenuController>();
  const auto requestClose = [&menu] { menu.CloseMenuRequested.Invoke(); };
  auto& outsideArea = AddImage(screen, "Beside", TRANSPARENT);
  RectOf(outsideArea.Object()).FillParent();
  outsideArea.Object().Add<Button>().Clicked.AddListener(&menu, requestClose);

  SceneObject& card = AddCard(screen, "Panel", Background::Glass);
  menu.Card = &RectOf(card).PlaceAtAnchor({0.5f, 0}, Vector2(0), {0, SCREEN_MARGIN});
  card.Get<ListLayout>()->InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, TOUCH_TARGET_SIZE, SCREEN_SPACING};
  AddTitle(card, Localise("Tools/Title"), Background::Glass);
  AddCloseButton(card, Background::Glass).Clicked.AddListener(&menu, requestClose);
  SceneObject& tiles = AddTileGrid(card, "Tools");
  menu.Grid = tiles.Get<GridLayout>();
  // The name is both the name of the object and the end of the localisation key: "Tags" gives
  // "Tools/Tags". The listener keeps a reference to the event, so pass only events that live as
  // long as the tile, such as members of the menu.
  const auto addToolTile = [&](const char* name, std::string_view icon, const Event<>& requestEvent) -> SceneObject& {
    auto& tile = AddTile(tiles, name, icon, Localise(std::string("Tools/") + name), Background::Glass);
    tile.Clicked.AddListener(&menu, [&requestEvent] { requestEvent.Invoke(); });
    return tile.Object();
  };
  menu.DataCollectionButton = &addToolTile("DataCollection", "5 3 5 21 15 21 19 17 19 3 5 3, 12 7 12 15, 8 11 16 11",
                                           menu.DataCollectionRequested);
  addToolTile("Tags", "3 13 13 3 21 11 21 21 11 21 3 13, o 17 17 1.5", menu.TagsRequested);
  menu.RealityCaptureButton = &addToolTile("RealityCapture", ICON_CAMERA, menu.RealityCaptureRequested);
  addToolTile("Reports", ICON_EDIT, menu.ReportsRequested);
  addToolTile("PitView", "3 18 21 18, 6 18 8 5 16 5 18 18, 9 11 15 11", menu.PitViewRequested);
  SceneObject& measureTile =
      addToolTile("Measure", "3 8 16 21 21 16 8 3 3 8, 7 12 9 10, 10 15 13 12, 13 18 15 16", menu.MeasureRequested);
  SetRowActive(measureTile, false);  // disabled, because this tool has no screen yet
}

}  // namespace plom
