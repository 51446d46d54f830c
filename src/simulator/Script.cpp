/*
 * Plays the user and the phone's surroundings from a text file with one command per line. The
 * constructor checks the lines, and then each call of Step() resumes RunCommands(), which in turn
 * resumes the routine of the current command. A command puts touches, keys or states into the
 * phone and yields NextFrame to let the application react. The log handler and WaitForLogEntry()
 * share the collected entries under _logMutex. _completedCommandCount tells ThrowIfNotCompleted()
 * whether the application ended too early, and at which line.
 */
#include "Script.h"

#include <ranges>
#include <set>

#include "Clock.h"
#include "Engine.h"
#include "Files.h"
#include "Gestures.h"
#include "Http.h"
#include "Scene.h"
#include "SceneDump.h"
#include "Text.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr float FLICK_SECONDS = 0.08f;

// SetPhoneState() casts an index of this list to ScreenOrientation, so the order must match that
// enum.
const std::vector<std::string> ORIENTATIONS{"portrait", "landscape-left", "landscape-right", "upside-down"};
const std::vector<std::string> PERMISSIONS{"CAMERA", "ACCESS_FINE_LOCATION", "RECORD_AUDIO", "WRITE_EXTERNAL_STORAGE",
                                           "READ_EXTERNAL_STORAGE"};

const std::vector<std::string> TRACKING_STATES{"tracking",
                                               "new-origin",
                                               "lost",
                                               "Initializing",
                                               "Relocalizing",
                                               "InsufficientLight",
                                               "InsufficientFeatures",
                                               "ExcessiveMotion",
                                               "Unsupported"};

// Throws an error for an object that FindObject() has not found. If the object exists, the error says that it is not
// active. Otherwise, the error lists the active objects below the last existing object of the path.
[[noreturn]] void ThrowObjectNotFound(const FileLine& line, const std::string& path) {
  // Looks below each root object for the rest of the path. The prefix ends in a slash, so a path
  // that names only a root object does not match here and gets the second message.
  for (SceneObject* root : RootObjects()) {
    const std::string rootPrefix = "/" + root->Name() + "/";
    if (path.starts_with(rootPrefix) && root->FindByPath(path.substr(rootPrefix.size())))
      line.ThrowError(path + " is not active.");
  }
  std::filesystem::path existingPath(path);
  SceneObject* lastExistingObject = nullptr;
  // Removes one name from the end in each round: for "/Page/List/Row", it tries "/Page/List" and
  // then "/Page". It stops at "/", and then the root objects are listed.
  while (!lastExistingObject && (existingPath = existingPath.parent_path()).has_relative_path())
    lastExistingObject = FindObject(existingPath.string());
  // The set sorts the names and merges equal ones, so a list with a hundred rows of the same name
  // adds only one word to the message.
  std::set<std::string> activeObjectNames;
  for (const SceneObject* object :
       lastExistingObject ? std::vector(lastExistingObject->Children()) : std::vector(RootObjects()))
    if (object->IsActive() && object->Layer() != BACKDROP_LAYER) activeObjectNames.insert(object->Name());
  line.ThrowError(
      "there is no object " + path + ". Active in " + (lastExistingObject ? existingPath.string() : "/") + ": " +
      (activeObjectNames.empty() ? "nothing" : Join({activeObjectNames.begin(), activeObjectNames.end()}, ", ")) + ".");
}

SceneObject& FindTargetObject(const FileLine& line) {
  const std::string& path = line.Text(0, "the path of an object");
  SceneObject* object = FindObject(path);
  if (!object) ThrowObjectNotFound(line, path);
  return *object;
}

InputField& FindFocusedField(const FileLine& line) {
  for (InputField* field : FindComponents<InputField>())
    if (field->IsFocused()) return *field;
  line.ThrowError("no field has the focus: tap one first.");
}

// Gives the centre of the rectangle for an object of the user interface. Other objects are
// projected by the main camera, and without a camera the result is (0, 0).
Vector2 ScreenPositionOf(SceneObject& object) {
  if (object.Get<RectTransform>()) return RectOf(object).ScreenRectangle().Centre();
  const Camera* camera = Camera::Main();
  return camera ? Vector2(camera->WorldToScreen(object.Position())) : Vector2(0);
}

// Tests only the centre of the object. The topmost hit there must belong to the object, such as
// the label of a button, so an object whose centre is covered is not touchable even if its edges
// are free.
bool IsTouchable(SceneObject& object) {
  const auto hits = HitsAt(ScreenPositionOf(object));
  return !hits.empty() && hits.front().HitObject && hits.front().HitObject->IsChildOf(object);
}

