#include "ConsoleController.h"

#include "Canvas.h"
#include "Screens.h"

namespace plom {
namespace {

const char* LogKindName(LogKind kind) {
  switch (kind) {
    case LogKind::Warning: return "Warning";
    case LogKind::Error: return "Error";
    case LogKind::Exception: return "Exception";
    case LogKind::Assert: return "Assert";
    default: return "Log";
  }
}

}  // namespace

void ConsoleController::OnCreated() {
  _logSubscription = ListenToLog([lines = _lines](const LogEntry& entry) {
    const std::lock_guard lock(lines->Mutex);
    if (lines->Texts.size() > MAX_LINES) lines->Texts.pop_front();
    lines->Texts.push_back(std::string(LogKindName(entry.Kind)) + ": " + entry.Text);
    lines->HaveTextsChanged = true;
  });
}

void ConsoleController::OnEveryFrame() {
  if (!IsShown()) return;
  std::string allLines;
  {
    const std::lock_guard lock(_lines->Mutex);
    if (!std::exchange(_lines->HaveTextsChanged, false)) return;
    for (const std::string& line : _lines->Texts) allLines += "\n" + line;
  }
  Text->SetText(std::move(allLines));
}

void ConsoleController::Show() { Object().Get<Canvas>()->SetEnabled(true); }
void ConsoleController::Hide() { Object().Get<Canvas>()->SetEnabled(false); }
bool ConsoleController::IsShown() const { return Object().Get<Canvas>()->IsEnabled(); }

void BuildConsole(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Debug);
  auto& panel = AddImage(screen, "Console", GLASS_COLOUR);
  panel.IsHittable = false;
  RectOf(panel.Object()).SetAnchors({0, 0}, {1, 0.6f}).SetSizeDelta({0, 0});
  panel.Object().Add<Mask>();
  TextFormat format = FormatOf(TextRole::Note, Background::Glass, TextAlignment::BottomLeft);
  format.Size = 11;
  format.Tint = WHITE;
  auto& text = AddText(panel.Object(), "Lines", "", format);
  RectOf(text.Object()).FillParent(SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, 0);
  root.Add<ConsoleController>().Text = &text;
}

}  // namespace plom
