#include "DatePicker.h"

#include "Canvas.h"
#include "Culture.h"
#include "DropDownWindow.h"
#include "Screens.h"

namespace plom {
namespace {

using namespace std::chrono;

constexpr int DAYS_PER_WEEK = 7, SHOWN_WEEKS = 6;
constexpr Vector2 GRID_SIZE{DAYS_PER_WEEK, SHOWN_WEEKS + 1};  // columns and rows, with the row of weekday names
const Vector2 MARGINS_AND_HEADER_SIZE(2 * SCREEN_SPACING, 2 * SCREEN_SPACING + TOUCH_TARGET_SIZE);
const Vector2 MAX_CARD_SIZE = GRID_SIZE * TOUCH_TARGET_SIZE + MARGINS_AND_HEADER_SIZE;

}  // namespace

void DatePicker::Open(Date date) {
  _selectedDate = date;
  _shownMonth = date.year() / date.month();
  Object().SetActive(true);
  Object().SetAsLastSibling();
  ShowMonth();
}

// Makes the days as large as other buttons, or smaller if the screen is too small.
void DatePicker::OnEveryFrame() {
  const Vector2 cardSize = glm::min(MAX_CARD_SIZE, CanvasOf(Object())->SizeInUnits() - 2 * SCREEN_SPACING);
  RectTransform& card = RectOf(*DayGrid->Parent());
  if (card.SizeDelta() == cardSize) return;
  DayGrid->Get<GridLayout>()->CellSize = (cardSize - MARGINS_AND_HEADER_SIZE) / GRID_SIZE;
  card.SetSizeDelta(cardSize);
}

void DatePicker::ChangeMonth(months change) {
  _shownMonth += change;
  ShowMonth();
}

void DatePicker::Cancel() {
  Object().SetActive(false);
  Cancelled.Invoke();
}

void DatePicker::ShowMonth() {
  const sys_days firstDay = _shownMonth / 1;
  Title->SetText(FormatDateForUser(firstDay, "yMMMM"));
  DestroyChildren(*DayGrid, true);
  const sys_days firstMonday = firstDay - (weekday(firstDay) - Monday);
  for (int i = 0; i < DAYS_PER_WEEK; ++i)
    AddText(*DayGrid, "Weekday", FormatDateForUser(firstMonday + days(i), "ccccc"),
            FormatOf(TextRole::Note, Background::Sheet, TextAlignment::Centre));
  for (sys_days day = firstMonday; day < firstMonday + days(DAYS_PER_WEEK * SHOWN_WEEKS); day += days(1)) {
    const Date date = day;
    if (date.month() != _shownMonth.month()) {
      AddRectangle(*DayGrid, "Empty");
      continue;
    }
    const std::string dayNumber = std::to_string(static_cast<unsigned>(date.day()));
    auto& dayButton =
        AddActionButton(*DayGrid, dayNumber, dayNumber, date == _selectedDate ? ButtonRole::Main : ButtonRole::Other);
    dayButton.Clicked.AddListener(this, [this, date] {
      Object().SetActive(false);
      DatePicked.Invoke(date);
    });
  }
}

DatePicker& AddDatePicker(SceneObject& screenRoot) {
  Button& shade = AddShadedCard(screenRoot, "DatePicker", MAX_CARD_SIZE);
  SceneObject& card = *shade.Object().FindChild("Card");
  auto& picker = shade.Object().Add<DatePicker>();
  shade.Clicked.AddListener(&picker, &DatePicker::Cancel);

  TextFormat titleFormat = FormatOf(TextRole::Heading, Background::Sheet, TextAlignment::Centre);
  titleFormat.Size = 14;  // fits between the arrows
  picker.Title = &AddText(card, "Title", "", titleFormat);
  RectOf(picker.Title->Object()).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, TOUCH_TARGET_SIZE});
  const auto addArrowButton = [&](const char* name, std::string_view icon, float side, float offset, months change) {
    auto& arrowButton = AddIconButton(card, name, icon, Background::Sheet);
    RectOf(arrowButton.Object()).PlaceAtAnchor({side, 1}, {TOUCH_TARGET_SIZE, TOUCH_TARGET_SIZE}, {offset, 0});
    arrowButton.Clicked.AddListener(&picker, [&picker, change] { picker.ChangeMonth(change); });
  };
  addArrowButton("YearBefore", "12 5 5 12 12 19, 19 5 12 12 19 19", 0, 0, months(-12));
  addArrowButton("MonthBefore", ICON_BACK, 0, TOUCH_TARGET_SIZE, months(-1));
  addArrowButton("MonthAfter", ICON_FORWARD, 1, -TOUCH_TARGET_SIZE, months(1));
  addArrowButton("YearAfter", "5 5 12 12 5 19, 12 5 19 12 12 19", 1, 0, months(12));

  SceneObject& dayGrid = AddRectangle(card, "Days");
  RectOf(dayGrid).FillParent(SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, TOUCH_TARGET_SIZE + SCREEN_SPACING);
  auto& gridLayout = dayGrid.Add<GridLayout>();
  gridLayout.Columns = DAYS_PER_WEEK;
  gridLayout.CellSize = Vector2(TOUCH_TARGET_SIZE);
  picker.DayGrid = &dayGrid;
  return picker;
}

}  // namespace plom