// Returns the centres of all widgets that can be pressed now.
std::vector<Vector2> PositionsOfPressableWidgets() {
  std::vector<Vector2> widgetPositions;
  for (const Selectable* widget : FindComponents<Selectable>())
    if (widget->IsInteractable() && IsTouchable(widget->Object()))
      widgetPositions.push_back(ScreenPositionOf(widget->Object()));
  return widgetPositions;
}

// Returns a button with one of these names that can be pressed now, or null. The first name takes precedence. Of
// several buttons with the same name, this returns the last one.
SceneObject* FindPressableButton(const std::vector<std::string>& buttonNames) {
  const auto buttons = FindComponents<Button>();
  for (const std::string& buttonName : buttonNames)
    for (Button* button : std::views::reverse(buttons))
      if (button->Object().Name() == buttonName && button->IsInteractable() && IsTouchable(button->Object()))
        return &button->Object();
  return nullptr;
}

}  // namespace

// Describes a built-in command. The words of Usage after the name also serve as names of the
// arguments in the errors of CheckLine().
struct Script::Command {
  const char* Name;
  std::size_t ArgumentCount;
  // Takes the line by value, because a coroutine keeps such a parameter until it ends, while a
  // reference would depend on the caller's variable.
  Routine (Script::*Run)(FileLine);
  const char* Usage;
  std::size_t OptionalArgumentCount = 0;
};

const std::vector<Script::Command>& Script::BuiltInCommands() {
  static const std::vector<Command> commands{
      {"wait", 1, &Script::Wait, "wait SECONDS"},
      {"wait-log", 2, &Script::WaitForLogEntry, "wait-log \"text\" SECONDS"},
      {"tap", 1, &Script::TapObject, "tap /Path/Of/Object"},
      {"scroll-to", 1, &Script::ScrollToObject, "scroll-to /Path/Of/Object"},
      {"tap-at", 2, &Script::TapPosition, "tap-at X Y"},
      {"tap-both", 4, &Script::TapTwoPositions, "tap-both X1 Y1 X2 Y2"},
      {"tap-any", 1, &Script::TapPressableWidgets, "tap-any NUMBER ANOTHER", 1},
      {"leave", 2, &Script::UncoverObject, "leave /Path/Of/Object \"Buttons\""},
      {"drag", 5, &Script::Drag, "drag X1 Y1 X2 Y2 SECONDS"},
      {"flick", 4, &Script::Flick, "flick X1 Y1 X2 Y2"},
      {"pinch", 5, &Script::Pinch, "pinch X Y FROM TO SECONDS"},
      {"turn", 4, &Script::TurnTwoTouches, "turn X Y DEGREES SECONDS"},
      {"type", 1, &Script::TypeText, "type \"text\""},
      {"keys", 1, &Script::PressKeys, "keys \"text\""},
      {"clear", 0, &Script::ClearFocusedField, "clear"},
      {"rotate", 1, &Script::SetPhoneState, "rotate portrait | landscape-left | landscape-right | upside-down"},
      {"keyboard", 1, &Script::SetPhoneState, "keyboard PIXELS | hidden"},
      {"link", 1, &Script::SetPhoneState, "link \"scheme://…\""},
      {"qr", 1, &Script::SetPhoneState, "qr \"text\""},
      {"permission", 2, &Script::SetPhoneState, "permission NAME granted | denied"},
      {"credential", 1, &Script::SetPhoneState, "credential RESULT"},
      {"network", 1, &Script::SetPhoneState, "network up | down"},
      {"demo", 1, &Script::CallDemoServer, "demo \"fail?path=…&status=…\" | \"speed?bytes=…\" | expire-tokens | mend"},
      {"clock", 1, &Script::SetPhoneState, "clock AHEAD LOST-A-DAY", 1},
      {"app", 1, &Script::SetPhoneState, "app pause | resume | quit | kill"},
      {"ar", 1, &Script::SetPhoneState, "ar tracking | new-origin | lost | REASON"},
      {"pose", 5, &Script::SetPhoneState, "pose X Y Z YAW PITCH ROLL", 1},
      {"go", 2, &Script::WalkTo, "go X Z"},
      {"walk", 0, &Script::SetPhoneState, "walk"},
      {"receivers", 1, &Script::SetPhoneState, "receivers left | taken"},
      {"screenshot", 1, &Script::SaveScreenshot, "screenshot NAME.png"},
      {"dump", 1, &Script::SaveSceneDump, "dump NAME.json"},
  };
  return commands;
}

