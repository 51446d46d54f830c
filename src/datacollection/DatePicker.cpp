#include "DatePicker.h"

#include "Canvas.h"
#include "Culture.h"
#include "DropDownWindow.h"
#include "Screens.h"

namespace plom {
namespace {

using namespace std::chrono;

constexpr int DAYS_A_WEEK = 7, WEEKS = 6;
constexpr Vector2 CELLS{DAYS_A_WEEK, WEEKS + 1};  // with the row of weekdays
const Vector2 AROUND_DAYS(2 * SCREEN_SPACING, 2 * SCREEN_SPACING + TOUCH_SIZE);
const Vector2 LARGEST_CARD = CELLS * TOUCH_SIZE + AROUND_DAYS;

}  // namespace

void DatePicker::Open(Date date) {
  _chosen = date;
  _month = date.year() / date.month();
  Object().SetActive(true);
  Object().SetAsLastSibling();
  Show();
}

// Days are as large as everything else to be touched where the phone has the room.
void DatePicker::OnEveryFrame() {
  const Vector2 size = glm::min(LARGEST_CARD, CanvasOf(Object())->UnitSize() - 2 * SCREEN_SPACING);
  RectTransform& card = RectOf(*Days->Parent());
  if (card.SizeDelta() == size) return;
  Days->Get<GridLayout>()->CellSize = (size - AROUND_DAYS) / CELLS;
  card.SetSizeDelta(size);
}

void DatePicker::Turn(months by) {
  _month += by;
  Show();
}

void DatePicker::Cancel() {
  Object().SetActive(false);
  Cancelled.Invoke();
}

void DatePicker::Show() {
  const sys_days first = _month / 1;
  Title->SetText(FormatDateForUser(first, "yMMMM"));
  DestroyChildren(*Days, true);
  const sys_days monday = first - (weekday(first) - Monday);
  for (int i = 0; i < DAYS_A_WEEK; ++i)
    AddText(*Days, "Weekday", FormatDateForUser(monday + days(i), "ccccc"),
            FormatOf(TextRole::Note, Background::Sheet, TextAlignment::Centre));
  for (sys_days day = monday; day < monday + days(DAYS_A_WEEK * WEEKS); day += days(1)) {
    const Date date = day;
    if (date.month() != _month.month()) {
      AddRectangle(*Days, "Empty");
      continue;
    }
    const std::string number = std::to_string(static_cast<unsigned>(date.day()));
    auto& button = AddAction(*Days, number, number, date == _chosen ? ButtonRole::Main : ButtonRole::Other);
    button.Clicked.AddListener(this, [this, date] {
      Object().SetActive(false);
      DatePicked.Invoke(date);
    });
  }
}

DatePicker& AddDatePicker(SceneObject& screenRoot) {
  Button& shade = AddShadedCard(screenRoot, "DatePicker", LARGEST_CARD);
  SceneObject& card = *shade.Object().FindChild("Card");
  auto& picker = shade.Object().Add<DatePicker>();
  shade.Clicked.AddListener(&picker, &DatePicker::Cancel);

  TextFormat month = FormatOf(TextRole::Heading, Background::Sheet, TextAlignment::Centre);
  month.Size = 14;  // between the arrows
  picker.Title = &AddText(card, "Title", "", month);
  RectOf(picker.Title->Object()).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, TOUCH_SIZE});
  const auto addTurn = [&](const char* name, std::string_view icon, float side, float offset, months by) {
    auto& button = AddIconButton(card, name, icon, Background::Sheet);
    RectOf(button.Object()).Place({side, 1}, {TOUCH_SIZE, TOUCH_SIZE}, {offset, 0});
    button.Clicked.AddListener(&picker, [&picker, by] { picker.Turn(by); });
  };
  addTurn("YearBefore", "12 5 5 12 12 19, 19 5 12 12 19 19", 0, 0, months(-12));
  addTurn("MonthBefore", ICON_BACK, 0, TOUCH_SIZE, months(-1));
  addTurn("MonthAfter", ICON_FORWARD, 1, -TOUCH_SIZE, months(1));
  addTurn("YearAfter", "5 5 12 12 5 19, 12 5 19 12 12 19", 1, 0, months(12));

  SceneObject& days = AddRectangle(card, "Days");
  RectOf(days).Stretch(SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, TOUCH_SIZE + SCREEN_SPACING);
  auto& grid = days.Add<GridLayout>();
  grid.Columns = DAYS_A_WEEK;
  grid.CellSize = Vector2(TOUCH_SIZE);
  picker.Days = &days;
  return picker;
}

}  // namespace plom
