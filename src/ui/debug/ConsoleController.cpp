/*
 * Collects log lines in a buffer that the listener and the controller share under a mutex. The
 * listener only stores lines; OnEveryFrame() turns them into one text when the console is visible
 * and something has changed.
 */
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
  // Captures the shared buffer and not the controller, so a call on another thread does not depend
  // on the lifetime of the controller.
  _logSubscription = ListenToLog([logLines = _logLines](const LogEntry& entry) {
    const std::lock_guard lock(logLines->Mutex);
    // Checked before the new line is added: 21 stored lines become 20 and then 21 again.
    if (logLines->Lines.size() > MAX_LINES) logLines->Lines.pop_front();
    logLines->Lines.push_back(std::string(LogKindName(entry.Kind)) + ": " + entry.Text);
    logLines->HaveLinesChanged = true;
  });
}

void ConsoleController::OnEveryFrame() {
  // Returns before the change flag is cleared, so lines that arrive while the console is hidden
  // appear in the first frame after Show().
  if (!IsShown()) return;
  std::string consoleText;
  {
    const std::lock_guard lock(_logLines->Mutex);
    if (!std::exchange(_logLines->HaveLinesChanged, false)) return;
    for (const std::string& line : _logLines->Lines) consoleText += "\n" + line;
  }
  Text->SetText(std::move(consoleText));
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
  // The text is aligned to the bottom, so if it is too high for the panel, the mask cuts off the
  // oldest lines.
  TextFormat format = FormatOf(TextRole::Note, Background::Glass, TextAlignment::BottomLeft);
  format.Size = 11;
  format.Tint = WHITE;
  auto& text = AddText(panel.Object(), "Lines", "", format);
  RectOf(text.Object()).FillParent(SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, 0);
  // The root needs a Canvas, because the controller shows and hides the console through the Canvas
  // of its own object.
  root.Add<ConsoleController>().Text = &text;
}

}  // namespace plom