const Script::Command& Script::FindBuiltInCommand(const FileLine& line) {
  const auto& commands = BuiltInCommands();
  const auto command =
      std::find_if(commands.begin(), commands.end(), [&](const Command& c) { return line.Command() == c.Name; });
  if (command == commands.end()) line.ThrowError("there is no command \"" + line.Command() + "\"; --help lists them.");
  // Optional arguments come on top of the required ones: "clock 60" and "clock 60 2" are both
  // accepted, but "clock" and "clock 60 2 1" are not.
  if (line.ArgumentCount() < command->ArgumentCount ||
      line.ArgumentCount() > command->ArgumentCount + command->OptionalArgumentCount)
    line.ThrowError(std::string("expected ") + command->Usage + ".");
  return *command;
}

// Finds mistakes before the application starts, not minutes into a run. Paths of objects cannot be
// checked yet, because the scene does not exist, so they fail when their command runs.
void Script::CheckLine(const FileLine& line) {
  const Command& command = FindBuiltInCommand(line);
  const std::string_view commandName = command.Name;
  if (commandName == "wait-log") line.NumberArgument(1, "SECONDS");
  if (commandName == "rotate") line.ChoiceArgument(0, ORIENTATIONS);
  if (commandName == "permission") line.ChoiceArgument(0, PERMISSIONS), line.ChoiceArgument(1, {"granted", "denied"});
  if (commandName == "network") line.ChoiceArgument(0, {"up", "down"});
  if (commandName == "receivers") line.ChoiceArgument(0, {"left", "taken"});
  if (commandName == "app") line.ChoiceArgument(0, {"pause", "resume", "quit", "kill"});
  if (commandName == "ar") line.ChoiceArgument(0, TRACKING_STATES);
  if (commandName == "keyboard" && line.Text(0, "PIXELS") != "hidden") line.NumberArgument(0, "PIXELS");
  const bool takesOnlyNumbers = commandName == "wait" || commandName == "tap-at" || commandName == "tap-both" ||
                                commandName == "tap-any" || commandName == "drag" || commandName == "flick" ||
                                commandName == "pinch" || commandName == "turn" || commandName == "pose" ||
                                commandName == "go" || commandName == "credential" || commandName == "clock";
  // Word i + 1 names argument i: in "go X Z", argument 0 is "X". A command that takes only numbers
  // therefore needs one word in its usage for each argument, including the optional ones, or the
  // index below would pass the end.
  const std::vector<std::string> usageWords = Split(command.Usage, ' ');  // the first word is the command's name
  for (std::size_t i = 0; takesOnlyNumbers && i < line.ArgumentCount(); ++i)
    line.NumberArgument(i, usageWords[i + 1].c_str());
  const char* fileExtension = commandName == "screenshot" ? ".png" : commandName == "dump" ? ".json" : nullptr;
  if (fileExtension &&
      (!IsPlainFileName(line.Text(0, "a file name")) || !line.Text(0, "a file name").ends_with(fileExtension)))
    line.ThrowError(std::string("expected the name of a file that ends in ") + fileExtension + ", without a folder.");
}

// The first word of a program command's usage is its name, and each further word stands for one
// argument. A word that starts with a quotation mark accepts any text, and the others need a
// number. A placeholder must not contain spaces, because these would count as more arguments.
// Returns null only if no name matches; wrong arguments throw an error.
const ScriptCommand* Script::FindProgramCommand(const FileLine& line) const {
  for (const ScriptCommand& command : _programCommands) {
    const std::vector<std::string> usageWords = Split(command.Usage, ' ');
    if (usageWords.front() != line.Command()) continue;
    if (line.ArgumentCount() != usageWords.size() - 1) line.ThrowError("expected " + command.Usage + ".");
    for (std::size_t i = 0; i < line.ArgumentCount(); ++i)
      if (!usageWords[i + 1].starts_with('"')) line.NumberArgument(i, usageWords[i + 1].c_str());
    return &command;
  }
  return nullptr;
}

std::string Script::Usage(const std::vector<ScriptCommand>& programCommands) {
  std::string usage;
  for (const Command& command : BuiltInCommands()) usage += std::string("  ") + command.Usage + "\n";
  for (const ScriptCommand& command : programCommands) usage += "  " + command.Usage + "\n";
  return usage;
}

Script::Script(const std::filesystem::path& path, SimulatedPhone& phone, std::filesystem::path outputFolder,
               std::vector<ScriptCommand> programCommands, std::string serverUrl)
    : _phone(phone),
      _outputFolder(std::move(outputFolder)),
      _programCommands(std::move(programCommands)),
      _serverUrl(std::move(serverUrl)),
      _scriptLines(ReadLines(path)) {
  for (const FileLine& line : _scriptLines) {
    // The program's commands are searched first, here and in RunCommands(), so they replace
    // built-in commands with the same name.
    if (!FindProgramCommand(line)) CheckLine(line);
    const bool isKillCommand = line.Command() == "app" && line.Text(0, "a value") == "kill";
    // "app kill" ends the process at once, so commands after it could never run. Comparing
    // addresses identifies the last line even if an equal line comes earlier.
    if (isKillCommand && &line != &_scriptLines.back()) line.ThrowError("no command can follow \"app kill\".");
    // The number of wait-log commands still to come. While it is above 0, the handler below keeps
    // log entries.
    _remainingLogWaits += line.Command() == "wait-log";
  }
  _logSubscription = ListenToLog([this](const LogEntry& entry) {
    const std::lock_guard lock(_logMutex);
    // Collects entries from now on, not only during a wait-log command, so that the command also
    // finds an entry that was logged shortly before it started.
    if (_remainingLogWaits > 0) _logEntries.push_back(entry.Text);
    if (entry.Kind == LogKind::Error || entry.Kind == LogKind::Exception) _lastLoggedError = entry.Text;
  });
  _scriptRoutine = RunCommands(this);
}

bool Script::Step() { return _scriptRoutine.Step(); }

void Script::ThrowIfNotCompleted() const {
  // The number of completed commands is also the index of the first command that is not completed.
  if (_completedCommandCount < _scriptLines.size())
    _scriptLines[_completedCommandCount].ThrowError("the application ended before this command was completed.");
}

Routine Script::RunCommands(Script* script) {
  for (const FileLine& line : script->_scriptLines) {
    const bool hasSecretArgument = line.Command() == "link" || line.Command() == "qr";  // may contain sign-in tokens
    WriteLog(LogKind::Info, "Script: " + (hasSecretArgument ? line.Command() : line.Text()));
    Routine commandRoutine = script->FindProgramCommand(line) ? script->RunProgramCommand(line)
                                                              : (script->*FindBuiltInCommand(line).Run)(line);
    while (StepCommand(commandRoutine, line)) co_yield NextFrame{};
    // Sets the number from the position of the line instead of adding 1, because routines such as
    // TapScreen() and Drag() have already counted their command. For the third line, the result is
    // 3 in both cases.
    script->_completedCommandCount = static_cast<std::size_t>(&line - script->_scriptLines.data()) + 1;
  }
}

// Runs the next step of a command. If it fails, the error names the line of the script.
bool Script::StepCommand(Routine& commandRoutine, const FileLine& line) {
  try {
    return commandRoutine.Step();
  } catch (const FileLineError&) {
    // This error names its line already.
    throw;
  } catch (const std::exception& error) {
    line.ThrowError(error.what());
  }
}

// Positions in scripts are meant for a screen with 240 dots per inch, so that a script also fits
// denser screens. At 480 dots per inch the factor is 2, and "tap-at 100 200" touches the pixel
// (200, 400).
float Script::PixelsPerScriptPixel() const {
  constexpr float SCRIPT_DOTS_PER_INCH = 240;
  return _phone.Screen->DotsPerInch() / SCRIPT_DOTS_PER_INCH;
}

Vector2 Script::ReadScreenPosition(const FileLine& line, std::size_t firstArgument) const {
  return Vector2(line.NumberArgument(firstArgument, "a number"), line.NumberArgument(firstArgument + 1, "a number")) *
         PixelsPerScriptPixel();
}

// Calls the program's function once and ends without yielding, so the next command starts in the
// same frame.
Routine Script::RunProgramCommand(FileLine line) {
  FindProgramCommand(line)->Run(_phone, line);
  co_return;
}

// Compares the start times of frames, so the wait ends with the first frame that starts at or
// after the given time. "wait 0" does not yield at all.
Routine Script::Wait(FileLine line) {
  const double waitEndsAt = CurrentClock().FrameStartedAt() + line.NumberArgument(0, "seconds");
  while (CurrentClock().FrameStartedAt() < waitEndsAt) co_yield NextFrame{};
}

// Takes entries from the front of the queue up to the first one that contains the text, and drops
// those before it. A later wait-log command therefore finds only later entries: two commands that
// wait for the same text need two matching entries.
Routine Script::WaitForLogEntry(FileLine line) {
  const double deadline = CurrentClock().FrameStartedAt() + line.NumberArgument(1, "seconds");
  while (true) {
    {
      // The inner block releases the lock before the routine yields. Otherwise, the log handler
      // could not add entries while the application runs its frame.
      const std::lock_guard lock(_logMutex);
      while (!_logEntries.empty()) {
        const std::string logEntry = std::move(_logEntries.front());
        _logEntries.pop_front();
        // Skips the script's own log entries, because the entry for this command also contains the text.
        if (logEntry.starts_with("Script: ") || logEntry.find(line.Text(0, "a text")) == std::string::npos) continue;
        // After the last wait-log command, the entries are of no more use, and the handler stops
        // collecting them.
        if (--_remainingLogWaits == 0) _logEntries.clear();
        co_return;
      }
    }
    // Tested after the search, so an entry that arrives in the last frame before the deadline
    // still counts.
    if (CurrentClock().FrameStartedAt() > deadline) {
      const std::lock_guard lock(_logMutex);
      line.ThrowError("no log line with \"" + line.Text(0, "a text") + "\" within " + line.Text(1, "seconds") + " s." +
                      (_lastLoggedError.empty() ? "" : " The last error was: " + _lastLoggedError));
    }
    co_yield NextFrame{};
  }
}

// Is not a coroutine itself: it checks the object and computes the position at once, then returns
// the routine of TapScreen(), which touches this position even if the object moves afterwards.
Routine Script::TapObject(FileLine line) {
  SceneObject& object = FindTargetObject(line);
  if (Canvas* canvas = CanvasOf(object)) canvas->Draw();  // computes the layout after this frame's changes
  const Vector2 tapPosition = ScreenPositionOf(object);
  const auto hits = HitsAt(tapPosition);
  const SceneObject* topObject = hits.empty() ? nullptr : hits.front().HitObject.Get();
  if (!topObject) line.ThrowError(object.Path() + " cannot be touched at its position on the screen.");
  // Also accepts a hit on an object above the target in the hierarchy, such as the button around a
  // label that takes no touches itself.
  if (!topObject->IsChildOf(object) && !object.IsChildOf(*topObject))
    line.ThrowError(object.Path() + " is covered by " + topObject->Path() + ".");
  return TapScreen(tapPosition);
}

Routine Script::ScrollToObject(FileLine line) {
  SceneObject& object = FindTargetObject(line);
  auto* scrollView = object.GetInParents<ScrollView>();
  if (!scrollView) line.ThrowError(object.Path() + " is not in a list.");
  scrollView->ScrollTo(RectOf(object));
  co_yield NextFrame{};
}

// Positions on the edges are accepted. The error gives the size in the script's pixels, so a
// screen that is 1080 pixels wide at 480 dots per inch is reported as 540.
Routine Script::TapPosition(FileLine line) {
  const Vector2 position = ReadScreenPosition(line, 0), screenSize = _phone.Screen->Size();
  if (position.x < 0 || position.y < 0 || position.x > screenSize.x || position.y > screenSize.y)
    line.ThrowError(Format("the screen has {0} x {1} pixels.", screenSize.x / PixelsPerScriptPixel(),
                           screenSize.y / PixelsPerScriptPixel()));
  return TapScreen(position);
}

Routine Script::TapTwoPositions(FileLine line) {
  return TapScreen(ReadScreenPosition(line, 0), ReadScreenPosition(line, 2));
}

// Lets a script tap without knowing what is on the screen. The remainder of each number selects a
// widget: with 5 widgets, 17 selects index 2. Two numbers can select the same widget, as 2 and 7
// do here. Without pressable widgets, the touches go to the centre of the screen.
Routine Script::TapPressableWidgets(FileLine line) {
  std::vector<Vector2> widgetPositions = PositionsOfPressableWidgets();
  if (widgetPositions.empty()) widgetPositions.push_back(_phone.Screen->Size() / 2.0f);
  const auto widgetPosition = [&](std::size_t i) {
    return widgetPositions[static_cast<std::size_t>(line.NumberArgument(i, "a number")) % widgetPositions.size()];
  };
  return line.ArgumentCount() > 1 ? TapScreen(widgetPosition(0), widgetPosition(1)) : TapScreen(widgetPosition(0));
}

// Starts both touches in one frame and ends both in the next, as when two fingers tap at the same
// time.
Routine Script::TapScreen(Vector2 firstPosition, Vector2 secondPosition) {
  static constexpr std::array TAP_PHASES{TouchPhase::Began, TouchPhase::Ended};
  for (const TouchPhase phase : TAP_PHASES) {
    _phone.Touches->AddTouch(0, phase, firstPosition);
    _phone.Touches->AddTouch(1, phase, secondPosition);
    co_yield NextFrame{};
  }
  ++_completedCommandCount;
  co_yield NextFrame{};
}

// Leaves screens that cover an object by pressing the named buttons, until the object can be
// touched. It ends without a tap if that is already so. An object that is not found is treated
// like a covered one, because it may appear after the next tap. In "Back Close", Back is tried
// before Close.
Routine Script::UncoverObject(FileLine line) {
  constexpr double TIMEOUT_SECONDS = 60;  // a running request may keep a screen open for 45 s
  constexpr double SECONDS_BETWEEN_ATTEMPTS = 0.5;
  const std::string path = line.Text(0, "the path of an object");
  const std::vector<std::string> buttonNames = Split(line.Text(1, "the names of buttons"), ' ');
  const double deadline = CurrentClock().FrameStartedAt() + TIMEOUT_SECONDS;
  while (true) {
    SceneObject* object = FindObject(path);
    if (object && IsTouchable(*object)) co_return;
    if (CurrentClock().FrameStartedAt() > deadline) {
      // Names what is at the centre of the screen, which is likely to belong to the screen that
      // did not close.
      const auto hits = HitsAt(_phone.Screen->Size() / 2.0f);
      const bool isObjectAtCentre = !hits.empty() && hits.front().HitObject;
      line.ThrowError("cannot return to " + path + (isObjectAtCentre ? " from " + hits.front().HitObject->Path() : "") +
                      ".");
    }
    if (SceneObject* button = FindPressableButton(buttonNames)) {
      // Keeps the position for the end of the touch, because the application may remove the button
      // during the frame in between.
      const Vector2 buttonPosition = ScreenPositionOf(*button);
      _phone.Touches->AddTouch(0, TouchPhase::Began, buttonPosition);
      co_yield NextFrame{};
      _phone.Touches->AddTouch(0, TouchPhase::Ended, buttonPosition);
    }
    // Gives the application time to react before the next attempt. It also waits if no button was
    // found, for example while a request is running.
    const double nextAttemptAt = CurrentClock().FrameStartedAt() + SECONDS_BETWEEN_ATTEMPTS;
    while (CurrentClock().FrameStartedAt() < nextAttemptAt) co_yield NextFrame{};
  }
}

Routine Script::TapScreen(Vector2 position) {
  _phone.Touches->AddTouch(0, TouchPhase::Began, position);
  co_yield NextFrame{};
  _phone.Touches->AddTouch(0, TouchPhase::Ended, position);
  ++_completedCommandCount;  // must be counted now, because the tap may end the application in the next frame
  co_yield NextFrame{};
  co_yield NextFrame{};
}

// Moves one touch along a straight line according to the elapsed time, so the speed does not
// depend on the frame rate. The touch ends exactly at the end position, even if the last move
// stopped short of it. With a duration of 0, the loop does not run and nothing is divided by 0.
Routine Script::Drag(FileLine line) {
  const Vector2 startPosition = ReadScreenPosition(line, 0), endPosition = ReadScreenPosition(line, 2);
  const double startedAt = CurrentClock().FrameStartedAt(),
               durationSeconds = line.NumberArgumentOr(4, FLICK_SECONDS, "seconds");
  _phone.Touches->AddTouch(0, TouchPhase::Began, startPosition);
  co_yield NextFrame{};
  for (double elapsedSeconds = 0; elapsedSeconds < durationSeconds;
       elapsedSeconds = CurrentClock().FrameStartedAt() - startedAt) {
    _phone.Touches->AddTouch(
        0, TouchPhase::Moved,
        glm::mix(startPosition, endPosition, static_cast<float>(elapsedSeconds / durationSeconds)));
    co_yield NextFrame{};
  }
  _phone.Touches->AddTouch(0, TouchPhase::Ended, endPosition);
  ++_completedCommandCount;
  co_yield NextFrame{};
  co_yield NextFrame{};
}

// Has no fifth argument, so Drag() uses FLICK_SECONDS. At 30 frames per second, the touch moves at
// 0 ms and 67 ms, which is 83% of the way, and ends after 100 ms.
Routine Script::Flick(FileLine line) { return Drag(std::move(line)); }

// Moves two touches that mirror each other at the centre. offsetAt returns the offset of the
// second touch for a ratio from 0 at the start to 1 at the end, and the first touch gets the
// opposite offset. The function is passed by value, because the routine runs on after Pinch() or
// TurnTwoTouches() has returned.
Routine Script::MoveTwoTouches(Vector2 centre, double durationSeconds,
                               std::function<Vector2(float elapsedRatio)> offsetAt) {
  const double startedAt = CurrentClock().FrameStartedAt();
  const auto addBothTouches = [&](TouchPhase phase, double elapsedRatio) {
    const Vector2 offsetFromCentre = offsetAt(static_cast<float>(elapsedRatio));
    _phone.Touches->AddTouch(0, phase, centre - offsetFromCentre);
    _phone.Touches->AddTouch(1, phase, centre + offsetFromCentre);
  };
  addBothTouches(TouchPhase::Began, 0);
  co_yield NextFrame{};
  for (double elapsedSeconds = 0; elapsedSeconds < durationSeconds;
       elapsedSeconds = CurrentClock().FrameStartedAt() - startedAt) {
    addBothTouches(TouchPhase::Moved, elapsedSeconds / durationSeconds);
    co_yield NextFrame{};
  }
  addBothTouches(TouchPhase::Ended, 1);
  ++_completedCommandCount;
  co_yield NextFrame{};
  co_yield NextFrame{};
}

Routine Script::Pinch(FileLine line) {
  // FROM and TO are two distances, not a position. They are read as one because both need the same
  // scale.
  const Vector2 touchDistances = ReadScreenPosition(line, 2);
  return MoveTwoTouches(ReadScreenPosition(line, 0), line.NumberArgument(4, "SECONDS"), [=](float elapsedRatio) {
    // Each touch is half the distance from the centre: from 100 to 400 script pixels, the offset
    // grows from 50 to 200.
    return Vector2(glm::mix(touchDistances.x, touchDistances.y, elapsedRatio) / 2, 0);
  });
}

Routine Script::TurnTwoTouches(FileLine line) {
  const float touchRadius = 100 * PixelsPerScriptPixel();  // from the centre to each touch
  const auto turnDegrees = static_cast<float>(line.NumberArgument(2, "DEGREES"));
  return MoveTwoTouches(ReadScreenPosition(line, 0), line.NumberArgument(3, "SECONDS"), [=](float elapsedRatio) {
    // The second touch starts at the positive x side of the centre. Because of the minus sign, 90
    // degrees take it to the negative y side.
    const float turnedRadians = glm::radians(-turnDegrees * elapsedRatio);
    return touchRadius * Vector2(std::cos(turnedRadians), std::sin(turnedRadians));
  });
}

// Walks to a position at the speed of a user, and keeps the heading. The command "pose" moves the phone at once
// instead.
Routine Script::WalkTo(FileLine line) {
  constexpr float WALKING_SPEED = 1.2f;  // metres per second
  TruePose phonePose = _phone.Walk->CurrentSteadyPose();
  const Vector3 targetPosition(line.NumberArgument(0, "X"), phonePose.Position.y, line.NumberArgument(1, "Z"));
  // The comparison can be exact, because the last step sets the target itself instead of adding a
  // rounded distance. At 30 frames per second, each step before it is 4 cm long. The target has
  // the phone's own height, so the walk stays level.
  while (phonePose.Position != targetPosition) {
    const Vector3 vectorToTarget = targetPosition - phonePose.Position;
    const float stepMetres = WALKING_SPEED * static_cast<float>(CurrentClock().FrameDelta());
    phonePose.Position = glm::length(vectorToTarget) > stepMetres
                             ? phonePose.Position + glm::normalize(vectorToTarget) * stepMetres
                             : targetPosition;
    _phone.Walk->PlacePhone(phonePose);
    co_yield NextFrame{};
  }
}

Routine Script::TypeText(FileLine line) {
  // Called only for its error: without a focused field, the text would get lost without notice.
  FindFocusedField(line);
  _phone.Touches->Type({.Text = line.Text(0, "a text")});
  co_yield NextFrame{};
  co_yield NextFrame{};
}

// Unlike TypeText(), does not need a focused field, so it can send keys to whatever the
// application does with them.
Routine Script::PressKeys(FileLine line) {
  _phone.Touches->Type({.Text = line.Text(0, "a text")});
  co_yield NextFrame{};
}

// Deletes letter by letter from the end, like a user.
Routine Script::ClearFocusedField(FileLine line) {
  // Counts code points, not bytes, because one Backspace deletes a whole letter: "é" can take two
  // bytes in UTF-8. The End key comes first, because Backspace deletes the letter before the
  // cursor.
  const std::size_t letterCount = ToCodePoints(FindFocusedField(line).Text()).size();
  _phone.Touches->Type({.Special = KeyInput::Key::End});
  for (std::size_t i = 0; i < letterCount; ++i) _phone.Touches->Type({.Special = KeyInput::Key::Backspace});
  co_yield NextFrame{};
  co_yield NextFrame{};
}

// Sends the argument as the end of the address, so "demo mend" posts to /demo/mend. The
// application keeps running while the request is open.
Routine Script::CallDemoServer(FileLine line) {
  if (_serverUrl.empty()) line.ThrowError("there is no demo server: start the program with --server URL.");
  const auto demoRequest = SendHttp({.Method = "POST", .Url = _serverUrl + "/demo/" + line.Text(0, "a switch")});
  while (!demoRequest->IsDone()) co_yield NextFrame{};
  const HttpResponse& response = demoRequest->Response();
  // Accepts each status from 200 to 299, because the division drops the last two digits.
  if (response.Status / 100 != 2) line.ThrowError("the server refused: " + response.Error + response.Body);
}

// Handles the commands that change one state and then give the application a frame to notice it.
// The branches can rely on CheckLine(), which has already rejected other words and values that are
// not numbers.
Routine Script::SetPhoneState(FileLine line) {
  const std::string& command = line.Command();
  const std::string firstArgument = line.ArgumentCount() > 0 ? line.Text(0, "a value") : "";
  if (command == "rotate") {
    const auto orientationIndex =
        std::find(ORIENTATIONS.begin(), ORIENTATIONS.end(), firstArgument) - ORIENTATIONS.begin();
    _phone.Screen->SetHeldOrientation(static_cast<ScreenOrientation>(orientationIndex));
  } else if (command == "keyboard") {
    // "hidden" presses the Back key instead of setting a height of 0.
    firstArgument == "hidden" ? _phone.Touches->Type({.Special = KeyInput::Key::Back})
                              : _phone.Screen->SetKeyboardHeight(static_cast<float>(line.NumberArgument(0, "pixels")) *
                                                                 PixelsPerScriptPixel());
  } else if (command == "link") {
    _phone.DeepLinks->LinkReceived.Invoke(firstArgument);
  } else if (command == "qr") {
    _phone.CameraFeed->ShowQrCode(firstArgument);
  } else if (command == "permission") {
    _phone.Permissions->SetPermissionAnswer(firstArgument, line.Text(1, "an answer") == "granted");
  } else if (command == "credential") {
    _phone.Credential->SetCredentialResult(static_cast<int>(line.NumberArgument(0, "a result")));
  } else if (command == "network") {
    _phone.System->SetNetworkReachable(firstArgument == "up");
  } else if (command == "clock") {
    _phone.Time->SetSecondsAhead(line.NumberArgument(0, "AHEAD"), line.NumberArgumentOr(1, 0, "LOST-A-DAY"));
  } else if (command == "app") {
    if (firstArgument == "kill") {
      // Runs no destructors and no OnQuit(), and ends the whole process with the exit code for
      // success.
      std::_Exit(EXIT_SUCCESS);  // without notifying the application
    } else if (firstArgument == "quit") {
      _phone.System->Quit();
      _completedCommandCount = _scriptLines.size();  // the script ends too, without an error
    } else {
      Engine::Current().NotifyPause(firstArgument == "pause");
    }
  } else if (command == "ar") {
    if (firstArgument == "new-origin") {
      _phone.Ar->ChangeOrigin();
    } else {
      // "lost" stands for one particular reason. A word that is not the name of a reason, such as
      // "tracking", becomes None.
      const auto trackingLossReason =
          ParseEnum<ArNotTrackingReason>(firstArgument == "lost" ? "InsufficientFeatures" : firstArgument);
      _phone.Ar->SetTrackingLoss(trackingLossReason.value_or(ArNotTrackingReason::None));
    }
  } else if (command == "pose") {
    const auto readNumber = [&](std::size_t i) { return static_cast<float>(line.NumberArgument(i, "a number")); };
    const auto roll = static_cast<float>(line.NumberArgumentOr(5, 0, "a number"));
    _phone.Walk->PlacePhone({{readNumber(0), readNumber(1), readNumber(2)}, readNumber(3), readNumber(4), roll});
  } else if (command == "walk") {
    _phone.Walk->ResumeScenarioWalk();
  } else if (command == "receivers") {
    _phone.Walk->SetReceiversLeftBehind(firstArgument == "left");
  }
  co_yield NextFrame{};
}

Routine Script::SaveScreenshot(FileLine line) {
  // The runner sees this flag when it draws the coming frame, and hands over the picture through
  // SetFramePicture() before this routine resumes.
  _wantsFramePicture = true;
  co_yield NextFrame{};
  _wantsFramePicture = false;
  // Taking the picture out of _framePicture makes sure that a later command cannot save it again.
  // If the computer cannot draw, the script goes on with a warning.
  if (_framePicture)
    ReplaceFile(_outputFolder / line.Text(0, "a file name"), EncodePng(*std::exchange(_framePicture, {})));
  else
    WriteLog(LogKind::Warning, line.FileAndLine() + ": no picture, because this computer cannot draw.");
}

Routine Script::SaveSceneDump(FileLine line) {
  // Written before this frame runs, so the dump shows the scene as the previous frame left it.
  ReplaceFile(_outputFolder / line.Text(0, "a file name"), DumpScene());
  co_yield NextFrame{};
}

}  // namespace plom
